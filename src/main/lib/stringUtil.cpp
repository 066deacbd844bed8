/*
 * Helpers that trim, split, parse and convert strings as plain bytes, with ASCII rules for letters
 * and blanks. Integers of up to 32 bits share one template that checks the range first and the
 * trailing text second, and the narrower types add their own limits on top. ParseLong has its own
 * digit loop, and the floating-point parsers rely on sscanf. Text that cannot be parsed as a
 * number ends in an exception.
 */
#include <tavrik/stringUtil.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <string_view>

#include <tavrik/lib/base64.h>
#include <tavrik/lib/str.h>

#include "lib/misc/heapText.h"
#include "lib/string/number32.h"

namespace Tavrik {

namespace {

constexpr char kWhiteSpace[] = " \t\n\v\f\r";
constexpr char kAfterNumber[] = " \t\n\r";

// Bytes above 127 are outside all the ASCII ranges used here, whether char is signed or not.
bool IsBetween(char c, char first, char last) {
   return first <= c && c <= last;
}

template <class Int>
Int ParseNumber(std::string const& text, int base) {
   auto const number = Lib::ParseNumber32<Int>(text.c_str(), base);
   // Checked before the trailing text, so a number that is too large reports the range even when
   // letters follow it.
   if (!number.inRange) throw NumberRangeException();
   size_t const end = number.end - text.c_str();
   // Searches the whole string, not just up to the first NUL: a NUL inside the text ends the
   // number but counts as wrong trailing text.
   if (text.find_first_not_of(kAfterNumber, end) != text.npos) throw NumberFormatException();
   return number.value;
}

// Goes through int so that the limits can be compared before narrowing: "32768" fits an int but is
// refused as int16_t instead of turning negative.
template <class Int>
Int ParseNarrow(std::string const& text) {
   int const value = StringUtil::ParseInt(text);
   if (value < std::numeric_limits<Int>::min() || value > std::numeric_limits<Int>::max()) {
      throw NumberRangeException();
   }
   return Int(value);
}

// The conversion must match Float, since sscanf writes through an untyped pointer. Leading blanks
// are skipped and text after the number is ignored: "1.5abc" gives 1.5.
template <class Float>
Float Scan(std::string const& text, char const* conversion) {
   Float value;
   if (std::sscanf(text.c_str(), conversion, &value) != 1) throw NumberFormatException();
   return value;
}

}

std::string StringUtil::Trim(std::string const& text) {
   size_t const first = text.find_first_not_of(kWhiteSpace);
   if (first == text.npos) return {};
   // Some other character exists by now, so the search from the back succeeds too. In " ab " the
   // first is at 1 and the last at 2, which gives length 2.
   return text.substr(first, text.find_last_not_of(kWhiteSpace) - first + 1);
}

std::string StringUtil::ToUpper(std::string const& text) {
   std::string upper = text;
   for (char& c : upper) {
      if (IsBetween(c, 'a', 'z')) c -= 'a' - 'A';
   }
   return upper;
}

std::string StringUtil::ToLower(std::string const& text) {
   std::string lower = text;
   for (char& c : lower) {
      if (IsBetween(c, 'A', 'Z')) c += 'a' - 'A';
   }
   return lower;
}

int StringUtil::Tokenize(std::string const& text, std::vector<std::string>& tokens,
                         std::string const& delimiters) {
   std::vector<std::string> found;
   // Each turn skips a whole run of delimiters, so no token is empty. Without delimiters, a text
   // that is not empty is one token.
   for (size_t end = 0, first; (first = text.find_first_not_of(delimiters, end)) != text.npos;) {
      // A last token has no delimiter behind it; npos becomes the text's size, from which the next
      // search finds nothing and ends the loop.
      end = std::min(text.find_first_of(delimiters, first), text.size());
      found.push_back(text.substr(first, end - first));
   }
   // Replaces the caller's tokens only when all are found, so `text` may itself be one of the old
   // ones.
   tokens.swap(found);
   return int(tokens.size());
}

bool StringUtil::StartsWith(std::string const& text, int position, std::string const& prefix) {
   // A position just behind the last character is allowed, but only an empty prefix matches there.
   if (position < 0 || size_t(position) > text.size()) return false;
   return std::string_view(text).substr(position).starts_with(prefix);
}

bool StringUtil::EndsWith(std::string const& text, std::string const& suffix) {
   return text.ends_with(suffix);
}

std::string StringUtil::Unquote(std::string const& text) {
   // The size comes first: front and back need a character, and a lone quote would match itself.
   bool const quoted = text.size() >= 2 && text.front() == text.back() &&
                       (text.front() == '"' || text.front() == '\'');
   return quoted ? text.substr(1, text.size() - 2) : text;
}

bool StringUtil::IsPrintableAscii(std::string const& text) {
   return std::all_of(text.begin(), text.end(), [](char c) { return IsBetween(c, ' ', '~'); });
}

int StringUtil::ParseInt(std::string const& text) {
   return ParseNumber<int32_t>(text, 10);
}

unsigned int StringUtil::ParseUInt(std::string const& text) {
   return ParseNumber<uint32_t>(text, 10);
}

// 16 is the base, not the width: "ff" and "0xff" both give 255 as a 32-bit int.
int StringUtil::ParseInt16(std::string const& text) {
   return ParseNumber<int32_t>(text, 16);
}

int16_t StringUtil::ParseShort(std::string const& text) {
   return ParseNarrow<int16_t>(text);
}

int8_t StringUtil::ParseByte(std::string const& text) {
   return ParseNarrow<int8_t>(text);
}

int64_t StringUtil::ParseLong(std::string const& text) {
   bool const isSigned = text.starts_with('-') || text.starts_with('+');
   // Unsigned, because the smallest int64_t has a magnitude of 9223372036854775808, which the
   // signed type cannot hold.
   uint64_t value = 0;
   // The flag serves as the offset: 1 skips the sign, 0 keeps the first digit. Blanks are not
   // digits and are refused.
   for (char c : std::string_view(text).substr(isSigned)) {
      if (!IsBetween(c, '0', '9')) throw NumberFormatException();
      value = value * 10 + (c - '0');
   }
   return int64_t(text.starts_with('-') ? -value : value);
}

float StringUtil::ParseFloat(std::string const& text) {
   return Scan<float>(text, "%f");
}

double StringUtil::ParseDouble(std::string const& text) {
   return Scan<double>(text, "%lf");
}

std::string StringUtil::RegexFromGlob(std::string const& glob) {
   std::string regex = "^";
   bool escaped = false;
   int depth = 0;  // of open braces
   for (char c : glob) {
      // An escape lasts for one character. A backslash at the very end has nothing to escape and
      // leaves no trace.
      bool const literal = std::exchange(escaped, false);
      if (c == '\\' && !literal) {
         escaped = true;
      } else if (c == '/') {
         // Names hold no slashes.
      } else if (std::string_view("$%()+.@^|").find(c) != std::string_view::npos) {
         // These mean nothing special in a glob, with or without a backslash, so they are always
         // escaped for the regex.
         regex += {'\\', c};
      } else if (literal) {
         // An escaped glob character keeps its backslash only if it is in this list: "\*" stays
         // "\*", while "\}" becomes "}".
         if (std::string_view("*?{\\").find(c) != std::string_view::npos) regex += '\\';
         regex += c;
      } else if (c == '*') {
         regex += ".*";
      } else if (c == '?') {
         regex += '.';
      } else if (c == '{') {
         regex += '(';
         // The depth decides what commas and closing braces mean: "a{b,c}" gives "^a(b|c)$", but
         // outside braces both stay plain.
         ++depth;
      } else if (c == '}' && depth > 0) {
         regex += ')';
         --depth;
      } else if (c == ',' && depth > 0) {
         regex += '|';
      } else {
         regex += c;
      }
   }
   return regex + '$';
}

std::string StringUtil::EscapeBinaryString(char const* data, int length) {
   std::string text;
   // A byte takes at most four characters, as 0xFF does with "\xff".
   text.reserve(size_t(length) * 4);
   for (char c : std::string_view(data, length)) {
      // The backslash is escaped as well, so that one in the result always begins an escape. Line
      // breaks and tabs stay readable.
      if ((IsBetween(c, ' ', '~') && c != '\\') || c == '\r' || c == '\n' || c == '\t') {
         text += c;
      } else {
         constexpr char kDigits[] = "0123456789abcdef";
         // The masks keep four bits each; without them a negative char would give a negative
         // index.
         text += {'\\', 'x', kDigits[(c >> 4) & 15], kDigits[c & 15]};
      }
   }
   return text;
}

std::string StringUtil::Base64Encode(std::string const& text) {
   char* encoded = nullptr;
   if (!Base64_EasyEncode(text.data(), text.size(), &encoded)) throw std::bad_alloc();
   return Lib::HeapText(encoded).get();
}

std::string StringUtil::Base64Decode(std::string const& text) {
   void* bytes = nullptr;
   size_t length = 0;
   // Text that cannot be decoded gives an empty string, not an exception.
   if (!Base64_EasyDecode(text.c_str(), &bytes, &length)) return {};
   Lib::HeapText const decoded(static_cast<char*>(bytes));
   // The length is passed along because decoded bytes may contain NULs.
   return {decoded.get(), length};
}

// The caller owns the copy and must release it with delete[].
char* StringUtil::CloneCString(char const* text) {
   size_t const size = std::strlen(text) + 1;
   return Str_Strcpy(new char[size], text, size);
}

}
