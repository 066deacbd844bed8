#include "http/httpClient/clientRequest.h"

#include <atomic>
#include <map>

#include <tavrik/exception.h>

#include "http/http/headText.h"
#include "http/http/httpHeaderConstants.h"

namespace Tavrik::Http {

using namespace HttpHeaderConstants;

namespace {

constexpr char kDefaultUserAgent[] = "User-Agent: Zarvel-client/4.0.0\r\n";

std::atomic<char const*> sUserAgentLine = kDefaultUserAgent;
std::atomic<char const*> sHttpVersion = kHttp11;

char const* SendableName(HttpMethod method) {
   switch (method) {
      case HttpMethod::Get:
         return kGet;
      case HttpMethod::Post:
         return kPost;
      case HttpMethod::Put:
         return kPut;
      case HttpMethod::Delete:
         return kDelete;
      case HttpMethod::Connect:
         return kConnect;
      default:
         throw NotSupportedException();
   }
}

class ClientRequestImpl : public ObjectImpl, public virtual ClientRequest {
public:
   ClientRequestImpl(HttpMethod method, std::string const& path) : _method(method), _path(path) {
      CreateWriteReadBuffer(_body);
   }

   std::string const& GetPath() override { return _path; }

   void SetHeader(std::string const& name, std::string const& value) override {
      if (!FitsOneLine(name) || !FitsOneLine(value)) throw InvalidArgumentException();
      _fields[name] = value;
   }

   void Write(char const* data, int length) override {
      if (!_head.empty()) throw IOException();
      _body->Write(data, length);
   }

   int Read(char* buffer, int length) override {
      if (length < 0) throw InvalidArgumentException();
      if (_head.empty()) BufferRequestHeader();
      if (_headRead < _head.size()) {
         size_t const count = _head.copy(buffer, length, _headRead);
         _headRead += count;
         return int(count);
      }
      _isReadingBody = true;
      return _body->Read(buffer, length);
   }

   void Rewind() override {
      _head.clear();
      _headRead = 0;
      if (std::exchange(_isReadingBody, false)) _body->Rewind();
   }

   void Close() override {}

   bool HasBeenRead() const { return _headRead > 0; }

private:
   void BufferRequestHeader() {
      constexpr size_t kUsualSize = 256;
      _head.reserve(kUsualSize);
      _head.append(SendableName(_method)).append(" ").append(_path).append(" ");
      _head.append(sHttpVersion).append(kLineEnd).append(sUserAgentLine);
      if (int const size = _body->GetSize()) AppendField(kContentLength, std::to_string(size));
      for (auto const& [name, value] : _fields) AppendField(name, value);
      _head.append(kLineEnd);
   }

   void AppendField(std::string_view name, std::string_view value) {
      _head.append(name).append(": ").append(value).append(kLineEnd);
   }

   HttpMethod const _method;
   std::string const _path;
   std::map<std::string, std::string> _fields;
   std::string _head;  // empty until it is built
   size_t _headRead = 0;
   Ref<WriteReadBuffer> _body;
   bool _isReadingBody = false;
};

}

void CreateHttpRequest(HttpMethod method, std::string const& path, Ref<ClientRequest>& out) {
   if (!FitsOneLine(path)) throw InvalidArgumentException();
   out = MakeRef<ClientRequestImpl>(method, path);
}

bool HasBeenRead(ClientRequest& request) {
   auto* const ours = dynamic_cast<ClientRequestImpl*>(&request);
   return ours && ours->HasBeenRead();
}

void SetUserAgentHeader(char const* line) {
   sUserAgentLine = line ? line : kDefaultUserAgent;
}

void SetHttpVersion(char const* version) {
   sHttpVersion = version ? version : kHttp11;
}

}
