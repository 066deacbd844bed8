/*
 * Writes a time as the date text of HTTP messages, in English and GMT whatever the locale, and
 * takes the quotes off a value. When a message is formatted, the Writer overload builds the text
 * with the string overload and passes it on.
 */
#include <tavrik/http/httpDate.h>

#include <cstdio>

#include <tavrik/system/dateTime.h>

#include "http/http/headText.h"

namespace Tavrik::Http {

void HttpDateFormatter::Format(int64_t time, std::string& text) {
   constexpr char kDays[][4] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
   constexpr char kMonths[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                  "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
   System::DateTime const date = System::DateTimeFromUtc(time, false);
   char buffer[64];
   // The year comes in two parts: century 19 and year 94 give 1994. The text, about 29 characters,
   // fits the buffer, so the result of snprintf is its length.
   text.append(buffer,
               snprintf(buffer, sizeof buffer, "%s, %d %s %d %02d:%02d:%02d GMT",
                        kDays[date.dayOfWeek], date.day, kMonths[date.month - 1],
                        date.century * 100 + date.year, date.hour, date.minute, date.second));
}

void HttpDateFormatter::Format(Writer* out, FormatValue const& value, char const*) {
   std::string text;
   Format(value.i64, text);
   out->Write(text.data(), text.size());
}

std::string StripQuotes(std::string const& text) {
   return std::string(WithoutQuotes(text));
}

}
