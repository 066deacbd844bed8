#pragma once

#include <sys/un.h>

#include <memory>

#include <tavrik/system/mutex.h>
#include <tavrik/system/scheduledItem.h>
#include <tavrik/system/serverSocket.h>

#include "posix/socket/genericSocket.h"

namespace Tavrik::System {

// Accepts connections from a descriptor that is readable while one is waiting. A subclass makes the
// descriptor and the streams.
class GenericServerSocketPosix : public LockableObjectImpl,
                                 public virtual ServerSocket,
                                 public GenericSocketPosix {
public:
   void Accept(Ref<Stream>& out) override;
   void AsyncAccept(AcceptFunctor const& done) override;
   void Close() override;

protected:
   enum State {
      STATE_NEW,
      STATE_LISTENING,
      STATE_ASYNC_ACCEPT,
      STATE_SYNC_ACCEPT,
      STATE_ASYNC_CANCEL,  // closed; the accept has still to end
      STATE_SYNC_CANCEL,
      STATE_CLOSED
   };

   explicit GenericServerSocketPosix(SocketType type = SOCKET_UNIX) : GenericSocketPosix(type) {}

   // Listens on a Unix-domain address. `bound` runs when the address is taken and nobody can
   // connect yet. For constructors.
   void BindAndListen(sockaddr_un const& address, Functor<void> const& bound);

   // With the lock held. The first takes the descriptor, unless it throws.
   virtual void CreateAcceptedStream(Socket& accepted, Ref<Stream>& out) = 0;
   virtual void CheckAcceptStart() const;
   virtual void TakeConnection(Socket& accepted, std::unique_ptr<Exception>& error);
   virtual void CloseNoLock();

   State _state = STATE_NEW;

private:
   void AcceptCb(AcceptFunctor const& done, Exception const* reported);
   std::unique_ptr<Exception> TakeStream(Ref<Stream>& out);
   bool EndAccept();

   Ref<ScheduledItem> _acceptItem;
   Socket _accepted;  // lacks nothing but a stream
};

}
