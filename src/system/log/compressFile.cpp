/*
 * Replaces a file by a gzip copy, in an order that keeps the source until the copy is complete.
 * The destination is made anew, the content is streamed through zlib in fixed buffers, and the
 * permissions are copied last. Only when the destination has closed without an error does the
 * source go. A report comes back in every case, success included.
 */
#include <tavrik/system/compressFile.h>

#include <unistd.h>
#include <zlib.h>

#include <memory>

#include <tavrik/finally.h>
#include <tavrik/lib/file.h>
#include <tavrik/system/clock.h>

#include "posix/file/permissions.h"
#include "system/file/ownedFile.h"

namespace Tavrik::System {

namespace {

std::string WriteError(FileIOResult result) {
   return "Failed to write to compressed file: " + std::to_string(result) +
          ", giving up on compression.";
}

// Somebody who may write to the directory can put a link in a file's place at any time: what it
// leads to must neither go nor be written to.
bool Remove(std::string const& path) {
   return unlink(path.c_str()) == 0;
}

// Returns what went wrong.
std::string Deflate(FileIODescriptor* source, FileIODescriptor* destination) {
   // To zlib, 15 window bits mean the largest window, and 16 more ask for a gzip header and
   // trailer.
   int constexpr kFastest = 1, kGzip = 15 + 16, kMemory = 8;
   z_stream stream = {};
   int const error =
      deflateInit2(&stream, kFastest, Z_DEFLATED, kGzip, kMemory, Z_DEFAULT_STRATEGY);
   if (error != Z_OK) {
      return "Deflate init failed with error: " + std::to_string(error) +
             ", giving up on compression.";
   }
   Finally end([&] { deflateEnd(&stream); });

   size_t constexpr kBufferSize = 48 * 1024;
   auto const input = std::make_unique<Bytef[]>(kBufferSize);
   auto const output = std::make_unique<Bytef[]>(kBufferSize);
   size_t count;
   // Ends with a read of nothing, which makes deflate finish the stream. A file of 100,000 bytes
   // takes reads of 49,152, 49,152, 1,696 and 0; an empty one still gets its header and trailer.
   do {
      FileIOResult const read = FileIO_Read(source, input.get(), kBufferSize, &count);
      if (read != FileIOSuccess && read != FileIOEndOfFile) {
         return "Failed to read data from file: " + std::to_string(read) +
                ", giving up on compression.";
      }
      stream.next_in = input.get();
      stream.avail_in = uInt(count);
      // A full output buffer may mean that zlib holds more, so the input buffer must not be
      // refilled before some room is left over.
      do {
         stream.next_out = output.get();
         stream.avail_out = kBufferSize;
         deflate(&stream, count == 0 ? Z_FINISH : Z_NO_FLUSH);
         size_t const produced = kBufferSize - stream.avail_out;
         FileIOResult const written = FileIO_Write(destination, output.get(), produced, nullptr);
         if (written != FileIOSuccess) return WriteError(written);
      } while (stream.avail_out == 0);
   } while (count > 0);
   return {};
}

}

std::string CompressFile(std::string const& source, std::string const& destination) {
   int64_t const start = GetMonotonicTime();
   OwnedFile from, to;
   int constexpr kFlags = FileIORead | FileIONonBlocking;  // a pipe may never have a writer
   if (auto result = FileIO_Open(&from, source.c_str(), kFlags, FileIOOpenExisting)) {
      return "Couldn't open source file " + source + " for compression: " + std::to_string(result) +
             ", giving up compression.\n";
   }
   // Has to come before the removal below, which would delete the source itself if both paths led
   // to it.
   if (File_IsSameFile(source.c_str(), destination.c_str())) {
      return "Couldn't compress " + source + " into itself, giving up compression.\n";
   }
   Remove(destination);
   if (auto result = FileIO_Open(&to, destination.c_str(), FileIOWrite, FileIOCreateNew)) {
      return "Couldn't open destination file " + destination +
             "for compression: " + std::to_string(result) + ", giving up compression.\n";
   }
   std::string error = Deflate(&from, &to);
   // Needs the descriptors of both files, so it has to come before they are closed.
   if (error.empty()) CopyPermissions(source, from.posix, to.posix);
   FileIO_Close(&from);
   // Some file systems tell only now that they have no room.
   if (FileIO_Close(&to) != 0 && error.empty()) error = WriteError(FileIOError);

   if (!error.empty()) {
      if (Remove(destination)) return error;
      return error + " Failed to delete destination file during compression.\n";
   }
   if (!Remove(source)) {
      return "Failed to delete original file during compression.\n";
   }
   // The clock counts microseconds: a difference of 1,234,567 is reported as 1234 ms.
   int64_t const milliseconds = (GetMonotonicTime() - start) / 1000;
   return "Compression of " + source + " to " + destination + " took " +
          std::to_string(milliseconds) + " ms\n";
}

}
