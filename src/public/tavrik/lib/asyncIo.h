#pragma once

#include <tavrik/lib/basicTypes.h>

// Reads and writes with a time limit in milliseconds. `count` receives the bytes moved; for writes
// it may be null.
extern "C" {

TAVRIK_API Bool AsyncIO_MakeNonBlocking(int descriptor);
TAVRIK_API Bool AsyncIO_WaitReadTimeout(int descriptor, int timeoutMs);
TAVRIK_API Bool AsyncIO_WaitWriteTimeout(int descriptor, int timeoutMs);

// One read or write.
TAVRIK_API Bool AsyncIO_ReadTimeout(int descriptor, void* buffer, size_t length, int* count,
                                    int timeoutMs);
TAVRIK_API Bool AsyncIO_WriteTimeout(int descriptor, void const* buffer, size_t length, int* count,
                                     int timeoutMs);
// All bytes before the deadline.
TAVRIK_API Bool AsyncIO_ReadAllTimeout(int descriptor, void* buffer, int length, int* count,
                                       int timeoutMs);
TAVRIK_API Bool AsyncIO_WriteAllTimeout(int descriptor, void const* buffer, int length, int* count,
                                        int timeoutMs);
}
