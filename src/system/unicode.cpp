/*
 * Converts between UTF-8 and wide strings, turns arbitrary bytes into ASCII names and back, and
 * replaces invalid UTF-8 in place. ToUCS2 answers bad input with '?' and a logged warning, while
 * ScrubUTF8 relies on the stricter CharacterLength and logs nothing. UTF8ToUTF7NS copies the
 * characters of kDirect and gives the other bytes to EncodeRun; UTF7NSToUTF8 undoes this through a
 * RunDecoder that appends to the same result.
 */
#include <tavrik/system/unicode.h>

#include <algorithm>
#include <cstdint>
#include <string_view>

#include <tavrik/service/logger.h>
#include <tavrik/stringUtil.h>

namespace Tavrik::System {

namespace {

wchar_t Unknown() {
   TAVRIK_LOG(Service::GetDefaultLogger(), warning,
              "ToUCS2: Invalid UTF-8 sequence during conversion.");
   return L'?';
}

// The length of the valid character that the text starts with, or 0.
size_t CharacterLength(std::string_view text) {
   // Reads 0 past the end, which is no continuation byte, so a character cut off there fails the
   // loop below.
   auto const at = [text](size_t i) { return i < text.size() ? uint8_t(text[i]) : 0; };
   uint8_t const lead = at(0), second = at(1);
   if (lead < 0x80) return 1;
   if (lead < 0xC2 || lead > 0xF4) return 0;
   bool const isOverlong = (lead == 0xE0 && second < 0xA0) || (lead == 0xF0 && second < 0x90);
   bool const isSurrogate = lead == 0xED && second > 0x9F;
   bool const isTooHigh = lead == 0xF4 && second > 0x8F;
   if (isOverlong || isSurrogate || isTooHigh) return 0;
   size_t const length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
   for (size_t i = 1; i < length; ++i) {
      if ((at(i) & 0xC0) != 0x80) return 0;
   }
   return length;
}

// '+' is left out because it opens a run, so a literal one is encoded too.
std::string_view constexpr kDirect =
   " '(),-./0123456789:?ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";

// Drops the padding, which the decoder does not need, and swaps '/' for ',' so that a '/' in a
// name always stands for itself.
std::string EncodeRun(std::string const& bytes) {
   std::string code = StringUtil::Base64Encode(bytes);
   code.erase(code.find_last_not_of('=') + 1);
   std::replace(code.begin(), code.end(), '/', ',');
   return code;
}

// What stands between "+" and "-", six bits for each character.
class RunDecoder {
public:
   explicit RunDecoder(std::string& out) : _out(out) {}

   // False for a character that ends the run.
   bool Take(char c) {
      static std::string_view constexpr kAlphabet =
         "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,";
      size_t const value = kAlphabet.find(c);
      if (value == kAlphabet.npos) return false;
      // Older bits stay above the low _count ones until the cast to char cuts them off. "Kw" is 10
      // and 48, so 688; shifted right by the 4 spare bits it gives 43, '+'.
      _bits = _bits << 6 | unsigned(value);
      _count += 6;
      if (_count >= 8) {
         _count -= 8;
         _out += char(_bits >> _count);
      }
      return true;
   }

   // A character without a second one still makes a byte.
   void End() {
      // Six bits are left only by a character without a partner: "K" is 10, which gives 40, '('.
      // Two or four are just padding.
      if (_count == 6) _out += char(_bits << 2);
      _count = 0;
   }

private:
   std::string& _out;
   unsigned _bits = 0;
   int _count = 0;  // of the bits that are not written yet
};

}

std::wstring ToUCS2(std::string const& text) {
   std::wstring result;
   result.reserve(text.size());
   auto const at = [&text](size_t i) { return wchar_t(uint8_t(text[i])); };
   for (size_t i = 0; i < text.size();) {
      wchar_t const lead = at(i);
      size_t const left = text.size() - i;
      if (lead < 0x80) {
         result += lead;
         i += 1;
      } else if (lead < 0xC0 || left == 1) {
         result += Unknown();
         i += 1;
      } else if (lead < 0xE0) {
         // 0x3080 is 0xC0 * 64 + 0x80, the marker bits of both bytes: C3 A9 gives 0x3169 - 0x3080
         // = 0xE9.
         result += lead * 64 + at(i + 1) - 0x3080;
         i += 2;
      } else if (lead < 0xF0 && left > 2) {
         result += (lead * 64 + at(i + 1)) * 64 + at(i + 2) - 0xE2080;
         i += 3;
      } else {
         // Skips two bytes, so the rest of a four-byte character returns as stray continuation
         // bytes: F0 9F 98 80 yields three '?'.
         result += Unknown();
         i += 2;
      }
   }
   return result;
}

std::wstring UTF8ToUTF16(std::string const& text) {
   return ToUCS2(text);
}

std::string ToUTF8(std::wstring const& text) {
   std::string result;
   result.reserve(text.size());
   for (wchar_t c : text) {
      if (c < 0x80) {
         result += char(c);
      } else if (c < 0x800) {
         result += {char(0xC0 | c >> 6), char(0x80 | (c & 0x3F))};
      } else if (c < 0x10000) {
         result += {char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 0x3F)), char(0x80 | (c & 0x3F))};
      }
   }
   return result;
}

std::string UTF16ToUTF8(std::wstring const& text) {
   return ToUTF8(text);
}

std::string UTF8ToUTF7NS(std::string const& text) {
   std::string result;
   for (size_t i = 0; i < text.size();) {
      size_t const run = std::min(text.find_first_of(kDirect, i), text.size());
      if (run > i) {
         result += '+' + EncodeRun(text.substr(i, run - i));
         // Letters that follow would be read as part of the run, so it must be closed unless the
         // text ends here.
         if (run < text.size()) result += '-';
      }
      i = std::min(text.find_first_not_of(kDirect, run), text.size());
      result.append(text, run, i - run);
   }
   return result;
}

std::string UTF7NSToUTF8(std::string const& text) {
   std::string result;
   RunDecoder run(result);
   bool isInRun = false;
   for (size_t i = 0; i < text.size(); ++i) {
      char const c = text[i];
      if (isInRun) {
         if (run.Take(c)) continue;
         run.End();
         isInRun = false;
         if (c != '-') result += c;
      } else if (c != '+') {
         if (uint8_t(c) < 0x80) result += c;
      } else if (text.compare(i, 2, "+-") == 0) {
         result += '+';
         ++i;
      } else {
         isInRun = true;
      }
   }
   run.End();
   return result;
}

void ScrubUTF8(std::string& text) {
   for (size_t i = 0; i < text.size();) {
      size_t const length = CharacterLength(std::string_view(text).substr(i));
      // Only one byte is replaced before trying again at the next, so the text keeps its length.
      if (length == 0) text[i] = '?';
      i += std::max<size_t>(length, 1);
   }
}

}
