/*
 * Builds the text of an answer's head. The setters store fields in the base class, where a later
 * value for the same name counts, and AppendTo writes status line, date, cookies, fields and
 * length in that order.
 */
#include "http/httpSvc/responseHeader.h"

#include <tavrik/http/httpDate.h>

#include "http/http/httpHeaderConstants.h"
#include "system/time/timeOfDay.h"

namespace Tavrik::Http {

using namespace HttpHeaderConstants;

void ResponseHeader::SetTransferEncoding(std::string const& coding) {
   SetField(kTransferEncoding, coding);
}

void ResponseHeader::SetKeepAlive(bool keepAlive) {
   SetField(kConnection, keepAlive ? kKeepAlive : kClose);
}

void ResponseHeader::SetCacheResponse(bool cache) {
   constexpr char kCacheControl[] = "Cache-Control";
   // Caching is allowed by the absence of the field, so this also drops a Cache-Control that a
   // handler has set.
   if (cache)
      RemoveField(kCacheControl);
   else
      SetField(kCacheControl, "no-cache");
}

void ResponseHeader::SetContentType(std::string const& type, std::string const& charset) {
   SetField(kContentType, charset.empty() ? type : type + "; charset=" + charset);
}

std::string ResponseHeader::ToString() {
   std::string text;
   AppendTo(text);
   return text;
}

// Most answers of a second have the same.
static std::string const& GetDate() {
   // Each thread has its own copy and needs no lock. The time is in microseconds: 5999999 still
   // belongs to second 5, and 6000000 formats anew.
   static thread_local int64_t second = -1;
   static thread_local std::string date;
   int64_t const now = System::GetTimeOfDay();
   if (now / 1000000 != second) {
      second = now / 1000000;
      date.clear();
      HttpDateFormatter::Format(now, date);
   }
   return date;
}

void ResponseHeader::AppendTo(std::string& text) {
   text += kHttp11;
   text += ' ';
   text += std::to_string(_code);
   text += ' ';
   text += _reason;
   text += "\r\nDate: ";
   text += GetDate();
   text += "\r\n";
   for (auto const& cookie : _cookies) {
      text += kSetCookie;
      text += ": ";
      text += cookie->ToString();
      text += "; \r\n";
   }
   AppendFields(text);
   // A negative length means unknown and is left out; 0 is written.
   if (_contentLength >= 0) {
      text += kContentLength;
      text += ": ";
      text += std::to_string(_contentLength);
      text += "\r\n";
   }
   text += "\r\n";
}

}
