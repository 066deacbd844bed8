#pragma once

#include <tavrik/lib/basicTypes.h>

// Byte-wise escapes. Results are new, NUL-terminated texts, or null when memory ran out; `length`
// may be null.
extern "C" {

// Writes each byte that the set of 256 flags names as the escape byte and two upper-case
// hexadecimal digits; Undo reverses it.
TAVRIK_API char* Escape_Do(char escape, int const* set, void const* bytes, size_t size,
                           size_t* length);
TAVRIK_API char* Escape_Undo(char escape, void const* bytes, size_t size, size_t* length);

// One word for the shell.
TAVRIK_API char* Escape_Sh(void const* bytes, size_t size, size_t* length);

// Drops each carriage return that stands before a line feed.
TAVRIK_API char* Escape_AnsiToUnix(void const* bytes, size_t size, size_t* length);

// In place: "\n", "\\" and three octal digits after a backslash.
TAVRIK_API void Escape_UnescapeCString(char* text);
}
