#pragma once

#include <tavrik/system/serverSocket.h>

// Conversations between processes of one machine, through a socket file.
namespace Tavrik::System {

// Close removes the socket file; dropping the last reference does not.
class TAVRIK_API NamedPipeServer : public virtual ServerSocket {
public:
   // A bit of the creation flags: every user may connect, not only the owner.
   static constexpr int AllowEveryone = 8;
};

class TAVRIK_API NamedPipeClientStream : public virtual Stream {
public:
   using ConnectFunctor = Functor<void, NamedPipeClientStream*, Exception*>;

   // Waits while the server's backlog is full.
   virtual void Connect() = 0;
   // Throws what is known at once: that there is no such file, or that the backlog is full.
   virtual void AsyncConnect(ConnectFunctor const& done) = 0;
};

}
