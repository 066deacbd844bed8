#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include <tavrik/http/request.h>
#include <tavrik/system/stream.h>

#include "http/http/bodyFraming.h"
#include "http/httpSvc/exchange.h"
#include "http/httpSvc/requestHeader.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Http {

// Reads requests from streams, one at a time. What the client has sent is read ahead into a buffer
// that head, chunk lines and data are taken from.
class RequestImpl : public virtual Request {
public:
   // A head may have so many bytes, its empty line included.
   static constexpr size_t kMaxHeadSize = 10240;

   explicit RequestImpl(Exchange* exchange) : _exchange(exchange) {}

   void IncRef() override { _exchange->IncRef(); }
   void DecRef() override { _exchange->DecRef(); }
   std::string ToString() override { return "Request(" + LoggedText(GetPath()) + ")"; }

   int Read(char* buffer, int length) override;
   void Close() override {}
   int64_t GetContentLength() override { return _header->GetContentLength(); }
   bool GetContentLength(int64_t& length) override { return _header->GetContentLength(length); }
   std::string GetPath() override { return _header->GetPath(); }
   bool GetCookie(std::string name, Ref<Cookie>& cookie) override {
      return _header->GetCookie(name, cookie);
   }
   bool IsContinueExpected() override { return HasField("Expect", "100-continue"); }
   bool IsChunkedEncoded() override { return HasField("Transfer-Encoding", "chunked"); }
   int GetHttpVersion() override { return _header->GetVersion(); }
   bool GetHeader(std::string const& name, std::string& value) override {
      return _header->GetField(name, value);
   }
   bool GetKeepAlive() override { return _header->GetKeepAlive(); }
   bool GetAuthorization(std::string& user, std::string& password) override;
   void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override;
   void AsyncRead(char* buffer, unsigned int length, ReadFunctor const& done) override;

   int ReadArrivedBody(char* buffer, int length);  // see arrivedBody.h

   // Begins with the next request of a stream. `readAhead` are bytes of it that have been read with
   // the one before; none: it is the stream's first. A null stream only lets go of the last one.
   void ResetStream(System::Stream* stream, std::optional<std::string_view> readAhead = {});

   enum class HeadState { Closed, Incomplete, Complete };
   // Takes what has arrived of the head; the stream must be readable, unless there is read-ahead.
   // Closed: the client has left without a request. Throws MalformedHeaderException,
   // NotSupportedException, an IOException when the client leaves in the middle, a TimeoutException
   // when the whole head takes longer than one read may, and what the stream throws.
   HeadState BufferRequest();
   HttpMethod GetMethod() const { return _header->GetMethod(); }

   // False when another request can't follow on the stream: somebody still reads from it, or it is
   // not certain where the body ends. `isAnswered`: nobody will read the rest of the body; what of
   // it has arrived is skipped, and if there is more, the result is false.
   bool CanReuseStream(bool isAnswered);
   bool IsBodyHeldBack() const {
      return _asyncState != AsyncState::None || (!_body.HasEnded() && Ahead().empty());
   }
   // The beginning of the next request, if the client has not waited for the answer.
   std::string_view GetReadAhead() const;

private:
   static constexpr BodyFraming::Rules kBodyRules = {
      .maxSizeLine = 512, .maxTrailer = BodyFraming::kMaxTrailer, .toleratesLineEnds = true};

   // The value in any letter case.
   bool HasField(std::string_view name, std::string_view value) const;
   bool FindHeadEnd();
   void ParseHead();
   void StartBody();

   // The time that a head, chunk line or trailer may take as a whole, however many reads it needs.
   void LimitWait();
   void EndWait();

   std::string_view Ahead() const { return {_buffer + _position, _end - _position}; }
   // The stream has put so many bytes into the empty buffer.
   void Buffered(int count);
   // Skips chunk lines. False when more has to be read before data, or the end, is reached.
   bool ReachData();
   int TakeAhead(char* buffer, int length);

   // The caller's functor travels with the operation: a thread pool that ends lets go of both, and
   // so of the exchange that the functor holds.
   std::optional<int> ServeAsyncRead(ReadFunctor const& done);
   void StartStreamRead(char* buffer, int length, ReadFunctor const& done);
   void ReadDoneFromStream(Exception* error, int count, ReadFunctor const& done);
   void ScheduleCallback(Exception* error, int count, ReadFunctor const& done);
   void InvokeCallback(Exception* error, int count, ReadFunctor const& done);

   Exchange* const _exchange;
   Ref<RequestHeader> const _header = MakeRef<RequestHeader>();
   Ref<System::Stream> _stream;
   BodyFraming _body{kBodyRules};
   int64_t _deadline = 0;  // 0: nobody waits for a head, chunk line or trailer

   // While a head is being read.
   size_t _scanned = 0;
   size_t _headBegin = 0;
   size_t _lineBegin = 0;
   bool _isFirst = true;
   bool _seenContent = false;
   bool _lineHasContent = false;
   bool _hasBareLineEnds = false;

   // One asynchronous read: pending until its functor is called, and perhaps the stream's too.
   enum class AsyncState { None, Pending, StreamPending };
   std::atomic<AsyncState> _asyncState = AsyncState::None;
   char* _asyncBuffer = nullptr;
   int _asyncLength = 0;
   bool _readsData = false;  // the stream reads into the caller's buffer, not ours

   size_t _position = 0;  // what is read ahead: from here
   size_t _end = 0;       // to here
   char _buffer[kMaxHeadSize];
};

}
