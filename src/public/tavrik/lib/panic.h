#pragma once

#include <tavrik/lib/basicTypes.h>

// An orderly end for host programs of the procedural layer: the text goes to standard error, the
// log and the user. The library's own Panic does not pass here.
extern "C" {

TAVRIK_API void Panic_Init();
// A panic during a panic ends the process at once.
[[noreturn]] TAVRIK_API void Panic_Panic(char const* format, va_list arguments) TAVRIK_PRINTF(1, 0);
TAVRIK_API void Panic_PostPanicMsg(char const* format, ...) TAVRIK_PRINTF(1, 2);

TAVRIK_API void Panic_SetPanicMsgPost(Bool post);
TAVRIK_API void Panic_SetCoreDumpOnPanic(Bool dump);
TAVRIK_API Bool Panic_GetCoreDumpOnPanic();
TAVRIK_API int Panic_GetCoreDumpFlags();
TAVRIK_API void Panic_SetCoreDumpFileName(char const* name);
TAVRIK_API void Panic_SetBreakOnPanic(Bool on);
TAVRIK_API Bool Panic_GetBreakOnPanic();
TAVRIK_API void Panic_BreakOnPanic();
// Waits for a debugger when so configured.
TAVRIK_API void Panic_LoopOnPanic();
}
