#pragma once

#include <cstdint>

#include <tavrik/object.h>

namespace Tavrik::System {

// An open file, made closed by SystemFactory::GetFileHandle. One thread at a time. Failures are
// FileIOExceptions that name the path, or SystemExceptions with the error number.
class TAVRIK_API FileHandle : public virtual Object {
public:
   // How to open, combined by bitwise or. A file without write access is opened for reading.
   static constexpr int OpenAccessRead = 1;
   static constexpr int OpenAccessWrite = 2;
   static constexpr int OpenSync = 4;           // each write waits for the disk
   static constexpr int OpenDeleteAsap = 8;     // the name goes at once, the open file stays usable
   static constexpr int OpenUnbuffered = 16;    // past the page cache
   static constexpr int OpenLocked = 32;        // takes a lock file, which Close releases
   static constexpr int OpenAsynchronous = 64;  // no effect
   static constexpr int OpenNonblock = 128;
   static constexpr int OpenPrivileged = 256;  // opens as root where the process may do so
   // Both together make an open fail that would create a file and finds one.
   static constexpr int OpenExclusiveRead = 512;
   static constexpr int OpenExclusiveWrite = 1024;

   // What is to become of an existing and of a missing file.
   enum OpenAction {
      OpenExisting = 0,
      OpenTruncated = 1,  // an existing one, emptied
      OpenOrCreate = 2,
      CreateNew = 3,
      CreateOrTruncate = 4,
   };

   enum SeekOrigin { SeekFromStart = 0, SeekFromCurrent = 1, SeekFromEnd = 2 };

   // Closes what is open. A new file belongs to its owner alone.
   virtual void Open(OpenAction action, int flags) = 0;
   // 0, or -1 when closing failed or nothing was open; the handle is closed in any case. Never
   // throws.
   virtual int Close() = 0;
   virtual bool IsValid() = 0;
   // Whole requests of up to 2147483647 bytes. Only at the end of the file Read returns fewer.
   virtual uint32_t Read(void* buffer, uint32_t size) = 0;
   virtual uint32_t Write(void const* buffer, uint32_t size) = 0;
   // True once everything is on the disk.
   virtual bool Sync() = 0;
   // Returns the new position.
   virtual int64_t Seek(int64_t offset, SeekOrigin origin) = 0;
   virtual int64_t GetSize() = 0;
   virtual bool Truncate(uint64_t length) = 0;
};

}
