#pragma once

#include <tavrik/lib/basicTypes.h>

// Standard Base64 with padding. The decoder skips white space and stops at "=" or NUL.
extern "C" {

// Counts the NUL.
TAVRIK_API size_t Base64_EncodedLength(void const* source, size_t length);
// False, with nothing written, when text and NUL don't fit. `written` may be null.
TAVRIK_API Bool Base64_Encode(void const* source, size_t length, char* target, size_t targetSize,
                              size_t* written);
// A new text; false when memory ran out.
TAVRIK_API Bool Base64_EasyEncode(void const* source, size_t length, char** text);

TAVRIK_API size_t Base64_DecodedLength(char const* text, size_t length);
// False when the text is malformed or the bytes don't fit.
TAVRIK_API Bool Base64_Decode(char const* text, void* target, size_t targetSize, size_t* decoded);
// New bytes.
TAVRIK_API Bool Base64_EasyDecode(char const* text, void** bytes, size_t* length);
TAVRIK_API Bool Base64_ValidEncoding(char const* text, size_t length);
}
