/*
 * Lets processes share a file or keep others off it, by lock files beside it. Lock and a reader's
 * Unlock take a LockFileTurn against other threads first and then the Multilock against other
 * processes; under both they rewrite the list of readers or create the writer's file. Records of
 * this process in the list are weighed against the count kept in memory. After a failed unlock,
 * IsStillListed and RepeatUnlock let the caller try again.
 */
#include "lib/file/lock/lockedFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <sstream>

#include <tavrik/lib/err.h>
#include <tavrik/lib/fileIo.h>
#include <tavrik/lib/log.h>

#include "lib/file/lock/ownRecords.h"

using Tavrik::System::Descriptor;
using Tavrik::System::WriteAll;

namespace Tavrik::Lib {

namespace {

char constexpr kWriterSuffix[] = ".WRITELOCK";

std::string ToText(std::vector<LockRecord> const& records) {
   std::string text;
   for (LockRecord const& record : records) text += record.ToLine();
   return text;
}

}

// Keeps everybody else from the file's lock files.
class LockedFile::Multilock {
public:
   Multilock(std::string const& path, bool local) : _path(path), _held(Take(local)) {}
   ~Multilock() {
      if (_held) RemoveLockFile(_path, kSuffix);
   }

   bool IsHeld() const { return _held; }

private:
   static constexpr char kSuffix[] = ".MULTILOCK";

   // Busy is the one result worth waiting for: 20 attempts with 19 pauses of 0.1 s, so about 1.9 s
   // besides the attempts themselves. Other results end the loop at once, without the warning.
   bool Take(bool local) {
      int constexpr kAttempts = 20;
      useconds_t constexpr kPause = 100'000;
      for (int attempt = 0; attempt < kAttempts; ++attempt) {
         if (attempt > 0) usleep(kPause);
         LockResult const result = CreateLockFile(_path, kSuffix, _path, local);
         if (result != kLockBusy) return result == kLocked;
      }
      Warning("FILEIO: Cannot obtain temporary lock on %s%s\n", _path.c_str(), kSuffix);
      return false;
   }

   // Must stay declared before _held, whose initializer calls Take and reads it.
   std::string const& _path;
   bool const _held;
};

// With "/data/disk" the last slash is at 5, so the directory is the first 6 characters, "/data/".
// It is cut from _path, which therefore has to be declared first.
LockedFile::LockedFile(std::string path, bool local)
   : _path(std::move(path)),
     _directory(_path, 0, _path.rfind('/') + 1),
     _list(_path + ".READLOCK"),
     _local(local),
     _own(LockRecord::Own(local)) {}

bool LockedFile::IsInReadOnlyDirectory() const {
   return FileIO_Access(_directory.c_str(), FileIOCanWrite) != FileIOSuccess;
}

// Sets `covered` only by way of JoinWriter, so the caller has to initialize it. Without the
// Multilock a reader still succeeds where the directory can't be written, but leaves no record.
LockResult LockedFile::Lock(bool readOnly, bool* covered) {
   if (!_local && _own.host.empty()) {
      Warning(
         "FILEIO: This computer does not have a valid host name so it cannot lock remote file "
         "%s.\n",
         _path.c_str());
      return kLockError;
   }
   // The locals end in reverse, so the Multilock is given up before the next thread gets its turn.
   LockFileTurn const turn(_path);
   Multilock const multilock(_path, _local);
   if (multilock.IsHeld()) return readOnly ? LockForReading(covered) : LockForWriting();
   if (!readOnly || !IsInReadOnlyDirectory()) return kLockError;
   Warning("FILEIO: Implicit lock succeeded for file %s on readonly file system %s.\n",
           _path.c_str(), _directory.c_str());
   return kLocked;
}

// Runs under the Multilock, which keeps new readers from joining between the look at the list and
// the creation of the writer's file.
LockResult LockedFile::LockForWriting() {
   auto const readers = LoadReaders();
   if (!readers && errno != ENOENT) {
      Warning("FILEIO: Cannot open lock file %s (%s).\n", _list.c_str(), Err_ErrString());
      return kLockError;
   }
   if (readers) {
      auto isHolding = [this](LockRecord const& reader) { return IsHolding(reader, _own, _list); };
      if (std::any_of(readers->begin(), readers->end(), isHolding)) return kLockBusy;
      if (!RemoveStaleLockFile(_list)) return kLockError;
   }
   return CreateLockFile(_path, kWriterSuffix, _path, _local);
}

// Finds out whether there is a writer by taking the writer's lock itself for a moment. It is given
// back before our record is listed, or other readers would take us for a writer.
LockResult LockedFile::LockForReading(bool* covered) {
   LockResult const result = CreateLockFile(_path, kWriterSuffix, _path, _local);
   if (result == kLockBusy) return JoinWriter(covered);
   // No writer: and none can come before we are done.
   if (result == kLockError || !RemoveLockFile(_path, kWriterSuffix)) return kLockError;
   return AddReader() ? kLocked : kLockError;
}

LockResult LockedFile::JoinWriter(bool* covered) {
   // Cleared so that an old ENOENT can't pass for a writer that has just left. One may leave at
   // this point, because a writer's Unlock doesn't take the Multilock.
   errno = 0;
   auto const writer = ReadLockRecord(_path + kWriterSuffix);
   if (!writer) return errno == ENOENT ? kLockBusy : kLockError;  // it is just leaving
   *covered = *writer == _own;
   return *covered ? kLocked : kLockBusy;
}

bool LockedFile::Unlock(bool readOnly) {
   if (!readOnly) {
      if (RemoveLockFile(_path, kWriterSuffix)) return true;
      Log("FILEIO: Failed to unlock %s.\n", _path.c_str());
      return false;
   }
   LockFileTurn const turn(_path);
   // Whatever happens below, nobody holds this record any more.
   RemoveOwnRecord(_list);
   return LeaveReaders();
}

// For a reader, compares the file with memory, where Unlock has already taken one away: 2 listed
// against a count of 1 means that one is left over. A list that exists but can't be read counts as
// still holding it.
bool LockedFile::IsStillListed(bool readOnly) const {
   if (!readOnly) return ReadLockRecord(_path + kWriterSuffix) == _own;
   auto const readers = LoadReaders();
   if (!readers) return errno != ENOENT;
   return std::count(readers->begin(), readers->end(), _own) > CountOwnRecords(_list);
}

// Doesn't call RemoveOwnRecord again: a second call could give up the record of another lock that
// this process still holds.
bool LockedFile::RepeatUnlock() {
   LockFileTurn const turn(_path);
   return !IsStillListed(true) || LeaveReaders();
}

bool LockedFile::LeaveReaders() {
   Multilock const multilock(_path, _local);
   if (multilock.IsHeld()) return RemoveReader();
   if (!IsInReadOnlyDirectory()) return false;
   Warning("FILEIO: Implicit unlock succeeded for file %s on readonly file system %s.\n",
           _path.c_str(), _directory.c_str());
   return true;
}

std::optional<LockedFile::Readers> LockedFile::LoadReaders() const {
   Descriptor const file = OpenLockFile(_list);
   auto const text = file.IsOpen() ? ReadLockFile(file) : std::nullopt;
   if (!text) return std::nullopt;

   Readers readers;
   std::istringstream lines(*text);
   for (std::string line; std::getline(lines, line);) {
      if (auto const record = LockRecord::Parse(line)) readers.push_back(*record);
   }
   return readers;
}

// Own records are settled by number and not by IsHolding. With ownRecords 1 and three equal ones,
// the first is kept as 1 drops to 0, and the others are erased at 0 and -1.
void LockedFile::DropDeadReaders(Readers* readers, ptrdiff_t ownRecords) const {
   std::erase_if(*readers, [&](LockRecord const& reader) {
      if (reader == _own) return ownRecords-- <= 0;
      if (IsHolding(reader, _own, _list)) return false;
      Log(
         "FILEIO: Lock file %s lists process %d as a reader. Since this process no longer exists, "
         "it will be removed from the list.\n",
         _list.c_str(), reader.process);
      return true;
   });
}

bool LockedFile::AddReader() {
   auto readers = LoadReaders();
   if (!readers && errno != ENOENT) {
      Warning("FILEIO: Cannot open existing lock file %s (%s).\n", _list.c_str(), Err_ErrString());
      return false;
   }
   if (!readers) readers.emplace();
   auto const listed = std::count(readers->begin(), readers->end(), _own);
   DropDeadReaders(&*readers, HasSharedProcessId() ? listed : CountOwnRecords(_list));
   readers->push_back(_own);

   // Others can't unlock with a longer list.
   size_t constexpr kMaxLength = 1998;
   if (ToText(*readers).size() > kMaxLength) {
      Warning("FILEIO: Too many lockers of file %s in lock file %s.\n", _path.c_str(),
              _list.c_str());
      return false;
   }
   // Memory follows the file: counted before a failed save, the record would stand in memory but
   // not in the list.
   if (!SaveReaders(*readers, "FILEIO: Error writing to new lock file %s (%s).\n")) return false;
   AddOwnRecord(_list);
   return true;
}

bool LockedFile::RemoveReader() {
   auto readers = LoadReaders();
   if (!readers) {
      Log("FILEIO: Cannot open lock file %s for reading (%s).\n", _list.c_str(), Err_ErrString());
      if (errno != ENOENT) return false;
      readers.emplace();
   }
   auto const listed = std::count(readers->begin(), readers->end(), _own);
   if (listed == 0) {
      Log(
         "FILEIO: Trying to unlock file %s, but this process (PID %d) is not a registered reader "
         "in lock file %s.\n",
         _path.c_str(), _own.process, _list.c_str());
      return false;
   }
   // One own record goes. Unlock has already lowered the count in memory, so that is the number to
   // keep; with HasSharedProcessId() it is the listed number less one, at least 0 after the check
   // above.
   DropDeadReaders(&*readers, HasSharedProcessId() ? listed - 1 : CountOwnRecords(_list));
   if (!readers->empty()) {
      return SaveReaders(*readers, "FILEIO: Error writing to lock file %s (%s).\n");
   }
   if (unlink(_list.c_str()) == 0) return true;
   Warning("FILEIO: Cannot unlink lock file %s (%s).\n", _list.c_str(), Err_ErrString());
   return false;
}

// Renames a finished file over the list, so that IsStillListed, which reads without the Multilock,
// finds no half-written one. The scratch name is the same for every process, so callers hold the
// Multilock. `writeFailure` needs two %s, for the path and the error.
bool LockedFile::SaveReaders(Readers const& readers, char const* writeFailure) const {
   std::string const scratch = _path + ".TMP";
   // A scratch file left by a save that broke off would make O_EXCL fail.
   unlink(scratch.c_str());
   Descriptor const file(open(scratch.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0444));
   if (!file.IsOpen()) {
      Warning("FILEIO: Cannot create new lock file %s (%s).\n", scratch.c_str(), Err_ErrString());
      return false;
   }
   std::string const text = ToText(readers);
   if (int const error = WriteAll(file.Get(), text.data(), int(text.size()))) {
      Warning(writeFailure, scratch.c_str(), Err_Errno2String(error));
      return false;
   }
   if (rename(scratch.c_str(), _list.c_str()) == 0) return true;
   Warning("FILEIO: Cannot rename lock file %s to %s (%s).\n", scratch.c_str(), _list.c_str(),
           Err_ErrString());
   return false;
}

}
