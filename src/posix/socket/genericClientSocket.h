#pragma once

#include <sys/un.h>

#include <memory>

#include "posix/socket/genericSocket.h"

namespace Tavrik::System {

// A stream that connects itself to a Unix-domain address. After Close it may connect again.
class GenericClientSocketPosix : public GenericStreamPosix {
public:
   explicit GenericClientSocketPosix(SocketType type) : GenericStreamPosix(type) {}

protected:
   // Waits while the listener has too many clients waiting.
   void Connect(sockaddr_un const& address);
   // Throws when it can't connect at once. The functor runs on a worker of the calling thread's
   // pool; it gets an error only when the stream has been closed meanwhile.
   void AsyncConnect(sockaddr_un const& address, Functor<void, Exception*> const& done);

private:
   bool IsClient() const override { return true; }
   std::shared_ptr<SharedDescriptor> StartConnect();
   // False when the stream has been closed meanwhile.
   bool EndConnect(bool connected);
   void ConnectCb(Functor<void, Exception*> const& done);

   bool _connectInProgress = false;
};

}
