#pragma once

#include <tavrik/lib/basicTypes.h>

// Reader and writer locks between processes, and between hosts that share a file system, by small
// files beside the locked one. These name their holder by its process id: on one host they hold
// only among processes that see one another, and not between containers.
extern "C" {

// For the whole process, before its first lock. A process id of 0 or less means its own.
// Advisory locks, flock(), need no files beside the locked one, but belong to the file and not to
// its path: only one that exists can be locked. Saving replaces the file, as Dictionary_Write does:
// save last, right before the unlock.
TAVRIK_API void FileLock_Init(Bool useAdvisoryLocks, int32_t processId, int32_t reserved);

// 1 locked, 0 held by someone else, -1 an error. May wait for two seconds while others lock or
// unlock the same file. It is an error, too, when the process in a single lock file (a writer, or
// one that is locking or unlocking just now) can't be signalled, not even as root.
TAVRIK_API int FileLock_Lock(char const* path, Bool readOnly);
// 1 released. To be called with the arguments of the lock, wherever the path leads by now.
TAVRIK_API int FileLock_Unlock(char const* path, Bool readOnly);

// The single lock file prefix + suffix. `local` records carry no host name; `privileged` works as
// root.
TAVRIK_API int FileLock_LockGeneric(char const* prefix, char const* suffix, char const* scratchBase,
                                    Bool local, Bool privileged);
TAVRIK_API Bool FileLock_UnlockGeneric(char const* prefix, char const* suffix, Bool privileged);
TAVRIK_API Bool FileLock_LockFilePrefix(char const* path, char* buffer, size_t size);
// Removes the scratch files of interrupted updates.
TAVRIK_API void FileLock_CleanTempRedoDir(char const* directory);
}
