#pragma once

#include <cstdint>
#include <map>
#include <string_view>

#include <tavrik/api.h>

namespace Tavrik::Http {

namespace ResponseCode {

// The status of an answer. Its reason is what peers see in the status line.
struct Info {
   int32_t code;
   std::string_view reason;  // of a text that outlives the record, such as a literal
};

extern TAVRIK_API Info const Continue;                      // 100
extern TAVRIK_API Info const SwitchingProtocols;            // 101
extern TAVRIK_API Info const Ok;                            // 200
extern TAVRIK_API Info const Created;                       // 201
extern TAVRIK_API Info const Accepted;                      // 202
extern TAVRIK_API Info const NonAuthoritativeInformation;   // 203
extern TAVRIK_API Info const NoContent;                     // 204
extern TAVRIK_API Info const ResetContent;                  // 205
extern TAVRIK_API Info const PartialContent;                // 206
extern TAVRIK_API Info const MultipleChoices;               // 300
extern TAVRIK_API Info const MovedPermanently;              // 301
extern TAVRIK_API Info const Found;                         // 302
extern TAVRIK_API Info const SeeOther;                      // 303
extern TAVRIK_API Info const NotModified;                   // 304
extern TAVRIK_API Info const UseProxy;                      // 305
extern TAVRIK_API Info const TemporaryRedirect;             // 307
extern TAVRIK_API Info const BadRequest;                    // 400
extern TAVRIK_API Info const Unauthorized;                  // 401
extern TAVRIK_API Info const PaymentRequired;               // 402
extern TAVRIK_API Info const Forbidden;                     // 403
extern TAVRIK_API Info const NotFound;                      // 404
extern TAVRIK_API Info const MethodNotAllowed;              // 405
extern TAVRIK_API Info const NotAcceptable;                 // 406
extern TAVRIK_API Info const ProxyAuthorizationRequired;    // 407
extern TAVRIK_API Info const RequestTimeout;                // 408
extern TAVRIK_API Info const Conflict;                      // 409
extern TAVRIK_API Info const Gone;                          // 410
extern TAVRIK_API Info const LengthRequired;                // 411
extern TAVRIK_API Info const PreconditionFailed;            // 412
extern TAVRIK_API Info const RequestEntityTooLarge;         // 413
extern TAVRIK_API Info const RequestURITooLong;             // 414
extern TAVRIK_API Info const UnsupportedMediaType;          // 415
extern TAVRIK_API Info const RequestedRangeNotSatisfiable;  // 416
extern TAVRIK_API Info const ExpectationFailed;             // 417
extern TAVRIK_API Info const InternalServerError;           // 500
extern TAVRIK_API Info const NotImplemented;                // 501
extern TAVRIK_API Info const BadGateway;                    // 502
extern TAVRIK_API Info const ServiceUnavailable;            // 503
extern TAVRIK_API Info const GatewayTimeout;                // 504
extern TAVRIK_API Info const HttpVersionNotSupported;       // 505

// All records above, by their code.
class TAVRIK_API StatusCodeMap {
public:
   StatusCodeMap();
   // Throws NotFoundException for a code that has no record.
   Info const& GetResponseCodeInfo(int code) const;

private:
   std::map<int, Info const*> _records;
};

}

// The record of a code, such as ResponseCode::NotFound itself for 404. Throws NotFoundException for
// a code that has none.
TAVRIK_API ResponseCode::Info const& GetResponseCodeInfo(int code);

}
