#include <algorithm>
#include <cstring>
#include <new>

#include <tavrik/finally.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/defaultLogger.h"
#include "posix/pool/shutdownPatience.h"
#include "posix/socket/genericSocket.h"
#include "ssl/errorQueue.h"
#include "ssl/sslStreamImpl.h"
#include "system/stream/tryAgainSoon.h"

// A stream's reads and writes. The caller's functor travels with the raw operation: a pool that
// ends lets go of both, and so of whatever refers back to the stream.
namespace Tavrik::Ssl {

using System::Guard;
using System::kNoDeadline;

static constexpr size_t kRecordSize = SSL3_RT_MAX_PLAIN_LENGTH;
static constexpr size_t kMaxAhead = 4 * kRecordSize;
static constexpr size_t kMaxUnsentAnswers = 64 * 1024;
static constexpr int64_t kMaxUnread = 16 << 20;  // what the system may keep for us while we write
static constexpr int64_t kLookAgain = 10'000, kLongestPause = 1'000'000;

void SSLStreamImpl::CheckOperation(AsyncState const& direction) const {
   if (!_stream) throw InvalidStateException();
   CheckStart(direction);
   if (_isHandshaking) throw InProgressException();
}

template <class Work>
auto SSLStreamImpl::RunSync(AsyncState& direction, Work const& work) {
   Guard guard(*this);
   CheckOperation(direction);
   if (HasUncollectedResult(direction)) throw InProgressException();
   if (_hasFailed) throw InErrorStateException();
   StartOperation(direction);
   try {
      auto const result = work();
      EndOperation(direction);
      return result;
   } catch (...) {
      _hasFailed = true;
      if (EndOperation(direction)) throw TimeoutException();
      throw;
   }
}

void SSLStreamImpl::CheckRawResult(Exception* error) const {
   CheckOpen();
   if (error) error->Throw();
   if (_hasFailed) throw InErrorStateException();
}

// For lack of memory a completion can't even tell that it has failed. The function that `make`
// returns does it, as soon as it can.
template <class Make>
void SSLStreamImpl::FailSoon(Make const& make) {
   _hasFailed = true;
   System::Unguard unguard(*this);
   System::TryAgainSoon(make);
}

// For a result that is known inside the call that starts the operation. Takes the error.
void SSLStreamImpl::CompleteLater(bool isRead, int result, Exception* error,
                                  ReadFunctor const& read, WriteFunctor const& write) {
   System::GetThreadPool()->ScheduleIOCompletion(
      error, result,
      [self = Ref<SSLStreamImpl>(this), isRead, read = ReadFunctor(read),
       write = WriteFunctor(write)](Exception* failure, int count) mutable {
         Guard guard(*self);
         if (isRead)
            self->_readFun.Swap(read);
         else
            self->_writeFun.Swap(write);
         self->DoInvocation(isRead, count, failure);
      });
}

// Nothing: more input is needed. With a length of 0 it only looks whether a read would find
// anything.
std::optional<int> SSLStreamImpl::SSLRead(char* buffer, int length) {
   size_t const before = _cipherText.GetBatchSize();
   Finally answer([&] { SendAnswers(_cipherText.GetBatchSize() - before); });
   std::optional<int> const count = Decrypt(buffer, length);
   if (count) _idleInput = std::min<int64_t>(_idleInput, 0);
   if (_unsentAnswers + _cipherText.GetBatchSize() - before >= kMaxUnsentAnswers)
      throw SSLException("The peer does not read the answers that it asks for");
   return count;
}

std::optional<int> SSLStreamImpl::Decrypt(char* buffer, int length) {
   if (_readError) throw SSLException(_readError->c_str());
   SSL* const ssl = _ssl.get();
   auto const mayHaveMore = [&] {
      return _cipherText.HasInput() || __wrap_SSL_has_pending(ssl) || __wrap_SSL_get_shutdown(ssl);
   };
   int count = 0;
   while (!_isEstablished || mayHaveMore()) {
      ClearErrorQueue();
      char first;
      int const result = length == 0 ? __wrap_SSL_peek(ssl, &first, 1)
                                     : __wrap_SSL_read(ssl, buffer + count, length - count);
      if (result > 0) {
         if (length == 0 || (count += result) == length) return count;
         continue;
      }
      int const reason = __wrap_SSL_get_error(ssl, result);
      if (reason == SSL_ERROR_WANT_READ) break;
      if (reason == SSL_ERROR_ZERO_RETURN) return count;
      _readError = ProcessError(_hasEndedOutput ? nullptr : FailureLog(_role),
                                "SSLStreamImpl::SSLRead", "SSL_read", result);
      if (count == 0) throw SSLException(_readError->c_str());
      break;
   }
   if (count > 0 || _cipherText.HasInputEnded()) return count;
   return std::nullopt;
}

// What reading has made OpenSSL say, such as an alert, goes out now if that can't mean waiting, and
// else with the next write.
void SSLStreamImpl::SendAnswers(size_t added) {
   _unsentAnswers += added;
   if (_unsentAnswers == 0 || !dynamic_cast<System::GenericStreamPosix*>(_base)) return;
   if (_asyncWrite.state == AsyncState::PENDING || _asyncWrite.state == AsyncState::TIMEDOUT)
      return;
   std::string_view const unsent = _cipherText.GetUnsent();
   try {
      Sent(_base->WriteSome({&unsent, 1}));
   } catch (Exception const&) {  // the next write will hear of it too
   }
}

int SSLStreamImpl::Read(char* buffer, int length) {
   if (length < 0) throw InvalidArgumentException();
   return RunSync(_asyncRead, [&] {
      if (length == 0) return 0;
      for (;; Receive()) {
         if (std::optional<int> const count = SSLRead(buffer, length)) return *count;
         if (_asyncRead.deadline != kNoDeadline) AwaitWrapped(_asyncRead, kNoDeadline);
      }
   });
}

bool SSLStreamImpl::WaitReadable(int64_t microseconds) {
   int64_t const limit = System::DeadlineAfter(microseconds);
   return RunSync(_asyncRead, [&] {
      for (; _base && !SSLRead(nullptr, 0); Receive())
         if (!AwaitWrapped(_asyncRead, limit)) return false;
      return true;
   });
}

void SSLStreamImpl::AsyncRead(char* buffer, int length, ReadFunctor const& done) {
   Guard guard(*this);
   CheckOperation(_asyncRead);
   if (length < 0) throw InvalidArgumentException();
   if (!System::IsEnlisted()) throw WrongThreadException();
   StartOperation(_asyncRead, done.IsNull());
   Finally giveUp([this] { EndOperation(_asyncRead); });
   try {
      CheckRawResult(nullptr);
      if (std::optional<int> const count = ReadOrWait(buffer, length, done))
         CompleteLater(true, *count, nullptr, done, {});
   } catch (Exception const& error) {
      _hasFailed = true;
      CompleteLater(true, 0, error.Clone(), done, {});
   }
   giveUp.Dismiss();
}

// The wait is a raw read of no bytes, so that it needs no buffer.
std::optional<int> SSLStreamImpl::ReadOrWait(char* buffer, int length, ReadFunctor const& done) {
   if (std::optional<int> const count = SSLRead(buffer, length)) return count;
   _stream->AsyncRead(nullptr, 0,
                      [self = Ref<SSLStreamImpl>(this), done = ReadFunctor(done), buffer, length](
                         System::Stream*, Exception* error, int) mutable {
                         self->BIOReadDone(done, buffer, length, error);
                      });
   _bioReadCbRegistered = true;
   return std::nullopt;
}

// The buffer of a caller who has given up is not touched any more.
void SSLStreamImpl::BIOReadDone(ReadFunctor& done, char* buffer, int length, Exception* error) {
   std::unique_ptr<Exception> failure;
   Guard guard(*this);
   _bioReadCbRegistered = false;
   if (_asyncRead.state == AsyncState::TIMEDOUT) return;
   std::optional<int> count;
   try {
      try {
         CheckRawResult(error);
         Receive();
         if (_asyncRead.state == AsyncState::TIMEDOUT) return;
         count = ReadOrWait(buffer, length, done);
         if (!count) return;
      } catch (Exception const& thrown) {
         _hasFailed = true;
         failure.reset(thrown.Clone());
      }
   } catch (std::bad_alloc const&) {
      return FailSoon([&] {
         return [self = Ref<SSLStreamImpl>(this), done, buffer, length]() mutable {
            self->BIOReadDone(done, buffer, length, nullptr);
         };
      });
   }
   _readFun.Swap(done);
   DoInvocation(true, count.value_or(0), failure.get());
}

// The `size` bytes that follow `offset` in the pieces; joined in `scratch` if they lie apart.
static char const* Gather(std::span<std::string_view const> pieces, size_t offset, size_t size,
                          char* scratch) {
   auto piece = pieces.begin();
   for (; offset >= piece->size(); ++piece) offset -= piece->size();
   if (piece->size() - offset >= size) return piece->data() + offset;
   for (size_t joined = 0; joined < size; ++piece, offset = 0)
      joined += piece->copy(scratch + joined, size - joined, offset);
   return scratch;
}

// OpenSSL writes nothing while it has only a part of a message of the peer's, such as a ticket. The
// rest comes with the next read. If nobody reads, this takes what has arrived of it.
void SSLStreamImpl::TakeRestOfMessage() {
   if (!_base || _asyncRead.state == AsyncState::PENDING || _bioReadCbRegistered ||
       _cipherText.HasInput() || !_base->WaitReadable(0))
      return;
   auto bytes = std::make_unique_for_overwrite<char[]>(SSL3_RT_MAX_ENCRYPTED_LENGTH);
   int const count = _base->Read(bytes.get(), SSL3_RT_MAX_ENCRYPTED_LENGTH);
   _cipherText.SetInput(std::move(bytes), count);
}

// Nobody tells when OpenSSL goes on.
void SSLStreamImpl::PauseWriting(int64_t limit) {
   if (System::ShutdownPatience::GetLeft(_heldSince) == 0) throw CanceledException();
   CallWrapped([&](System::Stream&) {
      int64_t const left = std::max<int64_t>(limit - System::GetMonotonicTime(), 0);
      System::GetThisThread()->Sleep(std::min(left, kLookAgain));
      ExpireIfOverdue(_asyncWrite);
   });
}

// Encrypts the next few records behind what has been written. None of them, and there may be
// nothing to send, while it has to wait for a message.
void SSLStreamImpl::SSLWrite(Pieces pieces, size_t total) {
   constexpr size_t kUsualOverhead = 32;
   size_t const ahead = std::min(total - _written, kMaxAhead), end = _written + ahead;
   _cipherText.ReserveBatch(ahead + (ahead / kRecordSize + 1) * kUsualOverhead);
   ClearErrorQueue();
   char scratch[kRecordSize];
   for (size_t offset = _written; offset < end; offset += kRecordSize) {
      size_t const size = std::min(end - offset, kRecordSize);
      int const result = __wrap_SSL_write(_ssl.get(), Gather(pieces, offset, size, scratch), size);
      if (result <= 0 && __wrap_SSL_get_error(_ssl.get(), result) == SSL_ERROR_WANT_READ &&
          !_cipherText.HasInputEnded()) {
         if (!_heldSince) _heldSince = System::GetMonotonicTime();
         return TakeRestOfMessage();
      }
      if (result <= 0)
         throw SSLException(
            ProcessError(FailureLog(_role), "SSLStreamImpl::SSLWrite", "SSL_write", result)
               .c_str());
      _cipherText.MarkRecord(size);
      _heldSince = 0;
      _idleInput = std::max(_idleInput - int64_t(size), -kMaxUnread);
   }
}

// False when all `total` bytes are out; else there may be cipher text to send. What an earlier
// WriteSome has left comes first, and stands for the first of these bytes.
bool SSLStreamImpl::PrepareOutput(Pieces pieces, size_t total) {
   if (_written >= total) return false;
   if (!_cipherText.IsSending()) SSLWrite(pieces, total);
   return true;
}

size_t SSLStreamImpl::CountWritten(size_t total) {
   size_t const count = std::min(_written, total);
   _written -= count;
   return count;
}

void SSLStreamImpl::Write(char const* buffer, int length) {
   if (length <= 0) throw InvalidArgumentException();
   std::string_view const data(buffer, length);
   RunSync(_asyncWrite, [&] {
      while (PrepareOutput({&data, 1}, data.size())) {
         if (_cipherText.GetUnsent().empty()) PauseWriting(kNoDeadline);
         SendAll(kNoDeadline);
      }
      return CountWritten(data.size());
   });
}

size_t SSLStreamImpl::WriteSome(Pieces pieces) {
   size_t total = 0;
   for (std::string_view piece : pieces) total += piece.size();
   if (total == 0) throw InvalidArgumentException();
   return RunSync(_asyncWrite, [&] {
      while (_base && PrepareOutput(pieces, total) && !_cipherText.GetUnsent().empty()) {
         SendSome();
         if (_cipherText.IsSending()) break;
      }
      return CountWritten(total);
   });
}

bool SSLStreamImpl::WaitWritable(int64_t microseconds) {
   int64_t const limit = System::DeadlineAfter(microseconds);
   return RunSync(_asyncWrite, [&] {
      if (!_heldSince || _cipherText.IsSending()) return AwaitWrapped(_asyncWrite, limit);
      PauseWriting(limit);
      return System::GetMonotonicTime() < limit;
   });
}

void SSLStreamImpl::AsyncWrite(char const* buffer, int length, WriteFunctor const& done) {
   Guard guard(*this);
   CheckOperation(_asyncWrite);
   if (length <= 0) throw InvalidArgumentException();
   if (!System::IsEnlisted()) throw WrongThreadException();
   StartOperation(_asyncWrite, done.IsNull());
   Finally giveUp([this] { EndOperation(_asyncWrite); });
   try {
      CheckRawResult(nullptr);
      if (WriteOrWait({buffer, size_t(length)}, done))
         CompleteLater(false, length, nullptr, {}, done);
   } catch (Exception const& error) {
      _hasFailed = true;
      CompleteLater(false, 0, error.Clone(), {}, done);
   }
   giveUp.Dismiss();
}

// True when everything is out.
bool SSLStreamImpl::WriteOrWait(std::string_view data, WriteFunctor const& done) {
   if (!PrepareOutput({&data, 1}, data.size())) {
      CountWritten(data.size());
      return true;
   }
   std::string_view const unsent = _cipherText.GetUnsent();
   WriteFunctor const next = [self = Ref<SSLStreamImpl>(this), done = WriteFunctor(done), data,
                              size = unsent.size()](System::Stream*, Exception* error) mutable {
      self->BIOWriteDone(done, data, size, error);
   };
   if (unsent.empty()) {
      int64_t const held = System::GetMonotonicTime() - _heldSince;
      Ref<System::ScheduledItem> timer;
      System::GetThreadPool()->ScheduleTimer([next] { next.Invoke(nullptr, nullptr); },
                                             std::clamp(held, kLookAgain, kLongestPause), timer);
   } else {
      _stream->AsyncWrite(unsent.data(), int(unsent.size()), next);
   }
   return false;
}

void SSLStreamImpl::BIOWriteDone(WriteFunctor& done, std::string_view data, size_t sent,
                                 Exception* error) {
   std::unique_ptr<Exception> failure;
   Guard guard(*this);
   if (_asyncWrite.state == AsyncState::TIMEDOUT) return;
   try {
      try {
         CheckRawResult(error);
         Sent(sent);
         if (!WriteOrWait(data, done)) return;
      } catch (Exception const& thrown) {
         _hasFailed = true;
         failure.reset(thrown.Clone());
      }
   } catch (std::bad_alloc const&) {
      return FailSoon([&] {
         return [self = Ref<SSLStreamImpl>(this), done, data]() mutable {
            self->BIOWriteDone(done, data, 0, nullptr);
         };
      });
   }
   _writeFun.Swap(done);
   DoInvocation(false, failure ? 0 : int(data.size()), failure.get());
}

}
