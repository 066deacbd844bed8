#include <tavrik/lib/escape.h>

#include <algorithm>
#include <exception>
#include <string_view>

#include "lib/misc/secret.h"

using Tavrik::Lib::Secret;

namespace {

char constexpr kDigits[] = "0123456789ABCDEF";

std::string_view View(void const* bytes, size_t size) {
   return {static_cast<char const*>(bytes), size};
}

// -1 for any other byte.
int HexDigit(char c) {
   if ('0' <= c && c <= '9') return c - '0';
   if ('A' <= c && c <= 'F') return c - 'A' + 10;
   if ('a' <= c && c <= 'f') return c - 'a' + 10;
   return -1;
}

bool IsOctalDigit(char c) {
   return '0' <= c && c <= '7';
}

// Hands what `write` builds to the caller of an exported function. The values of encrypted
// dictionaries come through here, so no copy is left behind.
template <typename Write>
char* NewTextOrNull(size_t* length, Write write) try {
   Secret text;
   write(text);
   if (length) *length = text.size();
   return text.ReleaseText();
} catch (std::exception const&) {
   return nullptr;
}

}

char* Escape_Do(char escape, int const* set, void const* bytes, size_t size, size_t* length) {
   return NewTextOrNull(length, [&](Secret& text) {
      for (unsigned char byte : View(bytes, size)) {
         if (set[byte]) {
            for (char c : {escape, kDigits[byte >> 4], kDigits[byte & 0xF]}) text.Append(c);
         } else {
            text.Append(char(byte));
         }
      }
   });
}

char* Escape_Undo(char escape, void const* bytes, size_t size, size_t* length) {
   return NewTextOrNull(length, [&](Secret& text) {
      for (auto rest = View(bytes, size); !rest.empty();) {
         int high = -1;
         int low = -1;
         size_t taken = 1;
         if (rest[0] == escape && rest.size() > taken) high = HexDigit(rest[taken++]);
         if (high >= 0 && rest.size() > taken) low = HexDigit(rest[taken++]);
         if (low >= 0) {
            text.Append(char(high << 4 | low));
         } else {
            // The byte that ended an escape too early does not begin another one.
            text.Append(rest.substr(0, taken));
         }
         rest.remove_prefix(taken);
      }
   });
}

char* Escape_Sh(void const* bytes, size_t size, size_t* length) {
   return NewTextOrNull(length, [&](Secret& text) {
      text.Append('\'');
      for (char c : View(bytes, size)) {
         if (c == '\'') {
            text.Append("'\"'\"'");
         } else {
            text.Append(c);
         }
      }
      text.Append('\'');
   });
}

char* Escape_AnsiToUnix(void const* bytes, size_t size, size_t* length) {
   return NewTextOrNull(length, [&](Secret& text) {
      for (char c : View(bytes, size)) {
         if (c == '\n' && text.View().ends_with('\r')) text.Resize(text.size() - 1);
         text.Append(c);
      }
   });
}

void Escape_UnescapeCString(char* text) {
   char* out = text;
   for (char const* in = text; *in;) {
      if (in[0] == '\\' && in[1] == 'n') {
         *out++ = '\n';
         in += 2;
      } else if (in[0] == '\\' && in[1] == '\\') {
         *out++ = '\\';
         in += 2;
      } else if (in[0] == '\\' && std::all_of(in + 1, in + 4, IsOctalDigit)) {
         *out++ = char((in[1] - '0') << 6 | (in[2] - '0') << 3 | (in[3] - '0'));
         in += 4;
      } else {
         *out++ = *in++;
      }
   }
   *out = '\0';
}
