#pragma once

#include <memory>
#include <string>

#include <tavrik/system/tcpSocket.h>

#include "posix/socket/tcpStreamPosix.h"

namespace Tavrik::System {

// The stream holds the descriptor of one attempt after the other, until one of them succeeds.
class TCPClientSocketPosix : public TCPStreamPosix, public virtual TCPClientSocket {
public:
   std::string ToString() override;
   void Connect(std::string const& host, int port) override;
   void AsyncConnect(std::string const& host, int port, ConnectFunctor const& done) override;
   void CloseNoLock() override;

private:
   bool IsClient() const override { return true; }

   enum State {
      STATE_NEW,
      STATE_ASYNC_RESOLVE,
      STATE_ASYNC_CONNECT,
      STATE_ASYNC_CANCEL,  // closed; the connect has still to end
      STATE_SYNC_CONNECT,
      STATE_SYNC_CANCEL,
      STATE_CONNECTED,
      STATE_CLOSED
   };

   void ConnectResolved(Ref<IpAddresses> const& addresses, ConnectFunctor const& done,
                        Exception* error);
   void ConnectComplete(Ref<IpAddresses> const& addresses, ConnectFunctor const& done,
                        Exception* error);
   void ConnectLater(Ref<IpAddresses> const& addresses, ConnectFunctor const& done);

   // With the lock held.
   void CheckConnectStart() const;
   void ConnectStart(Ref<IpAddresses> const& addresses, ConnectFunctor const& done);
   bool ConnectNext(Ref<IpAddresses> const& addresses, ConnectFunctor const& done);
   int WaitForAttempt();
   void EndConnect(Exception const* error);

   State _state = STATE_NEW;
   addrinfo const* _untried = nullptr;  // the next one of the addresses
   Ref<ScheduledItem> _connectItem;
   std::shared_ptr<Exception> _error;  // what connecting has failed with
};

}
