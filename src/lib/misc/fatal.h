#pragma once

#include <source_location>

#include <tavrik/lib/log.h>

// The fixed texts with which the procedural layer ends the process. Each is named after its text.
namespace Tavrik::Lib {

using Here = std::source_location;

[[noreturn]] inline void NotImplemented(Here here = Here::current()) {
   Panic("NOT_IMPLEMENTED %s:%d\n", here.file_name(), int(here.line()));
}

[[noreturn]] inline void NotReached(Here here = Here::current()) {
   Panic("NOT_REACHED %s:%d\n", here.file_name(), int(here.line()));
}

[[noreturn]] inline void PanicMemAlloc(Here here = Here::current()) {
   Panic("MEM_ALLOC %s:%d\n", here.file_name(), int(here.line()));
}

[[noreturn]] inline void PanicUnrecoverableAllocation(Here here = Here::current()) {
   Panic("Unrecoverable memory allocation failure at %s:%d\n", here.file_name(), int(here.line()));
}

inline void AssertBug(bool condition, int bugNr, Here here = Here::current()) {
   if (!condition) Panic("ASSERT %s:%d bugNr=%d\n", here.file_name(), int(here.line()), bugNr);
}

}
