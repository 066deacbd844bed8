/*
 * Gives the general library's base64 functions to callers that expect a count as an int, or -1 on
 * failure.
 */
#include <tavrik/lib/qudb/base64.h>

#include <climits>

#include <tavrik/lib/base64.h>

unsigned QudbBase64_EncodedLength(uint8_t const* source, unsigned length) {
   return Base64_EncodedLength(source, length);
}

int QudbBase64_Encode(uint8_t const* source, unsigned length, char* target, unsigned targetSize) {
   size_t written;
   // Three bytes become four characters. 1610612733 bytes give 2147483644 characters, which an int
   // still holds; one byte more would give 2147483648.
   bool const countable = length <= INT_MAX / 4 * 3;
   return countable && Base64_Encode(source, length, target, targetSize, &written) ? int(written)
                                                                                   : -1;
}

Bool QudbBase64_ValidEncoding(char const* text, unsigned length) {
   return Base64_ValidEncoding(text, length);
}

unsigned QudbBase64_DecodedLength(char const* text, unsigned length) {
   return Base64_DecodedLength(text, length);
}

int QudbBase64_Decode(char const* text, uint8_t* target, int targetSize) {
   size_t decoded;
   return targetSize >= 0 && Base64_Decode(text, target, targetSize, &decoded) ? int(decoded) : -1;
}
