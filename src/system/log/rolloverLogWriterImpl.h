#pragma once

#include <cstdint>
#include <exception>
#include <string>

#include <tavrik/system/fileRoller.h>

namespace Tavrik::System {

// Writes log lines into a roller's files. No write that fits into one file is divided between two.
// What could not be written is noted before the next line that can. Its callers take turns.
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
   bool IsRemoved();
   bool MayGrowFurther() const;
   std::exception_ptr RollToNextFile();
   void OpenNextFile(Ref<Writer>& next);
   void Append(char const* data, int length);
   void BeginLine();

   int64_t _remaining;
   int64_t const _capacity;
   Ref<Writer> _writer;  // null when closed, and while the files roll
   Ref<FileRoller> const _roller;
   std::string const _directory;
   std::string const _newest;
   bool _hasLink = false;
   int64_t _nextLook = 0;
   bool _hasHeader = false;
   bool _isCut = false;   // the data so far may end within a line
   int _failedRolls = 0;  // since the last one that succeeded
   int64_t _lostBytes = 0;
   std::string _lossReason;
};

}
