#pragma once

#include <tavrik/lib/basicTypes.h>

// Watches files by comparing their status now and then, on the host program's timer. Periods count
// in that timer's unit. One thread at a time.
typedef void (*File_PollTimerFunc)(unsigned elapsed);
typedef void (*File_PollSetTimer)(File_PollTimerFunc function, unsigned delay, unsigned argument);
typedef void (*File_PollRemoveTimer)(File_PollTimerFunc function, unsigned argument);
typedef void (*File_PollCallback)(char const* path, int errorNumber, void* clientData);

extern "C" {

TAVRIK_API void File_PollInit(File_PollSetTimer setTimer, File_PollRemoveTimer removeTimer);
TAVRIK_API void File_PollExit();

// Without `keepPolling` a file is forgotten after its first change. AddDirFile also watches the
// directories above.
TAVRIK_API Bool File_PollAddFile(char const* path, uint32_t period, File_PollCallback callback,
                                 void* clientData, Bool keepPolling);
TAVRIK_API Bool File_PollAddDirFile(char const* path, uint32_t period, File_PollCallback callback,
                                    void* clientData, Bool keepPolling);
TAVRIK_API Bool File_PollRemoveFile(char const* path, uint32_t period, File_PollCallback callback);
TAVRIK_API void File_PollImpersonateOnCheck(Bool impersonate);
}
