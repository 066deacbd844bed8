#include "http/http/headText.h"

#include <algorithm>

namespace Tavrik::Http {

bool EqualIgnoringCase(std::string_view a, std::string_view b) {
   return std::ranges::equal(a, b, {}, LowerCase, LowerCase);
}

std::string_view Trimmed(std::string_view text) {
   constexpr char kWhiteSpace[] = " \t\n\v\f\r";
   size_t const first = text.find_first_not_of(kWhiteSpace);
   if (first == text.npos) return text.substr(0, 0);
   return text.substr(first, text.find_last_not_of(kWhiteSpace) - first + 1);
}

std::string_view WithoutQuotes(std::string_view text) {
   std::string_view const trimmed = Trimmed(text);
   if (!trimmed.starts_with('"') || !trimmed.ends_with('"')) return text;
   // A lone quote is both.
   return trimmed.size() < 2 ? "" : trimmed.substr(1, trimmed.size() - 2);
}

bool FitsOneLine(std::string_view text) {
   return std::ranges::none_of(text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
}

}
