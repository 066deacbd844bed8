#include "posix/socket/genericServerSocket.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>

#include <tavrik/assert.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "posix/pool/threadPool.h"
#include "posix/socket/tcpLog.h"

namespace Tavrik::System {

// While descriptors or memory are short, the connection goes on waiting. A server that heard of it
// at once and accepted again would do nothing else.
static constexpr int64_t kPauseMicroseconds = 100000;

static bool IsShortage(Exception const* error) {
   auto const* const system = dynamic_cast<SystemException const*>(error);
   int const code = system ? system->GetErrorCode() : 0;
   return code == EMFILE || code == ENFILE || code == ENOBUFS || code == ENOMEM;
}

void GenericServerSocketPosix::BindAndListen(sockaddr_un const& address,
                                             Functor<void> const& bound) {
   CreateSocket();
   SetReuseAddr();
   int const descriptor = HoldDescriptor()->Get();
   if (bind(descriptor, reinterpret_cast<sockaddr const*>(&address), sizeof(address)) != 0) {
      SystemErrorCode const error;
      if (error.GetCode() == EADDRINUSE) throw ResourceInUseException(ToString());
      throw SystemException(error);
   }
   bound.Invoke();
   if (listen(descriptor, SOMAXCONN) != 0) throw SystemException(SystemErrorCode());
   TAVRIK_LOG(GetTCPLog(), info, "%1 listen(%2, SOMAXCONN)", ToString(), descriptor);
   _state = STATE_LISTENING;
}

void GenericServerSocketPosix::CheckAcceptStart() const {
   if (_state == STATE_NEW) throw NotInitializedException();
   if (_state == STATE_ASYNC_ACCEPT || _state == STATE_SYNC_ACCEPT) throw InProgressException();
   if (_state != STATE_LISTENING) throw InvalidStateException();
}

void GenericServerSocketPosix::TakeConnection(Socket& accepted, std::unique_ptr<Exception>& error) {
   AcceptNoThrow(HoldDescriptor()->Get(), accepted, error);
}

// Whatever it has come to: after Close it was canceled.
void GenericServerSocketPosix::EndAccept(std::unique_ptr<Exception>& error) {
   Guard guard(*this);
   bool const isClosed = _state == STATE_ASYNC_CANCEL || _state == STATE_SYNC_CANCEL;
   if (isClosed) error = std::make_unique<CanceledException>();
   _state = isClosed ? STATE_CLOSED : STATE_LISTENING;
}

void GenericServerSocketPosix::Accept(Ref<Stream>& out) {
   std::shared_ptr<SharedDescriptor> listener;
   {
      Guard guard(*this);
      CheckAcceptStart();
      listener = HoldDescriptor();
      _state = STATE_SYNC_ACCEPT;
   }
   Socket accepted;
   std::unique_ptr<Exception> error;
   if (int const code = listener->Wait(POLLIN)) {
      error = std::make_unique<SystemException>(code);
   } else {
      Guard guard(*this);
      if (_state == STATE_SYNC_ACCEPT) TakeConnection(accepted, error);
   }
   if (IsShortage(error.get())) GetThisThread()->Sleep(kPauseMicroseconds);
   EndAccept(error);
   if (error) error->Throw();
   CreateAcceptedStream(accepted, out);
}

// The caller's functor travels with the registration: a pool that ends lets go of both, and so of
// whatever refers back to the socket.
void GenericServerSocketPosix::AsyncAccept(AcceptFunctor const& done) {
   TAVRIK_ASSERT_TEXT(!done.IsNull(), "!fun.IsNull()");
   Guard guard(*this);
   CheckAcceptStart();
   ThreadPoolPosix::GetThreadPoolPosix()->RegisterAcceptHandle(
      HoldDescriptor()->Get(),
      [self = Ref<GenericServerSocketPosix>(this), done](Exception* error) {
         self->AcceptCb(done, error);
      },
      _acceptItem);
   _state = STATE_ASYNC_ACCEPT;
}

void GenericServerSocketPosix::AcceptCb(AcceptFunctor const& done, Exception* reported) {
   Socket accepted;
   std::unique_ptr<Exception> error(reported ? reported->Clone() : nullptr);
   {
      Ref<ScheduledItem> ended;
      Guard guard(*this);
      ended.Swap(_acceptItem);
      if (!error && _state == STATE_ASYNC_ACCEPT) TakeConnection(accepted, error);
   }
   if (!IsShortage(error.get())) return Complete(done, accepted, std::move(error));
   Ref<ScheduledItem> timer;  // not for Close: the functor has to run
   GetThreadPool()->ScheduleTimer(
      [self = Ref<GenericServerSocketPosix>(this), done,
       error = std::shared_ptr<Exception>(std::move(error))] {
         Socket none;
         self->Complete(done, none, std::unique_ptr<Exception>(error->Clone()));
      },
      kPauseMicroseconds, timer);
}

void GenericServerSocketPosix::Complete(AcceptFunctor const& done, Socket& accepted,
                                        std::unique_ptr<Exception> error) {
   EndAccept(error);
   Ref<Stream> stream;
   try {
      if (!error) CreateAcceptedStream(accepted, stream);
   } catch (Exception const& thrown) {
      error.reset(thrown.Clone());
   }
   done.Invoke(this, error.get(), stream.Get());
}

void GenericServerSocketPosix::Close() {
   Guard guard(*this);
   CloseNoLock();
}

void GenericServerSocketPosix::CloseNoLock() {
   Ref<ScheduledItem> accepting;
   accepting.Swap(_acceptItem);
   // The pool has done with the descriptor when this returns.
   if (accepting) accepting->Cancel();
   CloseSocket();
   if (_state == STATE_NEW || _state == STATE_LISTENING) _state = STATE_CLOSED;
   if (_state == STATE_ASYNC_ACCEPT) _state = STATE_ASYNC_CANCEL;
   if (_state == STATE_SYNC_ACCEPT) _state = STATE_SYNC_CANCEL;
}

}
