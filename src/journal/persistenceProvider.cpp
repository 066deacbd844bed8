/*
 * Stores a journal's records in one file and reads them back through JournalFile, which does the
 * locking. A write opens the file for a single append, while a reading keeps it open and locked in
 * `_reading` from RewindToStart on, so the two can't overlap in one provider. `_hasMagic`
 * remembers that the file was found to be a journal, and `_end` where its last record ended.
 * Opening and writing report failure as a JrnlException, reading and deleting mostly as false.
 */
#include <tavrik/journal/persistenceProvider.h>

#include <unistd.h>

#include <algorithm>
#include <vector>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/system/file.h>

#include "journal/journalFile.h"

namespace Tavrik::Service {

// Takes over `data`, which must come from new[], as the buffers of ReadRecord do.
PersistenceRecord::PersistenceRecord(char* data, unsigned dataLen)
   : _data(data), _dataLen(dataLen) {
   TAVRIK_ASSERT(data && dataLen > 0);
}

PersistenceRecord::PersistenceRecord(PersistenceRecord const& other) : ObjectImpl() {
   *this = other;
}

// The copy is complete before the old bytes go, so assigning a record to itself works, and a
// failed allocation leaves this one as it was.
PersistenceRecord& PersistenceRecord::operator=(PersistenceRecord const& other) {
   auto copy = std::make_unique_for_overwrite<char[]>(other._dataLen);
   std::copy_n(other._data.get(), other._dataLen, copy.get());
   _data = std::move(copy);
   _dataLen = other._dataLen;
   return *this;
}

// The exception names only the path; the reason goes to the log.
static void CheckOpenForWrite(FileIOResult result, std::string const& path, Logger* logger) {
   if (result == FileIOSuccess) return;
   TAVRIK_LOG(logger, error, "[OrvJournal]: Error opening file %1 for write.  %2.\n", path,
              ErrorText(result));
   throw JrnlException("Failed to open \"" + path + "\" for write");
}

// Without `create` the file isn't touched, so one that is missing or no journal shows only at
// first use.
JrnlFilePersistenceProvider::JrnlFilePersistenceProvider(std::string const& filepath,
                                                         Logger* logger, bool create)
   : _filepath(filepath), _logger(logger ? logger : GetDefaultLogger()) {
   TAVRIK_ASSERT(!filepath.empty());
   if (create) Create();
}

// Defined here because destroying `_reading` needs the complete JournalFile.
JrnlFilePersistenceProvider::~JrnlFilePersistenceProvider() = default;

void JrnlFilePersistenceProvider::Create() {
   JournalFile file(_filepath, _logger.Get());
   CheckOpenForWrite(file.Create(), _filepath, _logger.Get());
   if (!file.WriteMagic()) {
      // Reached only for a file that Create has opened: if that fails, the exception comes first,
      // and whatever has the name stays.
      unlink(_filepath.c_str());  // no listing would ever show it
      throw JrnlException("Failed to write header to \"" + _filepath);
   }
   _hasMagic = true;
   // The first record goes right behind the magic, at byte 23.
   _end = JournalFile::kMagic.size();
}

// Only a success is remembered; after a failure the next call reads the file again.
bool JrnlFilePersistenceProvider::IsJournalFileWithFileOpen(JournalFile& file) {
   if (!_hasMagic) _hasMagic = file.ReadMagic() == FileIOSuccess;
   return _hasMagic;
}

void JrnlFilePersistenceProvider::WriteRecord(char const* data, unsigned len) {
   // An open reading holds the reader's lock, for which our own writer would wait in vain.
   TAVRIK_ASSERT(!_reading);
   JournalFile file(_filepath, _logger.Get());
   CheckOpenForWrite(file.Open(JournalLock::kWrite), _filepath, _logger.Get());
   if (!IsJournalFileWithFileOpen(file)) {
      TAVRIK_LOG(_logger, info, "[OrvJournal]: File %1 is not a valid journal file.%2.\n",
                 _filepath, Err_ErrString());
      throw JrnlException("Not a journal file: " + _filepath);
   }
   // An empty record is refused because Read takes one for the end of the file, which would hide
   // all that follows it.
   if (len == 0 || !file.Append({data, len}, &_end))
      throw JrnlException("Failed to write to " + _filepath);
}

void JrnlFilePersistenceProvider::OpenForRead() {
   auto file = std::make_unique<JournalFile>(_filepath, _logger.Get());
   if (FileIOResult const result = file->Open(JournalLock::kRead)) {
      TAVRIK_LOG(_logger, error, "[OrvJournal]: Error opening file %1 for read. %2.\n", _filepath,
                 ErrorText(result));
      throw JrnlException("Failed to open \"" + _filepath + "\" for read");
   }
   if (!IsJournalFileWithFileOpen(*file)) throw JrnlException("Not a journal file: " + _filepath);
   // Only now, so that a file that fails a check is closed and unlocked on the way out.
   _reading = std::move(file);
}

// The lock taken here is kept between calls, until GetLogEntries, DeleteJournal or the destructor
// lets go of it.
void JrnlFilePersistenceProvider::RewindToStart() {
   if (!_reading) OpenForRead();
   _reading->Rewind();
}

// On success the caller owns `*buffer` and frees it with delete[]. `*isEof` is only ever set to
// true, so the caller has to clear it first. Without a RewindToStart before it, the call fails,
// and not as an end of file.
bool JrnlFilePersistenceProvider::ReadRecord(char** buffer, unsigned* len, bool* isEof) {
   TAVRIK_ASSERT(buffer && len && isEof);
   JournalFile::Record record;
   FileIOResult const result = _reading ? _reading->Read(&record) : FileIOError;
   if (result == FileIOEndOfFile) *isEof = true;
   if (result != FileIOSuccess) {
      if (record.data) *buffer = nullptr;
      return false;
   }
   *buffer = record.data.release();
   *len = record.length;
   return true;
}

bool JrnlFilePersistenceProvider::GetLogEntries(std::list<PersistenceRecord>& entryLst) {
   TAVRIK_ASSERT(entryLst.empty());
   // Begins with a fresh file and lock, even if a reading was under way.
   _reading.reset();
   Finally const close([this] { _reading.reset(); });
   RewindToStart();
   char* data;
   unsigned length;
   bool isEof = false;
   while (ReadRecord(&data, &length, &isEof)) entryLst.emplace_back(data, length);
   // False means that an error ended the reading; the records before it are in the list all the
   // same.
   return isEof;
}

// An open reading has passed the check already. Otherwise the file is opened just for this, and
// one that can't be opened or locked counts as no journal.
bool JrnlFilePersistenceProvider::IsJournalFile() try {
   if (!_reading) {
      OpenForRead();
      _reading.reset();
   }
   return true;
} catch (JrnlException const&) {
   return false;
}

bool JrnlFilePersistenceProvider::DeleteJournal() {
   TAVRIK_LOG(_logger, verbose, "[JrnlFilePersistenceProvider::DeleteJournal] Deleting %1.",
              _filepath);
   // Gives up our own lock and descriptor before the file goes.
   _reading.reset();
   if (!_hasMagic && !IsJournalFile()) {
      TAVRIK_LOG(_logger, warning,
                 "[JrnlFilePersistenceProvider::DeleteJournal] Journal File %1 invalid", _filepath);
      return false;
   }
   if (File_Unlink(_filepath.c_str()) != 0) {
      TAVRIK_LOG(_logger, warning,
                 "[JrnlFilePersistenceProvider::DeleteJournal] Journal File %1 not deleted",
                 _filepath);
      return false;
   }
   // The file is gone, whatever becomes of this: at worst a power cut brings it back as it was.
   FlushName(_filepath);
   TAVRIK_LOG(_logger, trivia,
              "[JrnlFilePersistenceProvider::DeleteJournal] Journal File %1 deleted", _filepath);
   return true;
}

bool JrnlFilePersistenceProvider::GetJournalFiles(std::string const& dir,
                                                  std::list<std::string>& fileList) {
   TAVRIK_ASSERT(!dir.empty() && fileList.empty());
   std::vector<std::string> names;
   if (System::File::ListDirectory(dir, names) < 0) return false;
   bool sawAll = true;
   for (std::string const& name : names) {
      std::string const path = dir + "/" + name;
      if (!File_IsFile(path.c_str())) continue;
      // JournalFile keeps a reference to `path`, which therefore has to outlive it.
      JournalFile file(path, nullptr);
      // Without a lock, the listing doesn't wait for journals that are in use.
      FileIOResult result = file.OpenUnlocked();
      if (result == FileIOSuccess) result = file.ReadMagic();
      if (result == FileIOSuccess) fileList.push_back(path);
      // A file that begins otherwise gives FileIOEndOfFile and is simply no journal; only a real
      // error makes the list doubtful.
      sawAll &= result != FileIOError;
   }
   return sawAll;
}

// Counts the failures, so 0 is the good result. Each provider is new and checks the magic again,
// now under a lock, before it deletes.
int JrnlFilePersistenceProvider::DeleteJournalFiles(std::string const& dir) {
   std::list<std::string> paths;
   GetJournalFiles(dir, paths);
   return std::ranges::count_if(paths, [](std::string const& path) {
      return !JrnlFilePersistenceProvider(path, nullptr, false).DeleteJournal();
   });
}

}
