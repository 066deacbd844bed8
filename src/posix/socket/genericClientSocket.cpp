/*
 * Connects a stream to a Unix-domain listener, either waiting for room or at once. Both ways begin
 * with StartConnect, which makes the socket and marks the connect as running, and finish with
 * EndConnect, which clears the mark and tells whether the stream is still open. The lock is held
 * only inside these two, so Close can come in between, and the connect then counts as canceled.
 */
#include "posix/socket/genericClientSocket.h"

#include <sys/socket.h>
#include <sys/time.h>

#include <cerrno>

#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "posix/pool/shutdownPatience.h"
#include "system/stream/spareErrors.h"

namespace Tavrik::System {

std::shared_ptr<SharedDescriptor> GenericClientSocketPosix::StartConnect() {
   Guard guard(*this);
   if (_connectInProgress) throw InProgressException();
   CreateSocket();
   _isConnected = false;
   _connectInProgress = true;
   return HoldDescriptor();
}

bool GenericClientSocketPosix::EndConnect(bool connected) {
   Guard guard(*this);
   // Asked before CloseSocket below, which would make the answer false for a mere failure too.
   bool const isOpen = HoldDescriptor() != nullptr;
   _connectInProgress = false;
   _isConnected = connected;
   if (!connected) CloseSocket();
   return isOpen;
}

// Returns 0 or the error number.
static int ConnectSocket(SharedDescriptor const& socket, sockaddr_un const& address) {
   bool const connected =
      connect(socket.Get(), reinterpret_cast<sockaddr const*>(&address), sizeof(address)) == 0;
   return connected ? 0 : errno;
}

// Only connect() itself can wait until the listener has room. So the socket blocks meanwhile, but
// for a moment at a time: closing it doesn't end the call.
static int ConnectPatiently(SharedDescriptor const& socket, sockaddr_un const& address) {
   // 100000 microseconds, so each connect() gives up with EAGAIN after a tenth of a second and the
   // loop can look for a reason to stop.
   timeval const moment = {0, 100000};
   setsockopt(socket.Get(), SOL_SOCKET, SO_SNDTIMEO, &moment, sizeof(moment));
   SetBlocking(socket.Get());
   // Runs on each way out, as the socket was created to work without blocking.
   Finally restore([&] { SetNonBlocking(socket.Get()); });
   int64_t const start = GetMonotonicTime();
   for (;;) {
      int const error = ConnectSocket(socket, address);
      // EAGAIN means that the listener had no room in that time, and EINTR that a signal came;
      // both are tried again.
      if (error != EAGAIN && error != EINTR) return error;
      if (socket.IsClosed() || ShutdownPatience::GetLeft(start) == 0) return ECANCELED;
   }
}

void GenericClientSocketPosix::Connect(sockaddr_un const& address) {
   auto const socket = StartConnect();
   int const error = ConnectPatiently(*socket, address);
   // Closing counts more than the result: even a connect that succeeded throws CanceledException
   // if the stream was closed meanwhile.
   if (!EndConnect(!error) || error == ECANCELED) throw CanceledException();
   if (error) throw SystemException(error);
}

// A Unix-domain socket is connected at once or not at all.
void GenericClientSocketPosix::AsyncConnect(sockaddr_un const& address,
                                            Functor<void, Exception*> const& done) {
   ThreadPool* const pool = GetThreadPool();
   auto const socket = StartConnect();
   // Covers both a refused connect and a completion that can't be scheduled. Without it the
   // connect would stay in progress and later ones would be refused.
   Finally giveUp([this] { EndConnect(false); });
   if (int error = ConnectSocket(*socket, address)) throw SystemException(error);
   pool->ScheduleIOCompletion(
      nullptr, 0,
      [self = Ref<GenericClientSocketPosix>(this), done](auto...) { self->ConnectCb(done); });
   giveUp.Dismiss();
}

void GenericClientSocketPosix::ConnectCb(Functor<void, Exception*> const& done) {
   // The socket has been connected since AsyncConnect. What is open until now is whether Close
   // came before this completion ran.
   if (EndConnect(true)) return done.Invoke(nullptr);
   done.Invoke(MakeError(&SpareErrors::canceled).get());
}

}
