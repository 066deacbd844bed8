#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/http/responseCode.h>

namespace Tavrik::Http {

// A status that its receiver can't go on with.
class TAVRIK_API HttpException : public Exception {
public:
   TAVRIK_INLINE HttpException(ResponseCode::Info const& status, std::string const& message)
      : Exception(message), _code(status.code), _reason(status.reason) {}
   // Its reason lasts as long as the exception.
   ResponseCode::Info GetResponseCode() const { return {_code, _reason}; }
   TAVRIK_EXCEPTION_MEMBERS(HttpException)

private:
   int32_t _code;
   std::string _reason;
};

}
