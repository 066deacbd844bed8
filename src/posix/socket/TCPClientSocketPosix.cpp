/*
 * Connects a TCP stream to the first address of a host that answers, trying one after the other.
 * Connect resolves and waits in the calling thread. AsyncConnect goes through ConnectResolved to
 * ConnectStart, and the pool then calls ConnectComplete, which starts the next address or ends the
 * connect. Both ways share _state and _untried under the lock. Close only marks a running connect
 * as canceled; the connect itself then sets the final state and reports it.
 */
#include "posix/socket/TCPClientSocketPosix.h"

#include <netinet/in.h>
#include <poll.h>

#include <cerrno>
#include <new>

#include <tavrik/assert.h>
#include <tavrik/formatter.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "posix/pool/threadPool.h"
#include "posix/socket/asyncResolve.h"
#include "posix/socket/tcpLog.h"
#include "system/factoryParts.h"
#include "system/stream/spareErrors.h"
#include "system/stream/tryAgainSoon.h"

namespace Tavrik::System {

// A socket connects once. A connect that ended in failure leaves STATE_CLOSED, which is refused
// like STATE_CONNECTED; the canceled states still count as in progress.
void TCPClientSocketPosix::CheckConnectStart() const {
   if (_state == STATE_CONNECTED || _state == STATE_CLOSED) throw InvalidStateException();
   if (_state != STATE_NEW) throw InProgressException();
}

// Begins to connect to the next address that can be tried; throws when there is none left. The
// outcome goes to ConnectComplete, or without a functor to the caller, who has to wait for it.
void TCPClientSocketPosix::ConnectStart(Ref<IpAddresses> const& addresses,
                                        ConnectFunctor const& done) {
   // Keeps the last real failure. An unsupported family isn't one: if IPv6 is unknown and IPv4
   // fails with ENETUNREACH, that is what gets thrown, and if no family is known, the exception
   // after the loop is.
   int error = 0;
   for (; _untried; _untried = _untried->ai_next) {
      addrinfo const* const address = _untried;
      Socket attempt(
         socket(address->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_TCP));
      if (attempt.fd == -1) {
         if (errno != EAFNOSUPPORT) error = errno;
         continue;
      }
      SetNoDelay(attempt.fd);
      SetKeepAlive(attempt.fd);
      // The socket doesn't block, so EINPROGRESS is the usual start and the outcome shows later.
      if (connect(attempt.fd, address->ai_addr, address->ai_addrlen) != 0 && errno != EINPROGRESS) {
         error = errno;
         continue;
      }
      TAVRIK_LOG(sTCPLog.load(), verbose, "connect(%1, %2)", attempt.fd,
                 GetEndpointText(address->ai_addr, address->ai_addrlen));
      GenericSocketPosix::Attach(attempt);
      if (!done.IsNull())
         ThreadPoolPosix::GetThreadPoolPosix()->RegisterConnectHandle(
            HoldDescriptor()->Get(),
            [self = Ref<TCPClientSocketPosix>(this), addresses, done](Exception* failure) {
               self->ConnectComplete(addresses, done, failure);
            },
            _connectItem);
      // Moves on only after the registration. If memory runs out there, ConnectLater begins again
      // with this same address.
      _untried = address->ai_next;
      return;
   }
   if (error) throw SystemException(error);
   throw InvalidArgumentException("Could not use resolved addresses: " + addresses->ToString());
}

// After a failed attempt. When no other one can be made, its failure tells more than the reason for
// that.
bool TCPClientSocketPosix::ConnectNext(Ref<IpAddresses> const& addresses,
                                       ConnectFunctor const& done) {
   CloseSocket();
   if (!_untried) return false;
   try {
      ConnectStart(addresses, done);
      return true;
   } catch (Exception const&) {
      return false;
   }
}

// Settles the connect, with the lock held; a null error means success. A failure closes the
// descriptor and keeps a copy of the error for ToString, as the caller's error may not live that
// long.
void TCPClientSocketPosix::EndConnect(Exception const* error) {
   _isConnected = !error;
   _state = error ? STATE_CLOSED : STATE_CONNECTED;
   if (!error) return;
   CloseSocket();
   try {
      _error.reset(error->Clone());
   } catch (std::bad_alloc const&) {  // only ToString misses it
   }
}

// The caller waits itself. If a worker had to tell it, all workers could end up waiting for one.
void TCPClientSocketPosix::Connect(std::string const& host, int port) {
   Ref<IpAddresses> addresses;
   // Done before taking the lock, so that a slow name server doesn't keep other methods of this
   // socket waiting.
   ResolveIPAddress(host, port, addresses);
   Guard guard(*this);
   CheckConnectStart();
   ThreadPoolPosix::GetThreadPoolPosix();  // refuses threads without one
   _untried = addresses->head;
   ConnectStart(addresses, {});
   // Set after ConnectStart: if that throws, the socket is still new and may be connected again.
   _state = STATE_SYNC_CONNECT;
   int error;
   // With two addresses, a refused first one leads ConnectNext to the second. If that times out,
   // nothing is left and ETIMEDOUT is the error that gets thrown. The state is looked at again
   // each time because Close can run during the wait.
   do error = WaitForAttempt();
   while (error && error != ECANCELED && _state == STATE_SYNC_CONNECT &&
          ConnectNext(addresses, {}));

   std::unique_ptr<Exception> failure;
   // The state counts more than the result: an attempt that succeeds after Close is canceled all
   // the same.
   if (_state == STATE_SYNC_CANCEL || error == ECANCELED)
      failure = std::make_unique<CanceledException>();
   else if (error)
      failure = std::make_unique<SystemException>(error);
   EndConnect(failure.get());
   if (failure) failure->Throw();
}

// Lets the lock go meanwhile. Returns 0 or the error number.
int TCPClientSocketPosix::WaitForAttempt() {
   // Held in a local, so that the wait and the query below concern the same attempt whatever
   // happens to the stream while the lock is released.
   auto const attempt = HoldDescriptor();
   Unguard unguard(*this);
   // POLLOUT only tells that the attempt is over. SO_ERROR tells how: 0 for success, or an error
   // such as ECONNREFUSED.
   if (int const error = attempt->Wait(POLLOUT)) return error;
   int error;
   socklen_t size = sizeof(error);
   return getsockopt(attempt->Get(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

void TCPClientSocketPosix::AsyncConnect(std::string const& host, int port,
                                        ConnectFunctor const& done) {
   TAVRIK_ASSERT_TEXT(!done.IsNull(), "!fun.IsNull()");
   Guard guard(*this);
   CheckConnectStart();
   AsyncResolveIPAddress(host, port,
                         [self = Ref<TCPClientSocketPosix>(this), done](
                            Ref<IpAddresses> const& addresses, Exception* error) {
                            self->ConnectResolved(addresses, done, error);
                         });
   // The answer may already be on its way, but ConnectResolved needs the lock that is held here,
   // so it finds both values set.
   _untried = nullptr;
   _state = STATE_ASYNC_RESOLVE;
}

// Without an error there are addresses.
void TCPClientSocketPosix::ConnectResolved(Ref<IpAddresses> const& addresses,
                                           ConnectFunctor const& done, Exception* error) {
   std::unique_ptr<Exception> failure;
   try {
      Guard guard(*this);
      try {
         if (!error) {
            // Close doesn't stop the lookup. Its answer still arrives, and is turned into the
            // cancellation here.
            if (_state == STATE_ASYNC_CANCEL) throw CanceledException();
            // Null on the first call. A retry from ConnectLater finds the address it had reached
            // and doesn't start over.
            if (!_untried) _untried = addresses->head;
            ConnectStart(addresses, done);
            _state = STATE_ASYNC_CONNECT;
            return;
         }
      } catch (Exception const& thrown) {
         failure.reset(thrown.Clone());
         error = failure.get();
      }
      EndConnect(error);
   } catch (std::bad_alloc const&) {
      return ConnectLater(addresses, done);
   }
   // Runs after the guard has gone, so the functor isn't called with the lock held.
   done.Invoke(this, error);
}

// For lack of memory. It goes on with the address that it has got to; Close still ends it.
void TCPClientSocketPosix::ConnectLater(Ref<IpAddresses> const& addresses,
                                        ConnectFunctor const& done) {
   CloseSocket();
   bool const goesOn = TryAgainIfPossible([&] {
      return [self = Ref<TCPClientSocketPosix>(this), addresses, done] {
         self->ConnectResolved(addresses, done, nullptr);
      };
   });
   // With an error given, ConnectResolved starts no attempt but goes straight to EndConnect and
   // the functor, so this doesn't come back here.
   if (!goesOn) ConnectResolved(addresses, done, &SpareErrors::Get().outOfMemory);
}

void TCPClientSocketPosix::ConnectComplete(Ref<IpAddresses> const& addresses,
                                           ConnectFunctor const& done, Exception* error) {
   std::shared_ptr<Exception> canceled;
   try {
      // Declared before the guard and so destroyed after it: the item, with whatever it refers to,
      // is released without the lock.
      Ref<ScheduledItem> ended;
      Guard guard(*this);
      ended.Swap(_connectItem);
      // The next address is tried only while nobody has closed the socket.
      if (error && _state == STATE_ASYNC_CONNECT && ConnectNext(addresses, done)) return;
      if (!error && _state == STATE_ASYNC_CANCEL) {
         canceled = MakeError(&SpareErrors::canceled);
         error = canceled.get();
      }
      EndConnect(error);
   } catch (std::bad_alloc const&) {
      return ConnectLater(addresses, done);
   }
   done.Invoke(this, error);
}

// Where no connect is running, the socket is closed at once. Otherwise it gets a cancel state,
// which tells the running connect to report a cancellation, and EndConnect makes it STATE_CLOSED.
void TCPClientSocketPosix::CloseNoLock() {
   Ref<ScheduledItem> connecting;
   connecting.Swap(_connectItem);
   if (connecting) connecting->Cancel();
   if (_state == STATE_NEW || _state == STATE_CONNECTED) _state = STATE_CLOSED;
   if (_state == STATE_ASYNC_RESOLVE || _state == STATE_ASYNC_CONNECT) _state = STATE_ASYNC_CANCEL;
   if (_state == STATE_SYNC_CONNECT) _state = STATE_SYNC_CANCEL;
   TCPStreamPosix::CloseNoLock();
}

std::string TCPClientSocketPosix::ToString() {
   // Indexed by the state, so the order has to be that of the enum State.
   static constexpr char const* kStates[] = {"NEW",          "ASYNC_RESOLVE", "ASYNC_CONNECT",
                                             "ASYNC_CANCEL", "SYNC_CONNECT",  "SYNC_CANCEL",
                                             "CONNECTED",    "CLOSED"};
   State state;
   std::string attempt;
   std::shared_ptr<Exception> error;
   {
      Guard guard(*this);
      state = _state;
      auto const descriptor = HoldDescriptor();
      // Shows the descriptor only while it belongs to an attempt; once connected, -1 is passed
      // instead.
      attempt = DescribeSocket(descriptor && !_isConnected ? descriptor->Get() : -1);
      error = _error;
   }
   return MessageFormatter::ASPrint(
      "TCPClientSocket(this=%1, state=%2, _connectSocket=%3, error=%4) %5",
      static_cast<void const*>(this), kStates[state], attempt, error.get(), ToStringInt());
}

void FactoryParts::MakeTCPClientSocket(Ref<TCPClientSocket>& out) {
   out = MakeRef<TCPClientSocketPosix>();
}

}
