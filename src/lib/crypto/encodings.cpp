/*
 * Turns bytes into Base64 and percent-escaped text and back, keeping the results in Secret
 * buffers; the four functions do not depend on each other.
 */
#include "lib/crypto/encodings.h"

#include <charconv>

#include <tavrik/lib/base64.h>

namespace Tavrik::Lib {

Secret EncodeBase64(std::string_view bytes) {
   // The encoder also writes a NUL, one byte past the size that text is given, so Secret has to
   // keep room for it.
   size_t const sizeWithNul = Base64_EncodedLength(bytes.data(), bytes.size());
   Secret text(sizeWithNul - 1);
   Base64_Encode(bytes.data(), bytes.size(), reinterpret_cast<char*>(text.data()), sizeWithNul,
                 nullptr);
   return text;
}

std::optional<Secret> DecodeBase64(char const* text) {
   Secret bytes(Base64_DecodedLength(text, std::strlen(text)));
   size_t size;
   if (!Base64_Decode(text, bytes.data(), bytes.size(), &size)) return {};
   // The buffer was made for the longest possible result; this cuts it to what the decoder wrote.
   bytes.Resize(size);
   return bytes;
}

void AppendEscaped(std::string_view bytes, bool (*isPlain)(unsigned char), Secret& text) {
   static char constexpr kDigits[] = "0123456789abcdef";
   for (unsigned char byte : bytes) {
      if (isPlain(byte)) {
         text.Append(char(byte));
      } else {
         char const escaped[] = {'%', kDigits[byte >> 4], kDigits[byte & 0xf]};
         text.Append(escaped, sizeof escaped);
      }
   }
}

Unescaped Unescape(std::string_view text) {
   Unescaped result;
   for (size_t i = 0; i < text.size(); ++i) {
      uint8_t byte = text[i];
      if (byte == '%') {
         std::string_view const digits = text.substr(i + 1, 2);
         uint8_t value = 0;
         // Both characters must be digits: "%2f" gives a distance of 2, but "%2g", or "%2" at the
         // end, gives 1, and then the "%" is kept and the rest read as ordinary text.
         if (std::from_chars(digits.begin(), digits.end(), value, 16).ptr - digits.begin() == 2) {
            byte = value;
            i += 2;
         } else {
            result.hadLoneEscape = true;
         }
      }
      result.bytes.Append(char(byte));
   }
   return result;
}

}
