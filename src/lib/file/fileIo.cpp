#include <tavrik/lib/fileIo.h>

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include <tavrik/finally.h>
#include <tavrik/lib/config.h>
#include <tavrik/lib/log.h>

#include "lib/file/brokenPipe.h"
#include "lib/file/lock/lockToken.h"
#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"
#include "posix/descriptor.h"

using Tavrik::Finally;
using Tavrik::Lib::NewText;
using Tavrik::Lib::NotImplemented;
using Tavrik::Lib::ReleaseLock;
using Tavrik::Lib::RootRights;
using Tavrik::Lib::TakeLock;
using Tavrik::System::Descriptor;

namespace {

// -1 for an unknown action.
int PlatformFlags(int flags, int action) {
   static constexpr int kCreation[] = {0, O_TRUNC, O_CREAT, O_CREAT | O_EXCL, O_CREAT | O_TRUNC};
   if (action < 0 || action >= int(std::size(kCreation))) return -1;

   int result = kCreation[action] | O_CLOEXEC | O_LARGEFILE;
   if (flags & FileIOWrite) result |= flags & FileIORead ? O_RDWR : O_WRONLY;
   if (flags & FileIOSynchronous) result |= O_SYNC;
   if (flags & FileIOUnbuffered) result |= O_DIRECT;
   if (flags & FileIONonBlocking) result |= O_NONBLOCK;
   int constexpr kExclusive = FileIOExclusiveRead | FileIOExclusiveWrite;
   if ((flags & kExclusive) == kExclusive) result |= O_EXCL;
   return result;
}

int Open(char const* path, int flags, int action) {
   int const platformFlags = PlatformFlags(flags, action);
   if (platformFlags == -1) {
      errno = EINVAL;
      return -1;
   }
   mode_t constexpr kOwnerOnly = 0600;
   if (!(flags & FileIOPrivileged)) return open(path, platformFlags, kOwnerOnly);
   RootRights const rights;
   return open(path, platformFlags, kOwnerOnly);
}

FileIOResult OpenError(int error) {
   switch (error) {
      case EACCES:
         return FileIONoPermission;
      case EEXIST:
         return FileIOExists;
      case ENOENT:
         return FileIONotFound;
      default:
         return FileIOError;
   }
}

FileIOResult WriteError(int error) {
   switch (error) {
      case EFBIG:
         return FileIOTooLarge;
      case ENOSPC:
         return FileIONoSpace;
      case EDQUOT:
         return FileIOQuotaExceeded;
      default:
         return FileIOError;
   }
}

}

void FileIO_Invalidate(FileIODescriptor* file) {
   *file = {-1, 0, nullptr, 0};
}

Bool FileIO_IsValid(FileIODescriptor const* file) {
   return file->posix != -1;
}

uint32_t FileIO_GetFlags(FileIODescriptor const* file) {
   return file->flags;
}

void FileIO_Init(FileIODescriptor* file, char const* path) {
   file->fileName = path ? NewText(path) : nullptr;
}

void FileIO_Cleanup(FileIODescriptor* file) {
   std::free(std::exchange(file->fileName, nullptr));
}

FileIOResult FileIO_Open(FileIODescriptor* file, char const* path, int flags, int action) {
   FileIO_Invalidate(file);
   uint32_t lock = 0;
   if (flags & FileIOLocked) {
      lock = TakeLock(path, !(flags & FileIOWrite));
      if (lock == 0) {
         Warning("FILEIO: Failed to get a lock for file '%s'.\n", path);
         return FileIOLockFailed;
      }
   }
   Finally unlock([lock] { ReleaseLock(lock); });

   Descriptor descriptor(Open(path, flags, action));
   if (!descriptor.IsOpen()) return OpenError(errno);
   if ((flags & FileIODeleteAsap) && unlink(path) != 0) return FileIOError;

   unlock.Dismiss();
   FileIO_Init(file, path);
   file->posix = descriptor.Release();
   file->flags = flags;
   file->lockToken = lock;
   FileIO_StatsInit(file);
   return FileIOSuccess;
}

int FileIO_Close(FileIODescriptor* file) {
   FileIO_StatsExit(file);
   int result = close(file->posix);
   if (!ReleaseLock(file->lockToken) && result == 0) {
      errno = ENOLCK;
      result = -1;
   }
   FileIO_Cleanup(file);
   FileIO_Invalidate(file);
   return result;
}

FileIODescriptor FileIO_CreateFDPosix(int descriptor, int openFlags) {
   uint32_t flags = 0;
   int const access = openFlags & O_ACCMODE;
   if (access == O_RDWR) flags = FileIORead | FileIOWrite;
   if (access == O_WRONLY) flags = FileIOWrite;
   if ((openFlags & O_SYNC) == O_SYNC) flags |= FileIOSynchronous;
   return {descriptor, flags, nullptr, 0};
}

FileIOResult FileIO_Read(FileIODescriptor* file, void* buffer, ssize_t requested, size_t* actual) {
   if (requested < 0) NotImplemented();
   auto const bytes = static_cast<char*>(buffer);
   ssize_t done = 0;
   FileIOResult result = FileIOSuccess;
   while (done < requested) {
      ssize_t const count = TEMP_FAILURE_RETRY(read(file->posix, bytes + done, requested - done));
      if (count <= 0) {
         result = count == 0 ? FileIOEndOfFile : FileIOError;
         break;
      }
      done += count;
   }
   if (actual) *actual = done;
   return result;
}

FileIOResult FileIO_Write(FileIODescriptor* file, void const* buffer, ssize_t requested,
                          size_t* actual) {
   if (requested < 0) NotImplemented();
   Tavrik::Lib::SurviveBrokenPipe(file->posix);
   auto const bytes = static_cast<char const*>(buffer);
   ssize_t done = 0;
   FileIOResult result = FileIOSuccess;
   while (done < requested) {
      ssize_t const count = TEMP_FAILURE_RETRY(write(file->posix, bytes + done, requested - done));
      if (count <= 0) {
         if (count == 0) errno = EIO;
         result = WriteError(errno);
         Log("FILEIO: Write failed %d.\n", errno);
         break;
      }
      done += count;
   }
   if (actual) *actual = done;
   return result;
}

int64_t FileIO_Seek(FileIODescriptor* file, int64_t offset, int origin) {
   static_assert(SEEK_SET == FileIOSeekBegin && SEEK_CUR == FileIOSeekCurrent &&
                 SEEK_END == FileIOSeekEnd);
   return lseek(file->posix, offset, origin);
}

Bool FileIO_Truncate(FileIODescriptor* file, uint64_t length) {
   return ftruncate(file->posix, length) == 0;
}

int FileIO_Sync(FileIODescriptor* file) {
   static bool const useFsync = Config_GetBool(false, "fileIO.useFsync");
   if (useFsync) return fsync(file->posix);

   // The whole file system, so that a new file's name is on the disk too. Older kernels hide from
   // this call what they failed to write; the second one tells for this file.
   if (syncfs(file->posix) != 0 && errno != ENOSYS) return -1;
   if (fsync(file->posix) == 0) return 0;
   bool const nothingToSync = errno == EINVAL;  // a pipe, for example
   return nothingToSync ? 0 : -1;
}

int64_t FileIO_GetSize(FileIODescriptor const* file) {
   struct stat status;
   return fstat(file->posix, &status) == 0 ? status.st_size : -1;
}

int64_t FileIO_GetSizeByPath(char const* path) {
   struct stat status;
   return path && stat(path, &status) == 0 ? status.st_size : -1;
}

Bool FileIO_SupportsFileSize(FileIODescriptor const* file, uint64_t size) {
   off_t const current = lseek(file->posix, 0, SEEK_CUR);
   if (current == -1) return false;
   off_t const reached = lseek(file->posix, size, SEEK_SET);
   if (lseek(file->posix, current, SEEK_SET) != current) NotImplemented();
   return reached != -1 && uint64_t(reached) == size;
}

FileIOResult FileIO_Access(char const* path, int modes) {
   int platformModes = F_OK;
   if (modes & FileIOCanRead) platformModes |= R_OK;
   if (modes & FileIOCanWrite) platformModes |= W_OK;
   if (modes & FileIOCanExecute) platformModes |= X_OK;
   return access(path, platformModes) == 0 ? FileIOSuccess : FileIOError;
}

Bool FileIO_GetVolumeSectorSize(char const*, uint32_t* size) {
   *size = 0;
   return false;
}

void FileIO_StatsInit(FileIODescriptor*) {}
void FileIO_StatsExit(FileIODescriptor*) {}
void FileIO_StatsLog(FileIODescriptor*) {}
