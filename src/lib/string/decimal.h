#pragma once

#include <charconv>
#include <clocale>
#include <cstdlib>
#include <iterator>
#include <string>

namespace Tavrik::Lib {

// Stored numbers mean the same whatever language the process speaks: these know the point only.

// As strtod().
inline double ParseDecimal(char const* text, char** end) {
   static locale_t const cLocale = newlocale(LC_ALL_MASK, "C", nullptr);
   return strtod_l(text, end, cLocale);
}

// As "%g".
inline std::string DecimalText(double number) {
   char text[32];
   auto const end =
      std::to_chars(std::begin(text), std::end(text), number, std::chars_format::general, 6);
   return {text, end.ptr};
}

}
