#pragma once

#include <cstdint>
#include <exception>

#include <tavrik/system/fileRoller.h>

namespace Tavrik::System {

// Writes log lines into a roller's files. No write that fits into one file is divided between two.
// Its callers take turns.
class RolloverLogWriterImpl : public ObjectImpl, public virtual Writer {
public:
   // `maxBytes` above 0 for each file, without its first and last line.
   RolloverLogWriterImpl(int64_t maxBytes, FileRoller* roller);

   // When there is no next file, the old one takes the data, and the reason is thrown afterwards.
   void Write(char const* data, int length) override;
   // Later writes are ignored.
   void Close() override;

private:
   std::exception_ptr RollToNextFile();
   void Append(char const* data, int length);

   int64_t _remaining;
   int64_t const _capacity;
   Ref<Writer> _writer;  // null when closed, and while the files roll
   Ref<FileRoller> const _roller;
   bool _hasHeader = false;
   bool _isCut = false;  // the data so far may end within a line
};

}
