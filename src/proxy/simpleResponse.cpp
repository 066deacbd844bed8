#include "proxy/simpleResponse.h"

#include <tavrik/http/httpDate.h>

#include "system/time/timeOfDay.h"

namespace Tavrik::Http {

static std::string FormatSimpleResponse(ResponseCode::Info const& status, std::string const& fields,
                                        std::string const& body) {
   return MessageFormatter::ASPrint(
      "HTTP/1.1 %1 %2\r\nDate: %3\r\n%4Content-Type: text/html\r\nContent-Length: %5\r\n\r\n%6",
      status.code, std::string(status.reason), HttpDateFormatter(System::GetTimeOfDay()), fields,
      body.size(), body);
}

std::string FormatFinalResponse(ResponseCode::Info const& status, std::string const& location) {
   std::string const locationField = location.empty() ? "" : "Location: " + location + "\r\n";
   return FormatSimpleResponse(status, locationField + "Connection: close\r\n",
                               MessageFormatter::ASPrint("<HTML><BODY><H1>%1 %2</H1></BODY></HTML>",
                                                         status.code, std::string(status.reason)));
}

std::string FormatConnectAccepted() {
   return FormatSimpleResponse(ResponseCode::Ok, "", "");
}

}
