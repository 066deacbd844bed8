/*
 * Creates, judges and removes lock files, each naming its holder in a record. CreateLockFile tries
 * to put a new file under the name, by a hard link where the file system supports it and directly
 * otherwise. If the name is taken, MakeWay asks whether the recorded holder still lives and
 * removes the file if not, after which the next turn tries again. Records of our own process can't
 * be judged by its id alone, so they are also counted through AddOwnRecord and RemoveOwnRecord.
 */
#include "lib/file/lock/lockFile.h"

#include <fcntl.h>
#include <signal.h>

#include <atomic>
#include <cerrno>
#include <cstdio>

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/file/fileSystemType.h"
#include "lib/file/lock/ownRecords.h"
#include "lib/misc/rootRights.h"

using Tavrik::System::Descriptor;
using Tavrik::System::WriteAll;

namespace Tavrik::Lib {

namespace {

// O_EXCL makes this fail with EEXIST when the name exists, even as a dangling link. Callers read
// errno to tell that case from real errors, so it has to outlast the logging.
Descriptor CreateForWriting(std::string const& name, mode_t mode) {
   Descriptor file(open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
   if (!file.IsOpen()) {
      Log("FILEIO: Failed to create new lock file %s (%s).\n", name.c_str(), Err_ErrString());
   }
   return file;
}

bool WriteRecord(std::string const& name, Descriptor const& file, LockRecord const& own) {
   std::string const line = own.ToLine();
   // WriteAll returns the error number, 0 for success, so the warning uses that and not errno.
   int const error = WriteAll(file.Get(), line.data(), int(line.size()));
   if (error == 0) return true;
   Warning("FILEIO: Failed to write to new lock file %s (%s).\n", name.c_str(),
           Err_Errno2String(error));
   return false;
}

// The lock file appears with its record in it.
LockResult CreateByLink(std::string const& name, std::string const& scratchBase,
                        LockRecord const& own) {
   char number[16];
   std::snprintf(number, sizeof number, ".t%05d", getpid());
   std::string const scratch = scratchBase + number;
   unlink(scratch.c_str());  // a crashed process with our id may have left it
   // The mode 0444 binds only later opens; this descriptor can still write the record.
   Descriptor const file = CreateForWriting(scratch, 0444);
   // Someone made the same scratch file just after the unlink. Busy lets the caller take another
   // turn.
   if (!file.IsOpen()) return errno == EEXIST ? kLockBusy : kLockError;

   LockResult result = kLockError;
   if (WriteRecord(scratch, file, own)) {
      // Unlike rename, link never replaces an existing file, so of several rivals just one gets
      // the name.
      if (link(scratch.c_str(), name.c_str()) == 0) {
         result = kLocked;
      } else if (errno == EEXIST) {
         result = kLockBusy;
      }
   }
   if (unlink(scratch.c_str()) != 0) {
      Warning("FILEIO: Failed to remove temporary lock file %s (%s).\n", scratch.c_str(),
              Err_ErrString());
   }
   return result;
}

// Others may see the file before its record is in it, and take it for stale: hence the last check.
LockResult CreateInPlace(std::string const& name, LockRecord const& own) {
   Descriptor const file = CreateForWriting(name, 0644);
   if (!file.IsOpen()) return errno == EEXIST ? kLockBusy : kLockError;
   // Someone else is already examining the new file, so we leave the decision to them and try
   // again.
   if (!TryLock(file)) return kLockBusy;
   if (!WriteRecord(name, file, own)) {
      // The name may refer to another process's file by now, which must not be removed.
      if (Stands(name, file)) unlink(name.c_str());
      return kLockError;
   }
   return Stands(name, file) ? kLocked : kLockBusy;
}

// Told once, not at every lock.
constinit std::atomic<uint32_t> sLastUnknownType = 0;

bool CanLinkBeside(std::string const& name) {
   size_t const slash = name.rfind('/');
   // Keeps the slash, so that "/x" gives "/" and not an empty name. A name without a slash gives
   // ".".
   std::string const directory = slash == name.npos ? "." : name.substr(0, slash + 1);
   FileSystemType const type(directory.c_str());
   if (!type.IsReadable()) {
      Log("FILEIO: Bad statfs for directory %s (%s).\n", directory.c_str(), Err_ErrString());
   } else if (!type.IsFamiliar() && sLastUnknownType.exchange(type.Number()) != type.Number()) {
      Warning("FILEIO: Unknown filesystem 0x%x for directory %s. Using non-linking locking.\n",
              type.Number(), directory.c_str());
   }
   return type.SupportsHardLinks();
}

enum class Holder {
   kHolding,
   kGone,
   kUnknown,  // errno says why
};

// The host comes first, since a process id means nothing on another machine. Our own id would
// always look alive, so our count of records decides instead, unless the id is shared: then
// another process may have written it, and only a signal can tell.
Holder Probe(LockRecord const& record, LockRecord const& own, std::string const& lockFile) {
   if (record.host != own.host) return Holder::kHolding;
   // Left by a predecessor, unless we know better.
   if (record == own && !HasSharedProcessId())
      return CountOwnRecords(lockFile) > 0 ? Holder::kHolding : Holder::kGone;
   if (record.process <= 0) return Holder::kGone;
   RootRights const rights;  // it may be another user's process
   // Signal 0 delivers nothing and only checks. ESRCH proves that the process is gone; after
   // another error, such as EPERM, it may well be alive.
   if (kill(record.process, 0) == 0) return Holder::kHolding;
   return errno == ESRCH ? Holder::kGone : Holder::kUnknown;
}

// What has become of the holder that an existing lock file names.
Holder FindHolder(std::string const& name, Descriptor const& file, LockRecord const& own) {
   errno = ENODATA;  // for an empty file
   auto const text = ReadLockFile(file);
   if (!text || text->empty()) {
      Warning("FILEIO: Failed to read line from lock file %s (%s).\n", name.c_str(),
              Err_ErrString());
      return Holder::kGone;
   }
   auto const record = LockRecord::Parse(*text);
   if (!record) {
      Warning("FILEIO: Badly formatted lock file %s.\n", name.c_str());
      return Holder::kGone;
   }
   // Also catches numbers too large for an id, which Parse turns into -1. As this comes before
   // Probe, such a record counts as gone whatever host it names.
   if (record->process <= 0) {
      Warning("FILEIO: Bad process ID in lock file %s.\n", name.c_str());
      return Holder::kGone;
   }
   Holder const holder = Probe(*record, own, name);
   if (holder == Holder::kUnknown) {
      Warning("FILEIO: Failed to kill(0) process %d (%s).\n", record->process, Err_ErrString());
   }
   return holder;
}

// Nothing when the way is free now.
std::optional<LockResult> MakeWay(std::string const& name, LockRecord const& own) {
   Descriptor const file = OpenLockFile(name);
   if (!file.IsOpen()) {
      // Saved before the warning, which may change errno. A file that vanished since our attempt
      // leaves the way free; other failures, such as a link in its place, are errors.
      bool const isGone = errno == ENOENT;
      Warning("FILEIO: Failed to open existing lock file %s (%s).\n", name.c_str(),
              Err_ErrString());
      if (isGone) return std::nullopt;
      return kLockError;
   }
   if (!TryLock(file)) return kLockBusy;
   Holder const holder = FindHolder(name, file, own);
   // A holder that can't be probed gives an error, and its lock file stays.
   if (holder != Holder::kGone) return holder == Holder::kHolding ? kLockBusy : kLockError;
   // If the name has moved on to another file, our verdict doesn't apply to that one. It is left
   // for the next turn to judge.
   if (Stands(name, file) && !RemoveStaleLockFile(name)) return kLockError;
   return std::nullopt;
}

}

Descriptor OpenLockFile(std::string const& name) {
   // O_NOFOLLOW refuses a link as the last part of the name, and O_NONBLOCK keeps a pipe under
   // that name from hanging the open.
   return Descriptor(open(name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
}

std::optional<std::string> ReadLockFile(Descriptor const& file) {
   std::string text(64 * 1024, '\0');
   ssize_t const length = TEMP_FAILURE_RETRY(pread(file.Get(), text.data(), text.size(), 0));
   // A full buffer may mean that more follows, so 65535 bytes are the most that gets through.
   if (length == ssize_t(text.size())) errno = EFBIG;
   if (length < 0 || length == ssize_t(text.size())) return std::nullopt;
   text.resize(length);
   return text;
}

std::optional<LockRecord> ReadLockRecord(std::string const& name) {
   Descriptor const file = OpenLockFile(name);
   auto const text = file.IsOpen() ? ReadLockFile(file) : std::nullopt;
   return text ? LockRecord::Parse(*text) : std::nullopt;
}

// Goes by name alone, so callers must first make sure that it still refers to the file they
// judged.
bool RemoveStaleLockFile(std::string const& name) {
   Log("FILEIO: Found a previous instance of lock file '%s'. It will be removed automatically.\n",
       name.c_str());
   if (unlink(name.c_str()) == 0) return true;
   Warning("FILEIO: Failed to remove stale lock file %s (%s).\n", name.c_str(), Err_ErrString());
   return false;
}

bool IsHolding(LockRecord const& record, LockRecord const& own, std::string const& lockFile) {
   // Doubt counts as holding, without the error or warning that MakeWay's path gives.
   return Probe(record, own, lockFile) != Holder::kGone;
}

LockResult CreateLockFile(std::string const& prefix, std::string const& suffix,
                          std::string const& scratchBase, bool local) {
   std::string const name = prefix + suffix;
   LockRecord const own = LockRecord::Own(local);
   // Without a host the record would look like a local one, and other machines would probe its
   // process id on their own.
   if (!local && own.host.empty()) {
      Warning(
         "FILEIO: This computer does not have a valid host name so it cannot create remote lock "
         "file %s\n",
         name.c_str());
      return kLockError;
   }

   bool const canLink = CanLinkBeside(name);
   // More turns than this: others are quicker.
   int constexpr kMaxTurns = 20;
   for (int turn = 0; turn < kMaxTurns; ++turn) {
      LockResult const created =
         canLink ? CreateByLink(name, scratchBase, own) : CreateInPlace(name, own);
      if (created == kLocked) AddOwnRecord(name);
      if (created != kLockBusy) return created;
      // A result here is final, even busy. Nothing means that the obstacle is gone and another
      // attempt is worthwhile.
      if (auto const result = MakeWay(name, own)) return *result;
   }
   return kLockBusy;
}

// Our own record is given up even if the unlink fails. The file left behind can then count as
// stale at our next lock, instead of blocking us for good.
bool RemoveLockFile(std::string const& prefix, std::string const& suffix) {
   std::string const name = prefix + suffix;
   bool const removed = unlink(name.c_str()) == 0;
   if (!removed) {
      Log("FILEIO: Cannot remove lock file %s (%s).\n", name.c_str(), Err_ErrString());
   }
   // Afterwards: until it is gone, the file must not look stale to our other threads.
   RemoveOwnRecord(name);
   return removed;
}

}
