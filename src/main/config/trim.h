#pragma once

#include <string_view>

namespace Tavrik::Service {

// How all stored formats trim: blanks, tabs and line ends, not the other white space.
inline std::string_view Trim(std::string_view text) {
   constexpr char kBlanks[] = " \r\n\t";
   size_t const begin = text.find_first_not_of(kBlanks);
   if (begin == text.npos) return {};
   return text.substr(begin, text.find_last_not_of(kBlanks) - begin + 1);
}

}
