#pragma once

#include <optional>
#include <string>

#include "lib/file/lock/lockRecord.h"
#include "posix/descriptor.h"

namespace Tavrik::Lib {

enum LockResult {
   kLockError = -1,
   kLockBusy = 0,  // held by someone else
   kLocked = 1,
};

// Makes the lock file prefix + suffix, which holds our record, perhaps by way of a scratch file.
// One whose holder is gone gives way. One thread at a time for a prefix: see LockFileTurn.
LockResult CreateLockFile(std::string const& prefix, std::string const& suffix,
                          std::string const& scratchBase, bool local);
bool RemoveLockFile(std::string const& prefix, std::string const& suffix);

// For reading. Not open, with errno set, on failure: also for a link.
System::Descriptor OpenLockFile(std::string const& name);
// None, with errno set, on failure: also for more than any proper lock file holds.
std::optional<std::string> ReadLockFile(System::Descriptor const& file);

// The one record of a single lock file.
std::optional<LockRecord> ReadLockRecord(std::string const& name);

// False when it can't be removed.
bool RemoveStaleLockFile(std::string const& name);

// Whether a record in a lock file still counts. Those of other hosts always do, and so do
// those of processes that we may not signal.
bool IsHolding(LockRecord const& record, LockRecord const& own, std::string const& lockFile);

}
