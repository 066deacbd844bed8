#pragma once

#include <sys/types.h>

#include <compare>
#include <string>

namespace Tavrik::Lib {

// A lock file of this process, however its path is written. A forked child has none.
struct LockFilePlace {
   explicit LockFilePlace(std::string const& path);
   auto operator<=>(LockFilePlace const&) const = default;

   pid_t process;
   dev_t device = 0;
   ino_t directory = 0;
   std::string name;
};

// How many records of this process stand in a lock file. The file alone can't tell: a crashed
// predecessor may have had our process id, as is usual in containers.
int CountOwnRecords(std::string const& lockFile);
void AddOwnRecord(std::string const& lockFile);
void RemoveOwnRecord(std::string const& lockFile);

// While it lives, no other thread of the process works on the locks of the same file.
class LockFileTurn {
public:
   explicit LockFileTurn(std::string const& path);
   ~LockFileTurn();
   LockFileTurn(LockFileTurn const&) = delete;
   LockFileTurn& operator=(LockFileTurn const&) = delete;

private:
   LockFilePlace const _place;
};

}
