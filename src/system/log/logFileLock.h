#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <utility>

#include "posix/descriptor.h"

namespace Tavrik::System {

// An open log file, and the lock that tells other processes to leave it alone: whoever writes to a
// log file, compresses or deletes it has the lock.
class LogFileLock {
public:
   // Of an old file. None while another process has it, nor for what isn't a file.
   static std::optional<LogFileLock> TakeOver(std::string const& path);

   LogFileLock() = default;
   explicit LogFileLock(Descriptor file) : _file(std::move(file)) {}

   // False when another process has the lock. Where nobody can have one, we do without.
   bool Take();
   // True when somebody has removed or renamed the file that was at `path`.
   bool HasLostItsName(std::string const& path) const;
   // Another descriptor of the file, with the same lock.
   LogFileLock Share() const;
   // A descriptor without the lock, or none elsewhere. When the server has forgotten its client, as
   // after a long outage, nothing can be written any more through one that had the lock.
   Descriptor OpenAnewOnNfs() const;
   // False where an open file's size may come late, as from some servers, a virtual machine's host
   // and mounted storage. Who appends there writes over what he wrote before.
   bool HasReliableSize() const;
   // For all that share it. Closing isn't enough, since the child of a fork has the descriptor too.
   // Such a child only closes it.
   void Release();

   Descriptor const& GetFile() const { return _file; }
   // For the caller to close. It keeps the lock until then.
   int ReleaseFile() { return _file.Release(); }

private:
   Descriptor _file;
   pid_t _process = 0;  // that asked for the lock, if any did
};

}
