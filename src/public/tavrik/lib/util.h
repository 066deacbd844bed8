#pragma once

#include <sys/types.h>

#include <tavrik/lib/basicTypes.h>

extern "C" {

TAVRIK_API Bool Util_Init();
// Whether the count-th occurrence of an event is worth a log line.
TAVRIK_API Bool Util_Throttle(uint32_t count);
TAVRIK_API Bool Util_HasAdminPriv();

// Paths. New texts, null on failure.
TAVRIK_API Bool Util_IsAbsolutePath(char const* path);
TAVRIK_API Bool Util_CanonicalPathsIdentical(char const* path1, char const* path2);
TAVRIK_API char* Util_GetCanonicalPath(char const* path);
// A name beside `source`; `name` or `extension` may be null.
TAVRIK_API char* Util_DeriveFileName(char const* source, char const* name, char const* extension);
TAVRIK_API void Util_ShortenPath(char* output, char const* path, size_t size);
// Expands a leading "~" and "$NAME".
TAVRIK_API char* Util_ExpandString(char const* text);
TAVRIK_API Bool Util_MakeSureDirExistsAndAccessible(char const* path, mode_t mode);

// Temporary files that no other user can reach.
TAVRIK_API char* Util_GetSafeTmpDir(Bool useConfiguration);
// The open descriptor and a new text with the path, or -1.
TAVRIK_API int Util_MakeSafeTemp(char const* tag, char** path);

// Several strings as one new text, and back to a new array of new texts.
TAVRIK_API char* Util_CombineStrings(char const* const* strings, int count);
TAVRIK_API char** Util_SeparateStrings(char const* combined, int* count);

// The smallest prime not below `n`, which is at most 4294967291.
TAVRIK_API uint32_t Util_GetPrime(uint32_t n);
// -1, 0 or 1 for versions such as "4.0.1".
TAVRIK_API int Util_CompareDotted(char const* version1, char const* version2);
TAVRIK_API Bool Util_Data2Buffer(char* output, size_t outputSize, void const* data, size_t length);

// Processes and threads.
[[noreturn]] TAVRIK_API void Util_ExitThread(int status);
[[noreturn]] TAVRIK_API void Util_ExitProcessAbruptly(int status);
TAVRIK_API int32_t Util_GetCurrentThreadId();
TAVRIK_API Bool Util_GetProcessName(pid_t process, char* output, size_t size);
TAVRIK_API int Util_Ioctl3264(int descriptor, uint32_t command, uint32_t argument);

// Back traces, to the log or through the given function.
typedef void (*Util_OutputFunc)(void* clientData, char const* format, ...) TAVRIK_PRINTF(2, 3);
TAVRIK_API void Util_Backtrace(int bugNr);
TAVRIK_API void Util_BacktraceWithFunc(int bugNr, Util_OutputFunc output, void* clientData);
TAVRIK_API void Util_BacktraceFromPointer(uintptr_t* frame);
TAVRIK_API void Util_BacktraceFromPointerWithFunc(uintptr_t* frame, Util_OutputFunc output,
                                                  void* clientData);
TAVRIK_API void Util_LogWrapper(void* clientData, char const* format, ...) TAVRIK_PRINTF(2, 3);
}
