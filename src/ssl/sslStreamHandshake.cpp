/*
 * Carries out TLS handshakes on an SSLStreamImpl, blocking for either role or asynchronously for a
 * server. BeginHandshake checks and marks the stream; then StepHandshake lets OpenSSL take the
 * input and leave its answer in _cipherText, which is sent before more is read. Progress tells
 * whether that is over and with what failure, and EndHandshake turns it into an exception or an
 * established stream. DoHandshake loops through this in the caller's thread, while AsyncHandshake
 * goes from one raw completion to the next. A timeout closes the stream and leaves its text in
 * _handshakeTimeoutMsg for EndHandshake.
 */
#include <new>

#include <tavrik/finally.h>
#include <tavrik/ssl/sslContext.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/defaultLogger.h"
#include "ssl/errorQueue.h"
#include "ssl/peerVerification.h"
#include "ssl/sslStreamImpl.h"
#include "system/log/lineLimit.h"
#include "system/stream/tryAgainSoon.h"

// A stream's handshakes: a step of OpenSSL's, send what it has said, wait for the peer, and again.
namespace Tavrik::Ssl {

using Service::HoldDefaultLogger;
using System::Guard;

static constexpr char kReadFailed[] = "SSLStreamImpl::BIORead (%1) failed: %2";
static constexpr char kWriteFailed[] = "SSLStreamImpl::BIOWrite (%1) Write failed: %2";
static constexpr char kAsyncWriteFailed[] = "SSLStreamImpl::BIOWrite (%1) AsyncWrite failed: %2";

void AsyncServerHandshake(SSLStream* stream, System::LockableObject* stepLock,
                          HandshakeFunctor const& done) {
   NarrowToType<SSLStreamImpl>(stream)->AsyncServerHandshake(stepLock, done);
}

void RequireChainCheck(SSLStream* stream) {
   NarrowToType<SSLStreamImpl>(stream)->RequireChainCheck();
}

// Must come before the handshake, as BeginHandshake is where these values reach OpenSSL.
void SSLStreamImpl::SetVerifyPeer(std::string const& host, std::string const& thumbprint) {
   Guard guard(*this);
   _verifyHost = host;
   _verifyThumbprint = thumbprint;
}

void SSLStreamImpl::RequireChainCheck() {
   Guard guard(*this);
   _requiresChain = true;
}

bool SSLStreamImpl::VerifiesServer() const {
   return _requiresChain || !_verifyHost.empty() || !_verifyThumbprint.empty();
}

void SSLStreamImpl::BeginHandshake(Role role) {
   if (!_stream || _hasFailed || _bioReadCbRegistered || _cipherText.IsSending())
      throw InvalidStateException();
   CheckOperation(_asyncRead);
   CheckOperation(_asyncWrite);
   if (role == Role::Client && VerifiesServer())
      SetSSLVerifyInt(_ssl.get(), _verifyHost, _verifyThumbprint, Strangers::Refused);
   if (role == Role::Server && _requestClientCert)
      SetSSLVerifyInt(_ssl.get(), "", "", Strangers::Accepted);
   _role = role;
   // Set after everything that can throw, since AwaitWrapped and TimeIsOver go by this flag.
   _isHandshaking = true;
}

SSLStreamImpl::Progress SSLStreamImpl::StepHandshake(Role role) {
   CheckOpen();
   // SSL_get_error also looks at the thread's error queue, so an old entry, perhaps another
   // stream's, would turn a plain wait for input into a failure.
   ClearErrorQueue();
   SSL* const ssl = _ssl.get();
   int const result = role == Role::Client ? __wrap_SSL_connect(ssl) : __wrap_SSL_accept(ssl);
   if (result > 0) return {.isOver = true};
   // Wanting input means another round, unless the peer has ended its side: nothing more can come
   // then.
   if (__wrap_SSL_get_error(ssl, result) == SSL_ERROR_WANT_READ && !_cipherText.HasInputEnded())
      return {};
   return {.isOver = true, .failure = DescribeFailure(FailureLog(role), role, result)};
}

// For all lines about one failure. Null for most of those that clients bring about.
Ref<Service::Logger> SSLStreamImpl::FailureLog(Role role) {
   static constinit System::LineLimit limit;
   // A client's failure is decided first and doesn't use up the limit, which servers' failures
   // share across streams.
   return role == Role::Client || limit.IsDue() ? HoldDefaultLogger() : nullptr;
}

std::string SSLStreamImpl::DescribeFailure(Ref<Service::Logger> const& log, Role role, int result) {
   return role == Role::Client
             ? ProcessError(log, "SSLStreamImpl::DoClientHandshake", "SSL_connect", result)
             : ProcessError(log, "SSLStreamImpl::DoServerHandshake", "SSL_accept", result);
}

// The wrapped stream has failed. What OpenSSL has found before, if anything, tells more.
void SSLStreamImpl::FailTransport(Role role, Progress& progress, char const* logFormat,
                                  Exception const& error) {
   // Over even where OpenSSL was content: a handshake whose last bytes can't be sent has failed.
   // On a closed stream no text is needed, since EndHandshake tells of a timeout or a cancellation
   // by itself.
   progress.isOver = true;
   if (!_stream || progress.failure) return;
   Ref<Service::Logger> const log = FailureLog(role);
   TAVRIK_LOG(log, error, logFormat, static_cast<void*>(this), error.what());
   ClearErrorQueue();
   progress.failure = DescribeFailure(log, role, -1);
}

void SSLStreamImpl::TimeOutHandshake(Role role) {
   void const* const self = this;
   Ref<Service::Logger> const log = FailureLog(role);
   TAVRIK_LOG(log, error, "SSLStreamImpl::BIORead (%1) timed out", self);
   // Set before the lookup, which may throw, and completed before CloseNoLock, which gives up
   // _stream.
   _handshakeTimeoutMsg = "The SSL handshake timed out";
   try {
      Ref<System::BindingInfo> local, peer;
      _stream->GetBindingInfo(typeid(System::TCPBindingInfo), local, peer);
      if (local) _handshakeTimeoutMsg += " local: " + local->ToString();
      if (peer) _handshakeTimeoutMsg += " peer: " + peer->ToString();
   } catch (Exception const& failure) {
      TAVRIK_LOG(log, error, "SSLStreamImpl::BIORead (%1) GetBindingInfo failed: %2", self,
                 failure.what());
   }
   _handshakeTimeoutMsg += '.';
   CloseNoLock();
}

// Throws what the handshake has failed with.
void SSLStreamImpl::EndHandshake(Role role, Progress const& progress) {
   _isHandshaking = false;
   // Comes before CheckOpen, since the timeout has closed the stream and would else look like a
   // cancellation.
   if (!_handshakeTimeoutMsg.empty())
      throw SSLHandshakeTimeoutException(_handshakeTimeoutMsg.c_str());
   CheckOpen();
   // Reading or writing would else take the handshake up again, and this time unverified.
   Finally fail([this] { _hasFailed = true; });
   if (progress.failure) {
      CheckThrowSSLVerifyError(_ssl.get());
      throw SSLException(progress.failure->c_str());
   }
   Ref<System::SSLBindingInfo> peer;
   GetPeerSSLBindingInfoInt(_ssl.get(), peer);
   if (!peer && role == Role::Client && VerifiesServer())
      throw SSLException("The server has shown no certificate");
   fail.Dismiss();
   _peerBindingInfo = peer;
   _isEstablished = true;
}

void SSLStreamImpl::DoClientHandshake() {
   DoHandshake(Role::Client);
}

void SSLStreamImpl::DoServerHandshake() {
   DoHandshake(Role::Server);
}

void SSLStreamImpl::DoHandshake(Role role) {
   // Taken ahead of the lock, so that waiting for the lock counts as well.
   int64_t const deadline = System::DeadlineAfter(GetHandshakeTimeoutUs());
   Guard guard(*this);
   BeginHandshake(role);
   Progress progress;
   char const* logFormat = kWriteFailed;
   try {
      bool isInTime = true;
      while (isInTime && !progress.isOver) {
         logFormat = kWriteFailed;
         progress = StepHandshake(role);
         // Sends after the last step too, because that may have left a final message or an alert
         // for the peer.
         isInTime = SendAll(deadline);
         logFormat = kReadFailed;
         if (isInTime && !progress.isOver) isInTime = ReceiveBefore(deadline);
      }
      if (!isInTime) TimeOutHandshake(role);
   } catch (Exception const& error) {
      FailTransport(role, progress, logFormat, error);
   }
   EndHandshake(role, progress);
}

// False when the time is over, however much the peer has to say.
bool SSLStreamImpl::ReceiveBefore(int64_t deadline) {
   int64_t const left = deadline - System::GetMonotonicTime();
   if (left <= 0 || !AwaitWrapped(_asyncRead, deadline)) return false;
   // Without a base AwaitWrapped can't wait and returns true at once, so an empty read with a
   // timed wait does it here. With no deadline, Receive itself may block for as long as it takes.
   if (!_base && deadline != System::kNoDeadline) {
      try {
         CallWrapped([left](System::Stream& stream) {
            stream.AsyncRead(nullptr, 0, {});
            stream.TimedWaitRead(left);
         });
      } catch (TimeoutException const&) {
         return false;
      }
   }
   Receive();
   return true;
}

// Lives in the functor of the raw operation that is outstanding.
class SSLStreamImpl::AsyncHandshake : public ObjectImpl {
public:
   AsyncHandshake(SSLStreamImpl* stream, System::LockableObject* stepLock,
                  HandshakeFunctor const& done)
      : _owner(stream), _stepLock(stepLock), _done(done) {}

   // On a throw giveUp takes back the mark and the timer, and the caller learns of the failure
   // from the exception. The timer refers to the stream and not to this object, whose life hangs
   // on the raw operation.
   void Start() {
      Guard guard(_owner);
      _owner->BeginHandshake(Role::Server);
      Finally giveUp([this] {
         _owner->_isHandshaking = false;
         if (_timer) _timer->Cancel();
      });
      if (int64_t const timeout = GetHandshakeTimeoutUs(); timeout >= 0)
         System::GetThreadPool()->ScheduleTimer([owner = _owner] { TimeIsOver(*owner); }, timeout,
                                                _timer);
      AwaitInput();
      giveUp.Dismiss();
   }

private:
   // Invokes no functor. It closes the stream under the lock, and End reports the timeout once the
   // raw operation completes. A timer that fires after End finds _isHandshaking false.
   static void TimeIsOver(SSLStreamImpl& owner) {
      Guard guard(owner);
      if (owner._isHandshaking && owner._stream) owner.TimeOutHandshake(Role::Server);
   }

   void AwaitInput() {
      _owner->_stream->AsyncRead(nullptr, 0, MakeFunctor(this, &AsyncHandshake::Readable));
   }

   void Readable(System::Stream*, Exception* error, int) {
      Attempt(kReadFailed, [&] {
         _owner->CheckRawResult(error);
         _owner->Receive();
      });
      if (!_isCutOff) {
         // Held for the step alone, and taken before the stream's lock, which Attempt takes
         // inside. Whoever holds the stream's lock must therefore not wait for this one.
         std::optional<Guard<System::LockableObject>> step;
         if (_stepLock) step.emplace(*_stepLock);
         Attempt(kReadFailed, [&] { _progress = _owner->StepHandshake(Role::Server); });
      }
      Continue();
   }

   void Written(System::Stream*, Exception* error) {
      Attempt(kAsyncWriteFailed, [&] {
         _owner->CheckRawResult(error);
         _owner->Sent(_owner->_cipherText.GetUnsent().size());
      });
      Continue();
   }

   // Once a raw operation has been started, all belongs to its completion.
   void Continue() {
      // Unsent text goes first, even when the handshake is over, and Written comes back here. So a
      // final answer goes out in one pass, and the next finds nothing unsent and ends. If the
      // first attempt fails, _isCutOff skips the second and isWaiting stays false, which leads to
      // End as well.
      bool isWaiting = false;
      Attempt(kAsyncWriteFailed, [&] {
         _owner->CheckOpen();
         std::string_view const unsent = _owner->_cipherText.GetUnsent();
         if (unsent.empty()) return;
         _owner->_stream->AsyncWrite(unsent.data(), int(unsent.size()),
                                     MakeFunctor(this, &AsyncHandshake::Written));
         isWaiting = true;
      });
      if (isWaiting) return;
      Attempt(kReadFailed, [&] {
         _owner->CheckOpen();
         if (_progress.isOver) return;
         AwaitInput();
         isWaiting = true;
      });
      if (!isWaiting) End();
   }

   // Works under the stream's lock, unless the wrapped stream has failed already.
   template <class Work>
   void Attempt(char const* logFormat, Work const& work) {
      Guard guard(_owner);
      if (_isCutOff) return;
      try {
         // Two levels, because FailTransport builds strings and may itself run out of memory.
         try {
            work();
         } catch (Exception const& error) {
            _isCutOff = true;
            _owner->FailTransport(Role::Server, _progress, logFormat, error);
         }
      } catch (std::bad_alloc const&) {
         _isCutOff = true;
         LackMemory();
      }
   }

   // The text is short enough to need none.
   void LackMemory() { _progress = {.isOver = true, .failure = "Out of memory"}; }

   // The lock is released before _done is invoked. If there is no memory for the error, all this
   // runs again later with the short text, though a timeout or a Close still takes precedence in
   // EndHandshake.
   void End() {
      if (_timer) _timer->Cancel();
      std::unique_ptr<Exception> failure;
      try {
         try {
            Guard guard(_owner);
            _owner->EndHandshake(Role::Server, _progress);
         } catch (Exception const& error) {
            failure.reset(error.Clone());
         }
      } catch (std::bad_alloc const&) {
         LackMemory();
         return System::TryAgainSoon([this] { return MakeFunctor(this, &AsyncHandshake::End); });
      }
      _done.Invoke(_owner.Get(), failure.get());
   }

   Ref<SSLStreamImpl> const _owner;
   Ref<System::LockableObject> const _stepLock;
   HandshakeFunctor const _done;
   Ref<System::ScheduledItem> _timer;
   Progress _progress;
   bool _isCutOff = false;  // the wrapped stream has failed or is closed
};

void SSLStreamImpl::AsyncServerHandshake(System::LockableObject* stepLock,
                                         HandshakeFunctor const& done) {
   TAVRIK_ASSERT(!done.IsNull());
   // Our own reference ends with this line; from then on the functor of the outstanding read keeps
   // the object.
   MakeRef<AsyncHandshake>(this, stepLock, done)->Start();
}

}
