#pragma once

#include <tavrik/lib/basicTypes.h>

// The name that the process shows for its current thread: one for the whole process.
extern "C" {

// Ids are 0 to 63; a name is cut to 31 bytes.
TAVRIK_API void VThread_Init(int id, char const* name);
TAVRIK_API int VThread_CurID();
TAVRIK_API char const* VThread_CurName();
// Ends the process.
[[noreturn]] TAVRIK_API void VThread_ExitThread(Bool clean);
}
