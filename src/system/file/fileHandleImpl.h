#pragma once

#include <string>

#include <tavrik/system/fileHandle.h>

#include "system/file/ownedFile.h"

namespace Tavrik::System {

// The last reference closes the file and releases its lock.
class FileHandleImpl : public ObjectImpl, public virtual FileHandle {
public:
   explicit FileHandleImpl(std::string const& path) : _path(path) {}

   void Open(OpenAction action, int flags) override;
   int Close() override;
   bool IsValid() override;
   uint32_t Read(void* buffer, uint32_t size) override;
   uint32_t Write(void const* buffer, uint32_t size) override;
   bool Sync() override;
   int64_t Seek(int64_t offset, SeekOrigin origin) override;
   int64_t GetSize() override;
   bool Truncate(uint64_t length) override;

   // Returns for success and the end of the file. Otherwise errno must still be that of the
   // failure.
   static void ThrowFileIOException(FileIOResult result, std::string const& path);

private:
   OwnedFile _file;
   std::string const _path;
};

}
