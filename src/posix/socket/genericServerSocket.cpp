#include "posix/socket/genericServerSocket.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <new>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "posix/pool/threadPool.h"
#include "posix/socket/tcpLog.h"
#include "system/stream/tryAgainSoon.h"

namespace Tavrik::System {

// While descriptors or memory are short, the connection goes on waiting. A server that heard of it
// at once and accepted again would do nothing else.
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

// Returns the failure. A connection for whose stream there is no memory stays for the next try.
std::unique_ptr<Exception> GenericServerSocketPosix::TakeStream(Ref<Stream>& out) {
   std::unique_ptr<Exception> error;
   Guard guard(*this);
   if (_state != STATE_ASYNC_ACCEPT && _state != STATE_SYNC_ACCEPT) return error;
   try {
      if (_accepted.fd == -1) TakeConnection(_accepted, error);
      if (!error) CreateAcceptedStream(_accepted, out);
   } catch (Exception const& thrown) {
      _accepted.Close();
      error.reset(thrown.Clone());
   }
   return error;
}

// False after Close: whatever it has come to, it was canceled.
bool GenericServerSocketPosix::EndAccept() {
   Ref<ScheduledItem> ended;
   Guard guard(*this);
   ended.Swap(_acceptItem);
   _accepted.Close();  // nobody tries again
   bool const isOpen = _state == STATE_ASYNC_ACCEPT || _state == STATE_SYNC_ACCEPT;
   _state = isOpen ? STATE_LISTENING : STATE_CLOSED;
   return isOpen;
}

void GenericServerSocketPosix::Accept(Ref<Stream>& out) {
   std::shared_ptr<SharedDescriptor> listener;
   {
      Guard guard(*this);
      CheckAcceptStart();
      listener = HoldDescriptor();
      _state = STATE_SYNC_ACCEPT;
   }
   std::unique_ptr<Exception> error;
   Ref<Stream> stream;
   bool isOpen = false;
   {
      Finally end([&] { isOpen = EndAccept(); });
      if (int const code = listener->Wait(POLLIN))
         error = std::make_unique<SystemException>(code);
      else
         error = TakeStream(stream);
      if (IsShortage(error.get())) GetThisThread()->Sleep(kShortPause);
   }
   if (!isOpen) throw CanceledException();
   if (error) error->Throw();
   out = stream;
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

// The functor runs once, when nothing can fail any more. After Close it has to run too, so that
// doesn't end a pause.
void GenericServerSocketPosix::AcceptCb(AcceptFunctor const& done, Exception const* reported) {
   std::shared_ptr<Exception> error;
   Ref<Stream> stream;
   bool isShort = false;
   try {
      if (reported)
         error.reset(reported->Clone());
      else
         isShort = IsShortage((error = TakeStream(stream)).get());
      if (!isShort && !EndAccept()) {
         stream.Reset();
         error = std::make_shared<CanceledException>();
      }
   } catch (std::bad_alloc const&) {
      isShort = true;
   }
   if (!isShort) return done.Invoke(this, error.get(), stream.Get());
   TryAgainSoon([&] {
      return [self = Ref<GenericServerSocketPosix>(this), done, error] {
         self->AcceptCb(done, error.get());
      };
   });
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
   _accepted.Close();
   if (_state == STATE_NEW || _state == STATE_LISTENING) _state = STATE_CLOSED;
   if (_state == STATE_ASYNC_ACCEPT) _state = STATE_ASYNC_CANCEL;
   if (_state == STATE_SYNC_ACCEPT) _state = STATE_SYNC_CANCEL;
}

}
