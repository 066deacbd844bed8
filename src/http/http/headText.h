#pragma once

#include <string_view>

// How the texts of a message's head are read, in place.
namespace Tavrik::Http {

inline constexpr std::string_view kLineEnd = "\r\n";

// What stands before the next line end; the line and its end leave `text`.
std::string_view TakeLine(std::string_view& text);

constexpr bool IsWhiteSpace(char c) {
   return c == ' ' || ('\t' <= c && c <= '\r');
}
// Letters are those of ASCII.
constexpr unsigned char LowerCase(char c) {
   return 'A' <= c && c <= 'Z' ? c + ('a' - 'A') : c;
}
bool EqualIgnoringCase(std::string_view a, std::string_view b);
// Negative, 0 or positive, in the order of the lower-case forms.
int CompareIgnoringCase(std::string_view a, std::string_view b);
// Without white space at both ends.
std::string_view Trimmed(std::string_view text);
// See StripQuotes.
std::string_view WithoutQuotes(std::string_view text);
// False for a text that would break out of its line: one with a line break or a zero byte.
bool FitsOneLine(std::string_view text);

}
