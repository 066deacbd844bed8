#pragma once

#include <tavrik/lib/basicTypes.h>

// How the procedural layer reports: text beyond 4095 bytes is cut, one final newline is dropped.
// Any thread.
extern "C" {

// Logs the text with a back trace and ends the process.
[[noreturn]] TAVRIK_API void Panic(char const* format, ...) TAVRIK_PRINTF(1, 2);

TAVRIK_API void Warning(char const* format, ...) TAVRIK_PRINTF(1, 2);
TAVRIK_API void Log(char const* format, ...) TAVRIK_PRINTF(1, 2);

// The log file's name, owned by the log, or null when there is none.
TAVRIK_API char const* Log_GetFileName();
TAVRIK_API void Log_SetAlwaysKeep(Bool keep);
TAVRIK_API void Log_DisableThrottling();
}

namespace Tavrik {

[[noreturn]] TAVRIK_API void Vpanic(char const* format, va_list arguments) TAVRIK_PRINTF(1, 0);
TAVRIK_API void Vwarning(char const* format, va_list arguments) TAVRIK_PRINTF(1, 0);
TAVRIK_API void Vlog(char const* format, va_list arguments) TAVRIK_PRINTF(1, 0);

}
