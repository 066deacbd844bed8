#pragma once

#include <cstdint>
#include <exception>
#include <string>

#include <tavrik/system/fileRoller.h>

namespace Tavrik::System {

// Writes log lines into a roller's files. No write that fits into one file is divided between two.
// What could not be written is noted before the next line that can. Its callers take turns.
// The files are the process's own, whichever user the thread that logs acts as.
class RolloverLogWriterImpl : public ObjectImpl, public virtual Writer {
public:
   // `maxBytes` above 0 for each file, without its first and last line. The roller keeps its files
   // in `directory`, which is made again when somebody has removed it, and `newest` is its link.
   RolloverLogWriterImpl(int64_t maxBytes, FileRoller* roller, std::string const& directory,
                         std::string const& newest);

   // When there is no next file, the old one takes the data, and the reason is thrown afterwards.
   // It does so only for a while, lest it fill the disk.
   void Write(char const* data, int length) override;
   // Later writes are ignored.
   void Close() override;

private:
   // The file that is being written. The next one starts afresh in all of this.
   struct LogFile {
      enum Position { Empty, LineStart, MaybeWithinLine };

      // Writes the header, or ends what was cut, where that is needed.
      void BeginLine();
      bool MayGrowFurther() const;

      Ref<Writer> writer;  // null when closed, and while the files roll
      Position position = Empty;
      int failedRolls = 0;
      int64_t nextLook = 0;   // whether it has been removed
      bool isLinked = false;  // not every file system has links
   };
   // What could not be written since the last line that could.
   struct Gap {
      int64_t bytes = 0;
      std::string reason;
   };

   bool IsRemoved();
   LogFile OpenNextFile();
   std::exception_ptr RollToNextFile();
   void Append(char const* data, int length);

   int64_t _remaining;
   int64_t const _capacity;
   Ref<FileRoller> const _roller;
   std::string const _directory;
   std::string const _newest;
   LogFile _file;
   Gap _gap;
};

}
