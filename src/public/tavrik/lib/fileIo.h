#pragma once

#include <sys/uio.h>

#include <tavrik/lib/basicTypes.h>

extern "C" {

enum FileIOResult {
   FileIOSuccess = 0,
   FileIOCancelled = 1,
   FileIOError = 2,
   FileIOExists = 3,
   FileIOLockFailed = 4,
   FileIOEndOfFile = 5,
   FileIONotFound = 6,
   FileIONoPermission = 7,
   FileIOTooLarge = 8,
   FileIONoSpace = 9,
   FileIOQuotaExceeded = 10,
   FileIOResultCount = 11,
};

enum FileIOFlags {
   FileIORead = 0x1,
   FileIOWrite = 0x2,
   FileIOSynchronous = 0x4,
   FileIODeleteAsap = 0x8,
   FileIOUnbuffered = 0x10,
   FileIOLocked = 0x20,  // takes a lock file before opening
   FileIOAsynchronous = 0x40,
   FileIONonBlocking = 0x80,
   FileIOPrivileged = 0x100,  // opens as root
   FileIOExclusiveRead = 0x200,
   FileIOExclusiveWrite = 0x400,
};

enum FileIOOpenAction {
   FileIOOpenExisting = 0,
   FileIOEmptyExisting = 1,
   FileIOOpenOrCreate = 2,
   FileIOCreateNew = 3,
   FileIOCreateEmpty = 4,
};

enum FileIOSeekOrigin { FileIOSeekBegin = 0, FileIOSeekCurrent = 1, FileIOSeekEnd = 2 };

enum FileIOAccessMode {
   FileIOCanRead = 1,
   FileIOCanWrite = 2,
   FileIOCanExecute = 4,
   FileIOCanFind = 8,
};

// An open file. Invalidate a handle before its first use.
struct FileIODescriptor {
   int32_t posix;  // -1 when invalid
   uint32_t flags;
   char* fileName;      // owned
   uint32_t lockToken;  // not 0 while the handle holds a lock file
};

TAVRIK_API void FileIO_Invalidate(FileIODescriptor* file);
TAVRIK_API Bool FileIO_IsValid(FileIODescriptor const* file);
TAVRIK_API uint32_t FileIO_GetFlags(FileIODescriptor const* file);
TAVRIK_API void FileIO_Init(FileIODescriptor* file, char const* path);
TAVRIK_API void FileIO_Cleanup(FileIODescriptor* file);

// A failed open leaves the handle invalid and errno set.
TAVRIK_API FileIOResult FileIO_Open(FileIODescriptor* file, char const* path, int flags,
                                    int action);
// 0, or -1; the handle is invalid afterwards in any case. ENOLCK: the lock could not be released. A
// reader's, as on a full disk, is tried again whenever the process next locks a file; a writer's,
// as in another user's directory, stays until the process locks that file again or ends.
TAVRIK_API int FileIO_Close(FileIODescriptor* file);
// A handle for a descriptor that was opened elsewhere with these open() flags.
TAVRIK_API FileIODescriptor FileIO_CreateFDPosix(int descriptor, int openFlags);

// Whole requests: interrupted and partial transfers go on, but for Readv and Writev, which take
// what one call moves. `actual` may be null.
TAVRIK_API FileIOResult FileIO_Read(FileIODescriptor* file, void* buffer, ssize_t requested,
                                    size_t* actual);
TAVRIK_API FileIOResult FileIO_Write(FileIODescriptor* file, void const* buffer, ssize_t requested,
                                     size_t* actual);
TAVRIK_API FileIOResult FileIO_Readv(FileIODescriptor* file, iovec const* entries, int count,
                                     size_t totalSize, size_t* actual);
TAVRIK_API FileIOResult FileIO_Writev(FileIODescriptor* file, iovec const* entries, int count,
                                      size_t totalSize, size_t* actual);
TAVRIK_API FileIOResult FileIO_Preadv(FileIODescriptor* file, iovec const* entries, int count,
                                      uint64_t offset, size_t totalSize);
TAVRIK_API FileIOResult FileIO_Pwritev(FileIODescriptor* file, iovec const* entries, int count,
                                       uint64_t offset, size_t totalSize);
TAVRIK_API FileIOResult FileIO_Pread(FileIODescriptor* file, void* buffer, size_t length,
                                     uint64_t offset);
TAVRIK_API FileIOResult FileIO_Pwrite(FileIODescriptor* file, void const* buffer, size_t length,
                                      uint64_t offset);

// The new position, or -1.
TAVRIK_API int64_t FileIO_Seek(FileIODescriptor* file, int64_t offset, int origin);
TAVRIK_API Bool FileIO_Truncate(FileIODescriptor* file, uint64_t length);
// 0 once the data is on the disk, else -1.
TAVRIK_API int FileIO_Sync(FileIODescriptor* file);
// -1 when unknown.
TAVRIK_API int64_t FileIO_GetSize(FileIODescriptor const* file);
TAVRIK_API int64_t FileIO_GetSizeByPath(char const* path);
TAVRIK_API Bool FileIO_SupportsFileSize(FileIODescriptor const* file, uint64_t size);
// What the real user may do, whoever the thread acts as.
TAVRIK_API FileIOResult FileIO_Access(char const* path, int modes);
TAVRIK_API Bool FileIO_GetVolumeSectorSize(char const* path, uint32_t* size);

// The message id string of a result, and its English text.
TAVRIK_API char const* FileIO_MsgError(FileIOResult result);
TAVRIK_API char const* FileIO_ErrorEnglish(FileIOResult result);

TAVRIK_API void FileIO_OptionalSafeInitialize();
TAVRIK_API void FileIO_StatsInit(FileIODescriptor* file);
TAVRIK_API void FileIO_StatsExit(FileIODescriptor* file);
TAVRIK_API void FileIO_StatsLog(FileIODescriptor* file);
}
