#pragma once

#include <cstdint>
#include <string>

#include "http/http/header.h"

namespace Tavrik::Http {

// The head of an answer.
class ResponseHeader : public Header {
public:
   void SetResponseCode(ResponseCode::Info const& code) {
      _code = code.code;
      _reason = code.reason;
   }
   void SetContentLength(int64_t length) { _contentLength = length; }
   void SetTransferEncoding(std::string const& coding);
   void SetKeepAlive(bool keepAlive);
   void SetCacheResponse(bool cache);
   void SetContentType(std::string const& type, std::string const& charset);

   // The text on the wire, with the empty line at its end and the time of now.
   std::string ToString() override;
   void AppendTo(std::string& text);

private:
   int32_t _code = ResponseCode::Ok.code;
   std::string _reason{ResponseCode::Ok.reason};
};

}
