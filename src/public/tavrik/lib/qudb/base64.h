#pragma once

#include <tavrik/lib/basicTypes.h>

// The text of BINARY values: standard Base64 with padding.
extern "C" {

// Counts the NUL.
TAVRIK_API unsigned QudbBase64_EncodedLength(uint8_t const* source, unsigned length);
// The number of characters without the NUL; -1 when they and the NUL don't fit.
TAVRIK_API int QudbBase64_Encode(uint8_t const* source, unsigned length, char* target,
                                 unsigned targetSize);

TAVRIK_API Bool QudbBase64_ValidEncoding(char const* text, unsigned length);
TAVRIK_API unsigned QudbBase64_DecodedLength(char const* text, unsigned length);
// The number of bytes; -1 when the text is malformed or they don't fit. Skips white space, and
// stops at "=".
TAVRIK_API int QudbBase64_Decode(char const* text, uint8_t* target, int targetSize);
}
