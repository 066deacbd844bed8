/*
 * Implements a file handle as a thin layer over the FileIO_ functions, which work on the `_file`
 * that the handle owns. Open, Read and Write pass their result code to ThrowFileIOException, which
 * turns failures into exceptions. Seek and GetSize throw when they get -1, while Sync and Truncate
 * report failure by returning false.
 */
#include "system/file/fileHandleImpl.h"

#include <tavrik/system/systemException.h>

#include "system/factoryParts.h"

namespace Tavrik::System {

// What the procedural layer gets is passed on unchanged.
static_assert(FileHandle::OpenAccessRead == FileIORead);
static_assert(FileHandle::OpenAccessWrite == FileIOWrite);
static_assert(FileHandle::OpenSync == FileIOSynchronous);
static_assert(FileHandle::OpenDeleteAsap == FileIODeleteAsap);
static_assert(FileHandle::OpenUnbuffered == FileIOUnbuffered);
static_assert(FileHandle::OpenLocked == FileIOLocked);
static_assert(FileHandle::OpenAsynchronous == FileIOAsynchronous);
static_assert(FileHandle::OpenNonblock == FileIONonBlocking);
static_assert(FileHandle::OpenPrivileged == FileIOPrivileged);
static_assert(FileHandle::OpenExclusiveRead == FileIOExclusiveRead);
static_assert(FileHandle::OpenExclusiveWrite == FileIOExclusiveWrite);

void FileHandleImpl::Open(OpenAction action, int flags) {
   // A handle may be opened again. The old file, and its lock with it, is given up first, so a
   // handle can reopen a file that it has locked itself. If the new open fails, the old file stays
   // closed.
   if (IsValid()) Close();
   ThrowFileIOException(FileIO_Open(&_file, _path.c_str(), flags, action), _path);
}

int FileHandleImpl::Close() {
   return FileIO_Close(&_file);
}

bool FileHandleImpl::IsValid() {
   return FileIO_IsValid(&_file);
}

uint32_t FileHandleImpl::Read(void* buffer, uint32_t size) {
   size_t count = 0;
   // The end of the file is no error. With 7 bytes left, a request for 100 returns 7, and the next
   // one returns 0.
   ThrowFileIOException(FileIO_Read(&_file, buffer, size, &count), _path);
   return uint32_t(count);
}

uint32_t FileHandleImpl::Write(void const* buffer, uint32_t size) {
   size_t count = 0;
   ThrowFileIOException(FileIO_Write(&_file, buffer, size, &count), _path);
   return uint32_t(count);
}

bool FileHandleImpl::Sync() {
   return FileIO_Sync(&_file) == 0;
}

int64_t FileHandleImpl::Seek(int64_t offset, SeekOrigin origin) {
   int64_t const position = FileIO_Seek(&_file, offset, origin);
   if (position == -1) throw SystemException(SystemErrorCode());
   return position;
}

int64_t FileHandleImpl::GetSize() {
   int64_t const size = FileIO_GetSize(&_file);
   if (size == -1) throw SystemException(SystemErrorCode());
   return size;
}

bool FileHandleImpl::Truncate(uint64_t length) {
   return FileIO_Truncate(&_file, length);
}

void FileHandleImpl::ThrowFileIOException(FileIOResult result, std::string const& path) {
   switch (result) {
      case FileIOSuccess:
      case FileIOEndOfFile:
         return;
      case FileIOError:
         throw SystemException(SystemErrorCode());
      case FileIOExists:
         throw FileIOAlreadyExistsException(path);
      case FileIOLockFailed:
         throw FileIOLockFailedException(path);
      case FileIONotFound:
         throw FileIONotFoundException(path);
      case FileIONoPermission:
         throw FileIOPermissionDeniedException(path);
      case FileIONoSpace:
         throw FileIONoSpaceException(path);
      // Results without a case of their own, such as FileIOCancelled, get this general text with
      // the path after it.
      default:
         throw FileIOException("Unkown file io error", path);
   }
}

void FactoryParts::MakeFileHandle(std::string const& path, Ref<FileHandle>& out) {
   out = MakeRef<FileHandleImpl>(path);
}

}
