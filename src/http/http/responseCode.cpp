/*
 * Defines the known HTTP status codes with their reason phrases and finds them by number. The
 * constants are the only copies of the records: StatusCodeMap stores pointers to them, and a
 * lookup returns a reference to the constant itself. Callers use the free function
 * GetResponseCodeInfo, which builds one map at its first call and shares it from then on. A code
 * without a record ends in a NotFoundException.
 */
#include <tavrik/http/responseCode.h>

#include <tavrik/exception.h>

namespace Tavrik::Http {

namespace ResponseCode {

// A record defined here can be used by its name at once, but is found by its number only if the
// constructor of StatusCodeMap lists it too. The test of this code counts the records that can be
// found, so its number has to follow an addition.
constexpr Info Continue{100, "Continue"};
constexpr Info SwitchingProtocols{101, "Switching Protocols"};
constexpr Info Ok{200, "OK"};
constexpr Info Created{201, "Created"};
constexpr Info Accepted{202, "Accepted"};
constexpr Info NonAuthoritativeInformation{203, "Non-Authoritative Information"};
constexpr Info NoContent{204, "No Content"};
constexpr Info ResetContent{205, "Reset Content"};
constexpr Info PartialContent{206, "Partial Content"};
constexpr Info MultipleChoices{300, "Multiple Choices"};
constexpr Info MovedPermanently{301, "Moved Permanently"};
constexpr Info Found{302, "Found"};
constexpr Info SeeOther{303, "See Other"};
constexpr Info NotModified{304, "Not Modified"};
constexpr Info UseProxy{305, "Use Proxy"};
// There is no record for 306, so looking it up throws, although its neighbours 305 and 307 are
// found.
constexpr Info TemporaryRedirect{307, "Temporary Redirect"};
// This is also the answer that RequestHandlerMixin gives for methods a handler doesn't override.
constexpr Info BadRequest{400, "Bad Request"};
constexpr Info Unauthorized{401, "Unauthorized"};
constexpr Info PaymentRequired{402, "Payment Required"};
constexpr Info Forbidden{403, "Forbidden"};
constexpr Info NotFound{404, "Not Found"};
constexpr Info MethodNotAllowed{405, "Method Not Allowed"};
constexpr Info NotAcceptable{406, "Not Acceptable"};
constexpr Info ProxyAuthorizationRequired{407, "Proxy Authorization Required"};
constexpr Info RequestTimeout{408, "Request Timeout"};
constexpr Info Conflict{409, "Conflict"};
constexpr Info Gone{410, "Gone"};
constexpr Info LengthRequired{411, "Length Required"};
constexpr Info PreconditionFailed{412, "Precondition Failed"};
constexpr Info RequestEntityTooLarge{413, "Request Entity Too Large"};
constexpr Info RequestURITooLong{414, "Request URI Too Long"};
constexpr Info UnsupportedMediaType{415, "Unsupported Media Type"};
constexpr Info RequestedRangeNotSatisfiable{416, "Requested Range Not Satisfiable"};
constexpr Info ExpectationFailed{417, "Expectation Failed"};
constexpr Info InternalServerError{500, "Internal Server Error"};
constexpr Info NotImplemented{501, "Not Implemented"};
constexpr Info BadGateway{502, "Bad Gateway"};
constexpr Info ServiceUnavailable{503, "Service Unavailable"};
constexpr Info GatewayTimeout{504, "Gateway Timeout"};
constexpr Info HttpVersionNotSupported{505, "HTTP Version Not Supported"};

// Takes the key from each record's own code, so number and record can't disagree. The list holds
// addresses because the map must lead to the constants and not to copies; they live as long as the
// program, so the pointers stay valid.
StatusCodeMap::StatusCodeMap() {
   for (Info const* record : {&Continue,
                              &SwitchingProtocols,
                              &Ok,
                              &Created,
                              &Accepted,
                              &NonAuthoritativeInformation,
                              &NoContent,
                              &ResetContent,
                              &PartialContent,
                              &MultipleChoices,
                              &MovedPermanently,
                              &Found,
                              &SeeOther,
                              &NotModified,
                              &UseProxy,
                              &TemporaryRedirect,
                              &BadRequest,
                              &Unauthorized,
                              &PaymentRequired,
                              &Forbidden,
                              &NotFound,
                              &MethodNotAllowed,
                              &NotAcceptable,
                              &ProxyAuthorizationRequired,
                              &RequestTimeout,
                              &Conflict,
                              &Gone,
                              &LengthRequired,
                              &PreconditionFailed,
                              &RequestEntityTooLarge,
                              &RequestURITooLong,
                              &UnsupportedMediaType,
                              &RequestedRangeNotSatisfiable,
                              &ExpectationFailed,
                              &InternalServerError,
                              &NotImplemented,
                              &BadGateway,
                              &ServiceUnavailable,
                              &GatewayTimeout,
                              &HttpVersionNotSupported}) {
      _records.emplace(record->code, record);
   }
}

Info const& StatusCodeMap::GetResponseCodeInfo(int code) const {
   auto const found = _records.find(code);
   // Callers that pass a number from outside must expect this exception: 404 gives NotFound, while
   // 299 or -1 throws.
   if (found == _records.end()) throw NotFoundException();
   return *found->second;
}

}

ResponseCode::Info const& GetResponseCodeInfo(int code) {
   // The map is built once, even if several threads make the first call together, and is only read
   // afterwards. It is never deleted, so lookups still work while static objects are being
   // destroyed at exit.
   static auto const& records = *new ResponseCode::StatusCodeMap();
   return records.GetResponseCodeInfo(code);
}

}
