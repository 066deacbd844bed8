/*
 * Converts bytes to base64 text and back. The length functions tell how much room a conversion
 * takes, the plain ones work in the caller's buffer, and the Easy ones measure, allocate and hand
 * over a block from malloc that the caller frees. Encoding works in groups of three bytes and
 * decoding in a stream of bits, six per letter.
 */
#include <tavrik/lib/base64.h>

#include <array>
#include <cctype>
#include <cstdlib>
#include <string_view>

namespace {

std::string_view constexpr kAlphabet =
   "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

int constexpr kInvalid = -1;

auto constexpr kValues = [] {
   std::array<signed char, 256> values;
   values.fill(kInvalid);
   for (size_t i = 0; i < kAlphabet.size(); ++i) values[uint8_t(kAlphabet[i])] = i;
   return values;
}();

}

size_t Base64_EncodedLength(void const*, size_t length) {
   // Starts a group of four for each three bytes, full or not, and adds the zero: 4 bytes take 2 *
   // 4 + 1 = 9.
   return (length + 2) / 3 * 4 + 1;
}

Bool Base64_Encode(void const* source, size_t length, char* target, size_t targetSize,
                   size_t* written) {
   size_t size = Base64_EncodedLength(source, length);
   bool fits = size <= targetSize;
   if (written) *written = fits ? size - 1 : 0;
   if (!fits) return false;

   auto bytes = static_cast<uint8_t const*>(source);
   for (size_t i = 0; i < length; i += 3) {
      size_t count = length - i;
      // A single byte left, say 0x41, gives 0x410000 and so "QQ==".
      uint32_t group = bytes[i] << 16;
      if (count > 1) group |= bytes[i + 1] << 8;
      if (count > 2) group |= bytes[i + 2];
      *target++ = kAlphabet[group >> 18];
      *target++ = kAlphabet[group >> 12 & 63];
      *target++ = count > 1 ? kAlphabet[group >> 6 & 63] : '=';
      *target++ = count > 2 ? kAlphabet[group & 63] : '=';
   }
   *target = '\0';
   return true;
}

Bool Base64_EasyEncode(void const* source, size_t length, char** text) {
   size_t size = Base64_EncodedLength(source, length);
   *text = static_cast<char*>(malloc(size));
   return *text && Base64_Encode(source, length, *text, size, nullptr);
}

size_t Base64_DecodedLength(char const* text, size_t length) {
   size_t decoded = length / 4 * 3;
   // Keeps the line below from reading before the start of a short text.
   if (decoded == 0) return 0;
   return decoded - (text[length - 1] == '=') - (text[length - 2] == '=');
}

Bool Base64_Decode(char const* text, void* target, size_t targetSize, size_t* decoded) {
   auto bytes = static_cast<uint8_t*>(target);
   size_t count = 0;
   uint32_t bits = 0;
   int bitCount = 0;
   *decoded = 0;
   for (; *text && *text != '='; ++text) {
      auto c = uint8_t(*text);
      if (isspace(c)) continue;
      if (kValues[c] == kInvalid || count == targetSize) return false;
      // Older bits run out at the top; just the lowest bitCount are still wanted.
      bits = bits << 6 | kValues[c];
      bitCount += 6;
      if (bitCount >= 8) {
         bitCount -= 8;
         bytes[count++] = bits >> bitCount;
      }
   }
   *decoded = count;
   return true;
}

Bool Base64_EasyDecode(char const* text, void** bytes, size_t* length) {
   size_t size = Base64_DecodedLength(text, std::string_view(text).size());
   *length = 0;
   *bytes = malloc(size);
   if (*bytes && Base64_Decode(text, *bytes, size, length)) return true;
   free(*bytes);
   *bytes = nullptr;
   return false;
}

// Looks at single characters, not at their order or the padding, and refuses the white space that
// decoding skips.
Bool Base64_ValidEncoding(char const* text, size_t length) {
   for (char c : std::string_view(text, length)) {
      if (!isalnum(uint8_t(c)) && c != '+' && c != '/' && c != '=') return false;
   }
   return true;
}
