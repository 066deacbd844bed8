#pragma once

#include <tavrik/lib/basicTypes.h>

// Tokens and whole numbers of a text. Numbers may be decimal, hexadecimal ("0x") or octal ("0").
extern "C" {

// A new copy of the next token, or null when only delimiters remain. `index` moves to the byte that
// ended the token.
TAVRIK_API char* StrUtil_GetNextToken(unsigned* index, char const* text, char const* delimiters);

// `ok` tells whether the whole text is a number in range; the value read so far is returned anyway.
TAVRIK_API int32_t StrUtil_StrToInt(Bool* ok, char const* text);
TAVRIK_API int32_t StrUtil_GetNextIntToken(Bool* ok, unsigned* index, char const* text,
                                           char const* delimiters);

// True when the whole text is a number in range; the value read so far is stored anyway.
TAVRIK_API Bool StrUtil_StrToInt64(int64_t* value, char const* text);
TAVRIK_API Bool StrUtil_GetNextInt64Token(int64_t* value, unsigned* index, char const* text,
                                          char const* delimiters);
}
