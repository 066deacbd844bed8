#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include <tavrik/api.h>

// What the headers of the procedural layer share. One rule holds for all of them: a text, array or
// buffer that a function hands out as "new" belongs to the caller, who releases it with free().
// Where nothing is said about threads, a record is used by one thread at a time.

// One byte, 0 or 1, in every record and file.
typedef bool Bool;

// Lets the compiler check the arguments that follow a printf format.
#define TAVRIK_PRINTF(formatPosition, firstArgument) \
   __attribute__((format(printf, formatPosition, firstArgument)))
