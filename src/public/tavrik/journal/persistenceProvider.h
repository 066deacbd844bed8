#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>

#include <tavrik/journal/entries.h>

namespace Tavrik::Service {

// The bytes of one record.
class TAVRIK_API PersistenceRecord : public virtual ObjectImpl {
public:
   // Takes over an array from new[] of at least one byte.
   PersistenceRecord(char* data, unsigned dataLen);
   PersistenceRecord(PersistenceRecord const& other);
   PersistenceRecord& operator=(PersistenceRecord const& other);

   std::unique_ptr<char[]> _data;
   uint32_t _dataLen;
};

// Where one journal keeps its records. Calls on one provider must not overlap.
class TAVRIK_API JrnlPersistenceProvider : public virtual Object {
public:
   // Appends a record of at least one byte. It is durable when this returns; else JrnlException.
   virtual void WriteRecord(char const* data, unsigned len) = 0;
   // The next record after RewindToStart, in an array for delete[]. On false `isEof` has been set
   // when the journal has ended, and left alone when it could not be read.
   virtual bool ReadRecord(char** buffer, unsigned* len, bool* isEof) = 0;
   // Begins reading. Writing ends the process until GetLogEntries or DeleteJournal has ended that.
   virtual void RewindToStart() = 0;
   // Names the storage.
   virtual std::string GetJournalID() = 0;
   virtual bool DeleteJournal() = 0;
   // Fills an empty list with all records. False when reading failed before the end.
   virtual bool GetLogEntries(std::list<PersistenceRecord>& entryLst) = 0;
};

class JournalFile;

// One file of mode 0600: "ZARVEL.JOURNAL.VER.1.0.", then records, each behind its length in four
// little-endian bytes. A record that is empty or incomplete, as a crash leaves it, ends the
// journal; the next append cuts it off.
//
// The file is open, and locked against other processes (<tavrik/lib/fileLock.h>), only during an
// append or a reading. A lock that somebody holds is waited for, up to 5 s; one that is older than
// the system's start is removed. Where no lock can be made, as on a full disk, reading and deleting
// go on without it. A file that can't be opened, or is no journal, is a JrnlException.
class TAVRIK_API JrnlFilePersistenceProvider : public ObjectImpl,
                                               public virtual JrnlPersistenceProvider {
public:
   // With `create` the file is made and must not exist; without, nothing is touched yet. A null
   // logger means the default one.
   JrnlFilePersistenceProvider(std::string const& filepath, Logger* logger, bool create);
   ~JrnlFilePersistenceProvider() override;

   void WriteRecord(char const* data, unsigned len) override;
   bool ReadRecord(char** buffer, unsigned* len, bool* isEof) override;
   void RewindToStart() override;
   std::string GetJournalID() override { return _filepath; }
   // Never deletes a file that is no journal.
   bool DeleteJournal() override;
   bool GetLogEntries(std::list<PersistenceRecord>& entryLst) override;

   bool IsJournalFile();
   // Fills an empty list with the paths of the journals in `dir`; a file's name is its journal's
   // id. Takes no lock. False when the directory can't be listed, or a shortage or a read error may
   // have hidden a journal.
   static bool GetJournalFiles(std::string const& dir, std::list<std::string>& fileList);
   // Returns the number of journals that could not be deleted.
   static int DeleteJournalFiles(std::string const& dir);

private:
   void Create();
   void OpenForRead();
   bool IsJournalFileWithFileOpen(JournalFile& file);

   std::string const _filepath;
   Ref<Logger> const _logger;
   std::unique_ptr<JournalFile> _reading;
   bool _hasMagic = false;  // written or checked before
   int64_t _end = -1;       // of the last complete record, when we last wrote
};

}
