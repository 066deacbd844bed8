#include <climits>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include <tavrik/lib/config.h>
#include <tavrik/lib/fileIo.h>
#include <tavrik/lib/ioVector.h>
#include <tavrik/lib/log.h>

#include "lib/file/brokenPipe.h"
#include "lib/misc/heapText.h"

using Tavrik::Lib::HeapText;
using Tavrik::Lib::PanicMemAlloc;

namespace {

struct Coalescing {
   bool const enabled = Config_GetBool(true, "filePosix.coalesce.enable");
   int const count = Config_GetLong(5, "filePosix.coalesce.count");
   size_t const size = Config_GetLong(16384, "filePosix.coalesce.size");

   static Coalescing const& Get() {
      static Coalescing const settings;
      return settings;
   }

   // Many small pieces cost more to hand over than to copy.
   bool Pays(int entries, size_t totalSize) const {
      return enabled && entries > count && totalSize / entries < size;
   }
};

bool ShouldCoalesce(int count, size_t totalSize) {
   return count > 1 && (count > IOV_MAX || Coalescing::Get().Pays(count, totalSize));
}

// Aligned, as unbuffered files need it. Zeroed: whatever the entries don't fill must not end up in
// a file.
HeapText NewBuffer(size_t size) {
   void* buffer;
   if (posix_memalign(&buffer, getpagesize(), std::max<size_t>(size, 1)) != 0) PanicMemAlloc();
   return HeapText(static_cast<char*>(std::memset(buffer, 0, size)));
}

// One direction of positioned transfers, and what it has told the log.
struct Positioned {
   ssize_t (*const call)(int descriptor, void* data, size_t length, off_t offset);
   char const* const name;
   char const* const verb;
   FileIOResult const nothingMoved;
   std::atomic_flag retryLogged;
   std::atomic_flag partLogged;

   FileIOResult Transfer(int descriptor, iovec const* entries, int count, uint64_t offset,
                         size_t totalSize, size_t* moved);
};

constinit Positioned sRead = {pread, "pread", "got", FileIOEndOfFile};
constinit Positioned sWrite = {[](int descriptor, void* data, size_t length, off_t offset) {
                                  return pwrite(descriptor, data, length, offset);
                               },
                               "pwrite", "wrote", FileIOError};

FileIOResult Positioned::Transfer(int descriptor, iovec const* entries, int count, uint64_t offset,
                                  size_t totalSize, size_t* moved) {
   *moved = 0;
   for (int i = 0; i < count; ++i) {
      auto data = static_cast<char*>(entries[i].iov_base);
      size_t left = entries[i].iov_len;
      while (left > 0) {
         ssize_t const done = call(descriptor, data, left, offset + *moved);
         if (done < 0 && (errno == EINTR || errno == EAGAIN)) {
            if (!retryLogged.test_and_set()) {
               Log("FILEIO: %s got %s.  Retrying\n", name, errno == EINTR ? "EINTR" : "EAGAIN");
            }
            continue;
         }
         if (done < 0) return FileIOError;
         if (done == 0) return *moved == totalSize ? FileIOSuccess : nothingMoved;
         if (size_t(done) < left && !partLogged.test_and_set()) {
            Log("FILEIO: %s %s %zd out of %zu bytes.\n", name, verb, done, left);
         }
         data += done;
         left -= done;
         *moved += done;
      }
   }
   return *moved == totalSize ? FileIOSuccess : FileIOError;
}

}

void FileIO_OptionalSafeInitialize() {
   Coalescing::Get();
}

FileIOResult FileIO_Readv(FileIODescriptor* file, iovec const* entries, int count, size_t totalSize,
                          size_t* actual) {
   ssize_t done = -1;
   if (ShouldCoalesce(count, totalSize)) {
      HeapText const buffer = NewBuffer(totalSize);
      done = TEMP_FAILURE_RETRY(read(file->posix, buffer.get(), totalSize));
      if (done > 0) IOV_WriteBufToIov(buffer.get(), done, entries, count);
   } else if (count > 0) {
      done = TEMP_FAILURE_RETRY(readv(file->posix, entries, count));
   }
   if (actual) *actual = done < 0 ? 0 : done;
   if (done < 0) return FileIOError;
   return size_t(done) < totalSize ? FileIOEndOfFile : FileIOSuccess;
}

FileIOResult FileIO_Writev(FileIODescriptor* file, iovec const* entries, int count,
                           size_t totalSize, size_t* actual) {
   Tavrik::Lib::SurviveBrokenPipe(file->posix);
   ssize_t done = -1;
   if (ShouldCoalesce(count, totalSize)) {
      HeapText const buffer = NewBuffer(totalSize);
      IOV_WriteIovToBuf(entries, count, buffer.get(), totalSize);
      done = TEMP_FAILURE_RETRY(write(file->posix, buffer.get(), totalSize));
   } else if (count > 0) {
      done = TEMP_FAILURE_RETRY(writev(file->posix, entries, count));
   }
   if (actual) *actual = done < 0 ? 0 : done;
   return done >= 0 && size_t(done) == totalSize ? FileIOSuccess : FileIOError;
}

FileIOResult FileIO_Preadv(FileIODescriptor* file, iovec const* entries, int count, uint64_t offset,
                           size_t totalSize) {
   size_t moved;
   if (count <= 1) return sRead.Transfer(file->posix, entries, count, offset, totalSize, &moved);
   HeapText const buffer = NewBuffer(totalSize);
   iovec const whole = {buffer.get(), totalSize};
   FileIOResult const result = sRead.Transfer(file->posix, &whole, 1, offset, totalSize, &moved);
   IOV_WriteBufToIov(buffer.get(), moved, entries, count);
   return result;
}

FileIOResult FileIO_Pwritev(FileIODescriptor* file, iovec const* entries, int count,
                            uint64_t offset, size_t totalSize) {
   size_t moved;
   if (count <= 1) return sWrite.Transfer(file->posix, entries, count, offset, totalSize, &moved);
   HeapText const buffer = NewBuffer(totalSize);
   IOV_WriteIovToBuf(entries, count, buffer.get(), totalSize);
   iovec const whole = {buffer.get(), totalSize};
   return sWrite.Transfer(file->posix, &whole, 1, offset, totalSize, &moved);
}

FileIOResult FileIO_Pread(FileIODescriptor* file, void* buffer, size_t length, uint64_t offset) {
   iovec const entry = {buffer, length};
   return FileIO_Preadv(file, &entry, 1, offset, length);
}

FileIOResult FileIO_Pwrite(FileIODescriptor* file, void const* buffer, size_t length,
                           uint64_t offset) {
   iovec const entry = {const_cast<void*>(buffer), length};
   return FileIO_Pwritev(file, &entry, 1, offset, length);
}
