/*
 * Cuts, trims and compares the texts of a head. The results are views and not copies, so the text
 * that was given must outlive them.
 */
#include "http/http/headText.h"

#include <algorithm>

namespace Tavrik::Http {

std::string_view TakeLine(std::string_view& text) {
   std::string_view const line = text.substr(0, text.find(kLineEnd));
   // Without a line end the line is all of `text`; min keeps the prefix from reaching 2 bytes
   // beyond it.
   text.remove_prefix(std::min(text.size(), line.size() + kLineEnd.size()));
   return line;
}

bool EqualIgnoringCase(std::string_view a, std::string_view b) {
   return std::ranges::equal(a, b, {}, LowerCase, LowerCase);
}

int CompareIgnoringCase(std::string_view a, std::string_view b) {
   for (size_t i = 0; i < a.size() && i < b.size(); ++i) {
      if (int const difference = LowerCase(a[i]) - LowerCase(b[i])) return difference;
   }
   // Where one text begins with the other, the shorter comes first: "ab" before "abc".
   return (a.size() > b.size()) - (a.size() < b.size());
}

std::string_view Trimmed(std::string_view text) {
   while (!text.empty() && IsWhiteSpace(text.front())) text.remove_prefix(1);
   while (!text.empty() && IsWhiteSpace(text.back())) text.remove_suffix(1);
   return text;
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
