#pragma once

#include <tavrik/lib/dynBuf.h>

// Conversions between code sets; "current" is that of the process's locale. Each gives a new,
// zero-terminated buffer and, when asked, its length without the terminator; false when memory ran
// out.
extern "C" {

// These three succeed with what could be converted.
TAVRIK_API Bool CodeSet_Utf8ToCurrent(char const* input, size_t size, char** output,
                                      size_t* length);
TAVRIK_API Bool CodeSet_CurrentToUtf8(char const* input, size_t size, char** output,
                                      size_t* length);
TAVRIK_API Bool CodeSet_CurrentToUtf16le(char const* input, size_t size, char** output,
                                         size_t* length);

// These fail when the input cannot be converted completely.
TAVRIK_API Bool CodeSet_Utf16beToCurrent(char const* input, size_t size, char** output,
                                         size_t* length);
TAVRIK_API Bool CodeSet_Utf8ToUtf16le(char const* input, size_t size, char** output,
                                      size_t* length);
TAVRIK_API Bool CodeSet_Utf16leToUtf8(char const* input, size_t size, char** output,
                                      size_t* length);
// Appends to the caller's buffer, without a terminator.
TAVRIK_API Bool CodeSet_Utf16leToUtf8_Db(char const* input, size_t size, DynBuf* output);
}
