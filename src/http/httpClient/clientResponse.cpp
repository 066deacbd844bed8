#include "http/httpClient/clientResponse.h"

#include <algorithm>

#include <tavrik/assert.h>
#include <tavrik/finally.h>

#include "http/http/bodyFraming.h"
#include "http/http/headText.h"
#include "main/logger/defaultLogger.h"
#include "main/logger/loggedText.h"
#include "posix/pool/shutdownPatience.h"

namespace Tavrik::Http {

using Service::GetDefaultLogger;
using Service::HoldDefaultLogger;

Ref<ClientResponseHeader> ResponseHeadScanner::Scan(std::string_view received) {
   while (_scanned < received.size()) {
      char const c = received[_scanned++];
      if (c == '\0') throw MalformedHeaderException("Invalid value 0");
      if (c != '\n') {
         if (!_lineHasContent && _blanks.find(c) == _blanks.npos)
            _lineHasContent = _seenContent = true;
      } else if (!std::exchange(_lineHasContent, false) && _seenContent) {
         // Any other last line stays, and makes the head an unclear one.
         std::string_view head = received.substr(0, _scanned);
         if (head.ends_with("\n\r\n")) head.remove_suffix(kLineEnd.size());
         auto const header = MakeRef<ClientResponseHeader>();
         header->FromString(std::string(head));
         return header;
      }
   }
   return nullptr;
}

namespace {

char const* Describe(BodyFraming::Fault fault) {
   switch (fault) {
      case BodyFraming::Fault::SizeLineTooLong:
         return "Cannot find chunk size.";
      case BodyFraming::Fault::TrailerTooLong:
         return "The trailer is too long.";
      case BodyFraming::Fault::DataEnd:
      case BodyFraming::Fault::TrailerLineEnd:
         return "Chunk terminals absent.";
      default:
         return "Invalid chunk size.";
   }
}

char const* DescribeTruncation(BodyFraming const& body) {
   if (!body.IsChunked()) return "A truncated HTTP response was received.";
   switch (body.GetPart()) {
      case BodyFraming::Part::Data:
         return "While reading chunk, a truncated HTTP response was received.";
      case BodyFraming::Part::DataEnd:
         return "While reading chunk terminal, truncated HTTP response.";
      case BodyFraming::Part::Trailer:
         return "While reading last chunk, received truncated HTTP response";
      default:
         return "While determining chunk size, truncated HTTP response.";
   }
}

class ClientResponseImpl : public ObjectImpl, public virtual ClientResponse {
public:
   ClientResponseImpl(System::Stream* stream, HttpConnectionPool* pool,
                      ClientResponseHeader* header, std::string_view bodyStart)
      : _stream(stream), _pool(pool), _header(header) {
      TAVRIK_ASSERT(bodyStart.size() <= kBufferSize);
      _ahead = {_buffer, bodyStart.copy(_buffer, kBufferSize)};
      _body.StartResponse(header->GetFraming(), false);
   }

   ~ClientResponseImpl() override {
      try {
         Close();
      } catch (std::exception const&) {  // the connection goes with its last reference
      }
   }

   ResponseCode::Info const& GetResponseCode() const override { return _header->GetResponseCode(); }
   bool GetHeader(std::string const& name, std::string& value) const override {
      return _header->GetField(name, value);
   }

   int Read(char* buffer, int length) override {
      TAVRIK_ASSERT(length > 0);
      if (_state == BAD_STREAM)
         throw InvalidStateException("Cannot read - GetState() == BAD_STREAM");
      if (_state != READING) return -1;
      Finally fail([this] { _state = BAD_STREAM; });
      TAVRIK_LOG(GetDefaultLogger(), trivia, "Asked to read %1 chars", length);
      int const count = ReadBody(buffer, length);
      TAVRIK_LOG(GetDefaultLogger(), trivia, "Returning %1 chars read", count);
      fail.Dismiss();
      return count;
   }

   void Close() override {
      Ref<System::Stream> const stream = std::move(_stream);
      if (!stream) return;
      if (_state == REUSABLE) return _pool->ReturnConnection(stream.Get());
      if (_state == READING) {
         TAVRIK_LOG(HoldDefaultLogger(), warning,
                    "Closing Response processing in unexpected state: %1", int(_state));
         _state = BAD_STREAM;
      }
      stream->Close();
   }

private:
   static constexpr int kBufferSize = kMaxResponseHead;
   static constexpr BodyFraming::Rules kRules = {
      .maxSizeLine = kBufferSize, .maxTrailer = BodyFraming::kMaxTrailer, .allowsPadding = true};

   enum State { BAD_STREAM = 0, OVER = 1, REUSABLE = 2, READING = 3 };

   int ReadBody(char* buffer, int length) {
      if (_body.IsChunked() && !ReachChunkData()) {
         End();
         return -1;
      }
      int const count = _body.HasEnded() ? 0 : ReadData(buffer, length);
      _body.TakeData(count);
      if (count == 0)
         _state = OVER;
      else if (_body.HasEnded())
         End();
      return count;
   }

   // False at the end of the body.
   bool ReachChunkData() {
      while (_body.GetDataLeft() == 0) {
         if (_ahead.empty()) Refill();
         _ahead.remove_prefix(_body.TakeFraming(_ahead));
         if (_body.HasFailed()) throw InvalidStateException(Describe(_body.GetFault()));
         if (_body.HasEnded()) return false;
         if (int64_t const size = _body.GetDataLeft())
            TAVRIK_LOG(GetDefaultLogger(), trivia, "Read chunk size: %1", size);
      }
      return true;
   }

   // The last bytes of the data always come through our buffer, together with what stands behind
   // them: the next chunk's size, or bytes that must not become the next answer.
   int ReadData(char* buffer, int length) {
      int64_t const left = _body.GetDataLeft();
      if (_ahead.empty()) {
         if (left >= kBufferSize) return Receive(buffer, int(std::min<int64_t>(length, left - 1)));
         Refill();
      }
      size_t const count = _ahead.copy(buffer, std::min<int64_t>(length, left));
      _ahead.remove_prefix(count);
      return int(count);
   }

   void Refill() { _ahead = {_buffer, size_t(Receive(_buffer, kBufferSize))}; }

   int Receive(char* buffer, int length) {
      System::ShutdownPatience const patience(kShutdownPatience);
      int const count = _stream->Read(buffer, length);
      if (count == 0 && !_body.RunsUntilClose())
         throw TruncatedResponseException(DescribeTruncation(_body));
      TAVRIK_LOG(GetDefaultLogger(), trivia, "Read %1 bytes from stream", count);
      return count;
   }

   void End() {
      HeadFraming const& head = _header->GetFraming();
      _state = _ahead.empty() && !head.isUnclear && !head.closes ? REUSABLE : OVER;
      if (_ahead.empty()) return;
      // They may be another answer, with its cookies.
      std::string const firstLine(_ahead.substr(0, _ahead.find_first_of(kLineEnd)));
      Ref<Service::Logger> const log = HoldDefaultLogger();
      TAVRIK_LOG(log, error, "Data left in internal read buffer, after end-of-response.");
      TAVRIK_LOG(log, verbose, "The data in the buffer are: %1",
                 std::to_string(_ahead.size()) + " bytes, beginning with " + LoggedText(firstLine));
   }

   Ref<System::Stream> _stream;
   Ref<HttpConnectionPool> const _pool;
   Ref<ClientResponseHeader> const _header;
   State _state = READING;
   BodyFraming _body{kRules};
   std::string_view _ahead;  // what is unread in the buffer
   char _buffer[kBufferSize];
};

}

Ref<ClientResponse> MakeClientResponse(System::Stream* stream, HttpConnectionPool* pool,
                                       CookieStore* cookieStore, ClientResponseHeader* header,
                                       std::string_view bodyStart) {
   RefDeque<Cookie> cookies;
   header->GetCookies(cookies);
   for (auto const& cookie : cookies) cookieStore->SetCookie(cookie.Get());
   return MakeRef<ClientResponseImpl>(stream, pool, header, bodyStart);
}

}
