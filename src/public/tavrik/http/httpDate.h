#pragma once

#include <cstdint>
#include <string>

#include <tavrik/formatter.h>

namespace Tavrik::Http {

// Microseconds since 1970 as the date of a message's head: Sun, 6 Nov 1994 08:49:37 GMT.
class TAVRIK_API HttpDateFormatter : public PrintFormatter {
public:
   explicit HttpDateFormatter(long long time) : PrintFormatter({.i64 = time}, nullptr, Format) {}

   static void Format(Writer* out, FormatValue const& value, char const* conversion);
   // Appends the same text.
   static void Format(int64_t time, std::string& text);
};

// What stands between the double quotes around a text, white space outside them aside. A text
// without them is returned unchanged.
TAVRIK_API std::string StripQuotes(std::string const& text);

}
