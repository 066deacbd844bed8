/*
 * Cuts one request after another out of a stream through a single fixed buffer. After ResetStream,
 * BufferRequest is called until the head is complete; then Read or AsyncRead hands out the body,
 * while ReachData takes off the chunk lines. _position and _end bound what is read ahead, and
 * _body tells how much of it belongs to this request, so that the bytes behind stay for
 * GetReadAhead. An asynchronous read goes from AsyncRead to ServeAsyncRead, perhaps on through the
 * stream and ReadDoneFromStream, and delivers its result in InvokeCallback. Only one such read may
 * be pending.
 */
#include "http/httpSvc/requestImpl.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <memory>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/threadPool.h>

#include "http/http/headText.h"
#include "http/httpSvc/arrivedBody.h"
#include "posix/pool/shutdownPatience.h"

namespace Tavrik::Http {

static Exception ClosedPrematurely() {
   return Exception("The HTTP client closed the stream prematurely.");
}

static char const* Describe(BodyFraming::Fault fault) {
   switch (fault) {
      case BodyFraming::Fault::SizeTooLarge:
         return "Chunk too large";
      case BodyFraming::Fault::SizeLineTooLong:
      case BodyFraming::Fault::TrailerTooLong:
         return "Chunk line or trailer too long";
      default:
         return "Malformed chunk size";
   }
}

void RequestImpl::ResetStream(System::Stream* stream, std::optional<std::string_view> readAhead) {
   TAVRIK_ASSERT(!readAhead || readAhead->size() <= kMaxHeadSize);
   _header->ClearHeader();
   _stream.Reset(stream);
   _body.StartSized(0);
   _asyncState = AsyncState::None;
   _deadline = 0;
   _scanned = _headBegin = _lineBegin = _position = 0;
   // Decides whether FindHeadEnd skips line breaks in front of the head. Read-ahead that is
   // present but empty counts as a later request.
   _isFirst = !readAhead;
   _seenContent = _lineHasContent = _hasBareLineEnds = false;
   // The view must not point into _buffer, as copy() needs ranges that don't overlap. AwaitRequest
   // passes on a string of its own.
   _end = readAhead ? readAhead->copy(_buffer, kMaxHeadSize) : 0;
}

RequestImpl::HeadState RequestImpl::BufferRequest() {
   // Read-ahead is scanned before the stream is touched, since a read could block although a whole
   // head is here.
   if (_scanned == _end) {
      int const count = _stream->Read(_buffer + _end, int(kMaxHeadSize - _end));
      if (count == 0 && _end == 0) return HeadState::Closed;
      if (count == 0) throw IOException();
      _end += count;
   }
   if (!FindHeadEnd()) {
      // Checked after the search, so a head that fills the buffer exactly is still accepted. It
      // also leaves room for the next read.
      if (_end == kMaxHeadSize) throw MalformedHeaderException("Header not parsed");
      LimitWait();
      return HeadState::Incomplete;
   }
   EndWait();
   ParseHead();
   StartBody();
   return HeadState::Complete;
}

// It ends with the first line, after some text, that has nothing but blanks. Some clients send an
// empty line behind a body: that is no part of the next head.
bool RequestImpl::FindHeadEnd() {
   // All progress is kept in members, so a head may be split at any byte and none is scanned
   // twice.
   for (; _scanned < _end; _scanned++) {
      char const c = _buffer[_scanned];
      if (c == '\0') throw MalformedHeaderException("invalid value 0 ");
      if (!_isFirst && _scanned == _headBegin && (c == '\r' || c == '\n')) {
         _lineBegin = ++_headBegin;  // as GetReadAhead does: it may have stopped between the two
      } else if (c == '\n') {
         if (_seenContent && !_lineHasContent) {
            _position = ++_scanned;
            return true;
         }
         // The test for 0 keeps the look back inside the buffer. The last line doesn't get here;
         // StartBody checks it.
         if (_scanned == 0 || _buffer[_scanned - 1] != '\r') _hasBareLineEnds = true;
         _lineHasContent = false;
         _lineBegin = _scanned + 1;
         if (!_isFirst && !_seenContent) _headBegin = _lineBegin;
      } else if (c != ' ' && c != '\r') {
         _lineHasContent = _seenContent = true;
      }
   }
   return false;
}

void RequestImpl::ParseHead() {
   std::string_view const head(_buffer + _headBegin, _lineBegin - _headBegin);
   if (!_hasBareLineEnds) return _header->FromString(head);
   std::string mended;
   for (char const c : head) {
      // RequestHeader wants CR LF, so "a\nb\r\n" becomes "a\r\nb\r\n" and proper line ends stay as
      // they are.
      if (c == '\n' && !mended.ends_with('\r')) mended += '\r';
      mended += c;
   }
   _header->FromString(mended);
}

void RequestImpl::StartBody() {
   HeadFraming const& framing = _header->GetFraming();
   if (framing.coding == HeadFraming::Coding::ChunkedAfterOthers ||
       framing.coding == HeadFraming::Coding::Other)
      throw MalformedHeaderException("Unknown transfer coding");
   _body.StartRequest(framing);
   // The header has seen neither these line ends nor the last line. Somebody on the way may have
   // found a longer head, which holds what we take for the next request.
   std::string_view const lastLine(_buffer + _lineBegin, _scanned - _lineBegin);
   // An ambiguous end doesn't refuse the request. It only makes CanReuseStream false once the
   // answer is out.
   if (_hasBareLineEnds || lastLine != kLineEnd) _body.SetAmbiguous();
}

void RequestImpl::LimitWait() {
   int64_t const limit = _exchange->GetHttpSvcConfig()._readTimeout;
   if (limit < 0) return;
   int64_t const now = System::GetMonotonicTime();
   // Set at the first wait and then kept, so a client that sends single bytes gains no time. With
   // a limit of 30 and a first wait at 100, a wait at 120 gets only 10.
   if (!_deadline) _deadline = now + limit;
   if (now > _deadline) throw TimeoutException();
   _stream->SetReadTimeout(_deadline - now);
}

void RequestImpl::EndWait() {
   // Only a wait that LimitWait has shortened needs the usual timeout back.
   if (std::exchange(_deadline, 0))
      _stream->SetReadTimeout(_exchange->GetHttpSvcConfig()._readTimeout);
}

bool RequestImpl::ReachData() {
   // Moves _position past the framing even when it turns out to be malformed; the fault is looked
   // at afterwards.
   _position += _body.TakeFraming(Ahead());
   if (_body.HasFailed()) throw MalformedHeaderException(Describe(_body.GetFault()));
   return _body.HasEnded() || _body.GetDataLeft() > 0;
}

void RequestImpl::Buffered(int count) {
   if (count == 0) throw ClosedPrematurely();
   // Overwrites the buffer from its start, so nothing may be left ahead when the stream is read
   // into it.
   _position = 0;
   _end = count;
}

int RequestImpl::TakeAhead(char* buffer, int length) {
   int const count = int(Ahead().copy(buffer, length));
   _position += count;
   _body.TakeData(count);
   return count;
}

int RequestImpl::Read(char* buffer, int length) {
   System::ShutdownPatience const none(0);
   TAVRIK_ASSERT_TEXT(_asyncState == AsyncState::None, "_asyncReadFunctor.IsNull()");
   while (!ReachData()) {
      LimitWait();
      Buffered(_stream->Read(_buffer, sizeof(_buffer)));
   }
   EndWait();
   if (_body.HasEnded()) return -1;

   // Never more than the data left, or the chunk line or request behind it would land in the
   // caller's buffer. With 1000 left, 100 of them ahead and a length of 4096, 100 are copied and
   // up to 900 read.
   int const wanted = int(std::min<int64_t>(length, _body.GetDataLeft()));
   int count = TakeAhead(buffer, wanted);
   if (count < wanted) {
      int const received = _stream->Read(buffer + count, wanted - count);
      // If some bytes were copied they are returned first, and a later call meets the closed
      // stream.
      if (received == 0 && count == 0) throw ClosedPrematurely();
      _body.TakeData(received);
      count += received;
   }
   return count;
}

int RequestImpl::ReadArrivedBody(char* buffer, int length) {
   // Doesn't read from the stream, so 0 means either that no data is here yet or that the body has
   // ended.
   if (!ReachData() || _body.HasEnded()) return 0;
   return TakeAhead(buffer, int(std::min<int64_t>(length, _body.GetDataLeft())));
}

int ReadArrivedBody(Request& request, char* buffer, int length) {
   // Request is a virtual base, from which static_cast can't go down. Other kinds of request give
   // 0.
   auto* const ours = dynamic_cast<RequestImpl*>(&request);
   return ours ? ours->ReadArrivedBody(buffer, length) : 0;
}

void RequestImpl::AsyncRead(char* buffer, unsigned int length, ReadFunctor const& done) {
   TAVRIK_ASSERT_TEXT(_asyncState == AsyncState::None, "_asyncReadFunctor.IsNull()");
   _asyncState = AsyncState::Pending;
   _asyncBuffer = buffer;
   _asyncLength = int(std::min<unsigned int>(length, std::numeric_limits<int>::max()));
   // For exceptions that leave this call, such as a TimeoutException from LimitWait: no callback
   // will come then to clear the state.
   Finally giveUp([this] { _asyncState = AsyncState::None; });
   try {
      // A result that is ready still goes through the thread pool, so the functor isn't called
      // from within this call.
      if (std::optional<int> const count = ServeAsyncRead(done))
         ScheduleCallback(nullptr, *count, done);
   } catch (MalformedHeaderException const& error) {
      ScheduleCallback(error.Clone(), 0, done);
   }
   giveUp.Dismiss();
}

// What the read gets of the bytes that are here already: 0 at the end of the body. None: the stream
// has been asked for more.
std::optional<int> RequestImpl::ServeAsyncRead(ReadFunctor const& done) {
   if (!ReachData()) {
      LimitWait();
      // Set before the stream is asked, because the callback may look at it before StartStreamRead
      // has returned.
      _readsData = false;
      StartStreamRead(_buffer, sizeof(_buffer), done);
      return {};
   }
   EndWait();
   int const wanted = int(std::min<int64_t>(_asyncLength, _body.GetDataLeft()));
   if (wanted == 0) return 0;
   // Hands out what is here without waiting for the rest, unlike Read.
   if (!Ahead().empty()) return TakeAhead(_asyncBuffer, wanted);
   _readsData = true;
   StartStreamRead(_asyncBuffer, wanted, done);
   return {};
}

void RequestImpl::StartStreamRead(char* buffer, int length, ReadFunctor const& done) {
   _asyncState = AsyncState::StreamPending;
   _stream->AsyncRead(
      buffer, length,
      [self = Ref<RequestImpl>(this), done](System::Stream*, Exception* error, int count) {
         self->ReadDoneFromStream(error, count, done);
      });
}

void RequestImpl::ReadDoneFromStream(Exception* error, int count, ReadFunctor const& done) {
   if (error) return InvokeCallback(error, 0, done);
   std::unique_ptr<Exception> failure;
   try {
      if (!_readsData) {
         Buffered(count);
         std::optional<int> const served = ServeAsyncRead(done);
         // Another stream read is on its way and will call the functor; calling it here too would
         // report one read twice.
         if (!served) return;
         count = *served;
      } else if (count > 0) {
         _body.TakeData(count);
      } else {
         throw ClosedPrematurely();
      }
   } catch (Exception const& thrown) {
      // The caught exception ends with this block, but the callback runs after it and needs a
      // copy.
      failure.reset(thrown.Clone());
      count = 0;
   }
   InvokeCallback(failure.get(), count, done);
}

void RequestImpl::ScheduleCallback(Exception* error, int count, ReadFunctor const& done) {
   System::GetThreadPool()->ScheduleIOCompletion(
      error, count, [self = Ref<RequestImpl>(this), done](Exception* failure, int bytes) {
         self->InvokeCallback(failure, bytes, done);
      });
}

void RequestImpl::InvokeCallback(Exception* error, int count, ReadFunctor const& done) {
   _asyncState = AsyncState::None;  // the callback may read on
   try {
      done.Invoke(this, error, count);
   } catch (Exception const& failure) {
      // Part of the handler, and often only a client that has left: nothing for the thread pool.
      _exchange->HandlerFailed(failure);
   } catch (...) {  // logged by the thread pool, as one that leaves the handler's call
      _exchange->Abort();
      throw;
   }
}

bool RequestImpl::CanReuseStream(bool isAnswered) {
   // The completion of a stream read changes _body and _position, so neither is looked at here.
   // Pending alone doesn't count, as it waits for the thread pool and not the stream.
   if (_asyncState == AsyncState::StreamPending) return !isAnswered;
   if (!isAnswered) return _body.IsUnambiguous();
   // Drops the unread body that has arrived. Without this, GetReadAhead would offer it as the next
   // request.
   _position += _body.Skip(Ahead());
   return _body.HasEnded() && _body.IsUnambiguous();
}

// An empty line alone is no reason to read on: the client may not have another request for long.
std::string_view RequestImpl::GetReadAhead() const {
   std::string_view ahead = Ahead();
   // "\r\nGET" gives "GET" and "\r\n" gives nothing. The view points into _buffer and is good only
   // until the next read or reset.
   ahead.remove_prefix(std::min(ahead.find_first_not_of("\r\n"), ahead.size()));
   return ahead;
}

bool RequestImpl::HasField(std::string_view name, std::string_view value) const {
   auto const field = _header->FindField(name);
   // Compares the whole value, so "gzip, chunked" doesn't match "chunked".
   return field && EqualIgnoringCase(*field, value);
}

bool RequestImpl::GetAuthorization(std::string& user, std::string& password) {
   constexpr std::string_view kScheme = "Basic ";
   auto const field = _header->FindField("Authorization");
   if (!field || !field->starts_with(kScheme)) return false;
   std::string const decoded = StringUtil::Base64Decode(std::string(field->substr(kScheme.size())));
   // The first colon separates, so a password may contain more: "user:a:b" gives "user" and "a:b".
   // Without a colon both results stay untouched.
   size_t const colon = decoded.find(':');
   if (colon == decoded.npos) return false;
   user = decoded.substr(0, colon);
   password = decoded.substr(colon + 1);
   return true;
}

void RequestImpl::GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                                 Ref<System::BindingInfo>& peer) {
   // After a reset to a null stream there is nobody to ask, and both results become null.
   if (_stream) return _stream->GetBindingInfo(type, local, peer);
   local = nullptr;
   peer = nullptr;
}

}
