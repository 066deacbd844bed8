#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

#include "posix/descriptor.h"

namespace Tavrik::System {

// An open log file, and the lock that tells other processes to leave it alone: whoever writes to a
// log file, compresses or deletes it has the lock.
class LogFileLock {
public:
   // Of an old file. None while another process has it, nor for what isn't a file.
   static std::optional<LogFileLock> TakeOver(std::string const& path);

   LogFileLock() = default;
   explicit LogFileLock(Descriptor file);

   // False when another process has the lock. Where nobody can have one, we do without.
   bool Take() const;
   // True when somebody has removed or renamed the file that was at `path`.
   bool HasLostItsName(std::string const& path) const;
   // Another descriptor of the file, with the same lock.
   Descriptor Share() const;
   // For all that share it. Closing isn't enough, since the child of a fork has the descriptor too.
   // Such a child only closes it.
   void Release();

   Descriptor const& GetFile() const { return _file; }

private:
   Descriptor _file;
   pid_t _process = 0;
};

}
