#pragma once

#include <string>
#include <vector>

#include "lib/file/lock/lockFile.h"

namespace Tavrik::Lib {

// Reader and writer locks of one file, by the lock files beside it:
//    .MULTILOCK  held while a process looks at or changes the others
//    .WRITELOCK  the writer's record
//    .READLOCK   the readers' records
class LockedFile {
public:
   // `path` is absolute.
   LockedFile(std::string path, bool local);

   std::string const& Path() const { return _path; }

   // `covered` tells that a reader needs no record: this process holds the writer lock.
   LockResult Lock(bool readOnly, bool* covered);
   bool Unlock(bool readOnly);
   // After Unlock has failed: whether its record is still there; and a reader's next try.
   bool IsStillListed(bool readOnly) const;
   bool RepeatUnlock();

private:
   class Multilock;

   using Readers = std::vector<LockRecord>;

   bool IsInReadOnlyDirectory() const;
   LockResult LockForWriting();
   LockResult LockForReading(bool* covered);
   LockResult JoinWriter(bool* covered);

   // None, with errno set, on failure: also without a list.
   std::optional<Readers> LoadReaders() const;
   // Keeps so many of our own records.
   void DropDeadReaders(Readers* readers, ptrdiff_t ownRecords) const;
   bool SaveReaders(Readers const& readers, char const* writeFailure) const;
   bool AddReader();
   bool RemoveReader();
   bool LeaveReaders();

   std::string const _path;
   std::string const _directory;
   std::string const _list;  // of the readers
   bool const _local;
   LockRecord const _own;
};

}
