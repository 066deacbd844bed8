/*
 * Holds a TLS stream together from construction to Close, and moves cipher text between the
 * wrapped stream and _cipherText, which OpenSSL reads and writes through a BIO. Receive and
 * SendSome do the moving, while AwaitWrapped and SendAll watch the deadline, with the help of
 * _base where the wrapped stream offers one. A null _stream means closed: CheckOpen turns that
 * into a CanceledException, and the small queries answer with a default. ProcessError finds the
 * text for a failure of OpenSSL's.
 */
#include "ssl/sslStreamImpl.h"

#include <algorithm>
#include <iostream>

#include "main/logger/defaultLogger.h"
#include "posix/socket/sharedDescriptor.h"
#include "ssl/errorQueue.h"
#include "ssl/peerVerification.h"

// A stream's life, and its dealings with the wrapped one.
namespace Tavrik::Ssl {

using System::BindingInfo;
using System::Guard;

SSLStreamImpl::SSLStreamImpl(Ref<System::Stream> stream, Lib::Owned<SSL> ssl,
                             bool requestClientCert)
   : _stream(std::move(stream)),
     _base(FindBase(_stream.Get())),
     _ssl(std::move(ssl)),
     _requestClientCert(requestClientCert) {
   // One BIO serves both directions, and SSL_set_bio takes over a single reference in that case.
   BIO* const bio = _cipherText.CreateBio();
   __wrap_SSL_set_bio(_ssl.get(), bio, bio);
}

System::StreamBase* SSLStreamImpl::FindBase(System::Stream* stream) {
   auto const* const tls = dynamic_cast<SSLStreamImpl*>(stream);
   // An SSL stream without a base of its own can't serve as one: with SSL over SSL over a stream
   // that is no StreamBase, both levels get null.
   return tls && !tls->_base ? nullptr : dynamic_cast<System::StreamBase*>(stream);
}

std::string SSLStreamImpl::ToString() {
   Ref<System::Stream> stream;
   {
      Guard guard(*this);
      stream = _stream;
   }
   return "SSL(" + (stream ? stream->ToString() : "<null>") + ")";
}

void SSLStreamImpl::GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                                   Ref<BindingInfo>& peer) {
   Ref<System::Stream> stream;
   Ref<BindingInfo> shown;
   {
      Guard guard(*this);
      stream = _stream;
      shown = _peerBindingInfo;
   }
   if (type == typeid(System::SSLBindingInfo)) {
      local = MakeRef<SSLBindingInfoImpl>();
      peer = shown;
   } else if (stream) {
      stream->GetBindingInfo(type, local, peer);
   }
}

void SSLStreamImpl::Close() {
   // Declared before the guard and so destroyed after it: should this be the last reference, the
   // wrapped stream is destroyed without our lock.
   Ref<System::Stream> released;
   Guard guard(*this);
   released = _stream;
   CloseNoLock();
}

// The cipher text stays: a raw write may still be reading it.
void SSLStreamImpl::CloseNoLock() {
   TAVRIK_ASSERT(IsLocked());
   // OpenSSL refuses a shutdown while a handshake is under way, so it is left out then.
   if (_ssl && __wrap_SSL_is_init_finished(_ssl.get())) {
      ClearErrorQueue();
      int const result = __wrap_SSL_shutdown(_ssl.get());
      if (result < 1)
         ProcessError(Service::HoldDefaultLogger(), "SSLStreamImpl::Close", "SSL_shutdown", result);
   }
   _ssl.reset();
   if (!_stream) return;
   // Nobody else can know of what only OpenSSL reads, such as the tickets of a server.
   if (auto const descriptor = _base ? _base->HoldDescriptor() : nullptr)
      System::DropArrived(descriptor->Get());
   // _stream is null before the wrapped Close runs, so whatever that calls back finds this stream
   // closed.
   std::exchange(_stream, nullptr)->Close();
}

void SSLStreamImpl::EndOutput() {
   Guard guard(*this);
   if (!_stream || !_base) return;
   _hasEndedOutput = true;
   _base->EndOutput();
}

void SSLStreamImpl::SendWithoutDelay() {
   Guard guard(*this);
   if (_stream && _base) _base->SendWithoutDelay();
}

bool SSLStreamImpl::HasPeerLeft() {
   Guard guard(*this);
   // A closed stream counts as left. Without a base the answer is false, as it can't be known.
   return !_stream || (_base && _base->HasPeerLeft());
}

size_t SSLStreamImpl::CountUnsent() {
   Guard guard(*this);
   return _stream && _base ? _base->CountUnsent() : 0;
}

std::shared_ptr<System::SharedDescriptor> SSLStreamImpl::HoldDescriptor() {
   Guard guard(*this);
   return _stream && _base ? _base->HoldDescriptor() : nullptr;
}

void SSLStreamImpl::DebugDump() {
   static constexpr char const* kStates[] = {"NONE", "PENDING", "COMPLETING", "TIMEDOUT"};
   char const* const mode = _hasFailed                                 ? "BAD"
                            : _asyncWrite.state == AsyncState::PENDING ? "WRITE"
                            : _asyncRead.state == AsyncState::PENDING  ? "READ"
                                                                       : "NONE";
   int const position = _cipherText.GetInputPosition(), length = _cipherText.GetInputLength();
   std::cout << "SSLStreamImpl::DebugDump for " << this << '\n'
             << "AsyncRead State : " << kStates[_asyncRead.state] << '\n'
             << "RawReadDataCb : " << (_bioReadCbRegistered ? "Regsitered" : "Not Registered")
             << '\n'
             << "AsyncWrite State : " << kStates[_asyncWrite.state] << '\n'
             << "Current Mode : " << mode << '\n'
             << "RawReadData Info : " << '\n'
             << "        Current Position : " << position << '\n'
             << "        Data Buf Length  : " << length << '\n'
             << "        Data To Be Read  : " << length - position << std::endl;
}

void SSLStreamImpl::CheckOpen() const {
   if (!_stream) throw CanceledException();
}

// False when the clock has reached `limit`. The direction's own timeout closes the stream.
bool SSLStreamImpl::AwaitWrapped(AsyncState& direction, int64_t limit) {
   for (;;) {
      // During a handshake the caller's limit alone counts, not the timeout of a read or write.
      int64_t const timeout = _isHandshaking ? System::kNoDeadline : direction.deadline.load();
      int64_t const deadline = std::min(limit, timeout);
      int64_t const left = deadline == System::kNoDeadline
                              ? System::InfiniteTimeDuration
                              : std::max<int64_t>(deadline - System::GetMonotonicTime(), 0);
      bool isReady = true;
      if (_base)
         CallWrapped([&](System::Stream&) {
            isReady =
               &direction == &_asyncRead ? _base->WaitReadable(left) : _base->WaitWritable(left);
            if (!isReady && timeout < limit) ExpireIfOverdue(direction);
         });
      // With limit 500 and timeout 300, a wait in vain ends at 300, and after ExpireIfOverdue the
      // loop goes round again unless that has thrown. With limit 300 and timeout 500 the result is
      // false. Without a base it is true at once, and the raw call has to do the waiting.
      if (isReady || limit <= timeout) return isReady;
   }
}

// A read doesn't end with key updates and the like, which cost far more than they weigh. A peer
// that sends nothing else would keep a thread busy for as long as it likes.
void SSLStreamImpl::LimitIdleInput() {
   constexpr int64_t kMost = 1 << 20, kHour = 3600'000'000;
   if (_idleInput > 0 && _idleInput < kMost) return;
   int64_t const now = System::GetMonotonicTime();
   if (_idleInput >= kMost) {
      // 1 MiB in an hour is about 291 bytes a second on average. A slower trickle gets past this
      // line and starts the count anew.
      if (now - _idleSince < kHour) throw SSLException("The peer sends too much that is no data");
      _idleInput = 0;
   }
   _idleSince = now;
}

// Waits, unless the wrapped stream is known to be readable.
void SSLStreamImpl::Receive() {
   LimitIdleInput();
   // Room for three records of the greatest size, so that one read can fetch several.
   constexpr int kSize = 3 * SSL3_RT_MAX_ENCRYPTED_LENGTH;
   auto bytes = std::make_unique_for_overwrite<char[]>(kSize);
   int count = 0;
   CallWrapped([&](System::Stream& stream) { count = stream.Read(bytes.get(), kSize); });
   _cipherText.SetInput(std::move(bytes), count);
   _idleInput += count;
}

// Waits only where the wrapped stream can't help it.
void SSLStreamImpl::SendSome() {
   std::string_view const unsent = _cipherText.GetUnsent();
   // Stays at the full size for a plain Write, which is taken to have written everything when it
   // returns; WriteSome may take less.
   size_t count = unsent.size();
   CallWrapped([&](System::Stream& stream) {
      if (_base)
         count = _base->WriteSome({&unsent, 1});
      else
         stream.Write(unsent.data(), int(unsent.size()));
   });
   Sent(count);
}

// False when the clock has reached `limit`.
bool SSLStreamImpl::SendAll(int64_t limit) {
   while (!_cipherText.GetUnsent().empty()) {
      SendSome();
      // If 10 bytes are unsent and 4 go out, this waits for room and the loop goes on with the
      // other 6. On false the rest stays in _cipherText.
      if (_cipherText.IsSending() && !AwaitWrapped(_asyncWrite, limit)) return false;
   }
   return true;
}

void SSLStreamImpl::Sent(size_t count) {
   _written += _cipherText.Sent(count);
   if (!_cipherText.IsSending()) _unsentAnswers = _cipherText.GetBatchSize();
}

std::string SSLStreamImpl::ProcessError(Ref<Service::Logger> const& log, char const* function,
                                        char const* operation, int result) {
   void const* const self = this;
   // The error queue says most, so it is asked first. The log may be null, as FailureLog can
   // return that; the text comes back regardless.
   if (__wrap_ERR_peek_error()) return GetErrorStringAndClearQueue(log, function, operation, self);
   switch (__wrap_SSL_get_error(_ssl.get(), result)) {
      case SSL_ERROR_ZERO_RETURN:
         TAVRIK_LOG(log, error, "%1 (%2) %3 failed with SSL_ERROR_ZERO_RETURN", function, self,
                    operation);
         return "SSL_ERROR_ZERO_RETURN";
      case SSL_ERROR_WANT_READ:
         if (!_cipherText.HasInputEnded()) break;
         TAVRIK_LOG(log, error, "%1 (%2) %3 failed with Unexpected EOF", function, self, operation);
         return "Unexpected EOF";
   }
   TAVRIK_LOG(log, error, "%1 (%2) %3 failed with BIO Error", function, self, operation);
   return "BIO Error";
}

}
