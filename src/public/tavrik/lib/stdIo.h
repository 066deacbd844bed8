#pragma once

#include <cstdio>

#include <tavrik/lib/basicTypes.h>

extern "C" {

// 2: a line, new and without its line end; 1: the end; 0: an error in errno. `maxLength` 0 means no
// limit; `length` may be null.
TAVRIK_API int StdIO_ReadNextLine(FILE* stream, char** line, size_t maxLength, size_t* length);
}
