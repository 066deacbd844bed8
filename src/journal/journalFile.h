#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <tavrik/lib/fileIo.h>
#include <tavrik/service/logger.h>

#include "journal/journalLock.h"

namespace Tavrik::Service {

// A journal's file for the time that it is open and locked. Failures are results, and warnings in
// the log.
class JournalFile {
public:
   static constexpr std::string_view kMagic = "ZARVEL.JOURNAL.VER.1.0.";

   struct Record {
      std::unique_ptr<char[]> data;  // one byte more than the length
      uint32_t length;
   };

   // The logger is borrowed.
   JournalFile(std::string const& path, Logger* logger);
   ~JournalFile();

   // One of these comes first.
   FileIOResult Create();
   FileIOResult Open(JournalLock::Mode mode);
   FileIOResult OpenUnlocked();

   // FileIOEndOfFile also for a file that begins otherwise.
   FileIOResult ReadMagic();
   // Durably, with the file's name.
   bool WriteMagic();

   void Rewind() { _position = kMagic.size(); }
   // FileIOEndOfFile also for a record that is empty or incomplete.
   FileIOResult Read(Record* record);

   // Durably, behind the last complete record; whatever follows that is cut off. `end` is where
   // that record was last known to end, and is brought up to date.
   bool Append(std::string_view record, int64_t* end);

private:
   FileIOResult OpenDescriptor(int flags, FileIOOpenAction action);
   FileIOResult ReadBytes(char* bytes, size_t count);
   FileIOResult ReadLength(uint32_t* length);
   bool SkipToEnd();
   bool WriteDurably(std::string_view bytes);
   // Logs all but a success, and passes the result on.
   FileIOResult CheckForIOErrors(FileIOResult result, char const* doing) const;

   std::string const& _path;
   Logger* const _logger;
   std::optional<JournalLock> _lock;
   FileIODescriptor _file;
   int64_t _size = 0;
   int64_t _position = 0;

   std::vector<char> _buffer;  // what has been read ahead,
   int64_t _bufferStart = 0;   // and from where
};

// The text for a result that has just come about.
char const* ErrorText(FileIOResult result);

// Makes durable that this name has come or gone. False, with errno set, on failure.
bool FlushName(std::string const& path);

}
