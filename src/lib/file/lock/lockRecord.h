#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Tavrik::Lib {

// Who holds a lock: one line of a lock file.
struct LockRecord {
   int32_t process;
   std::string host;  // empty on local file systems

   // Ours. The host stays empty when it has no name.
   static LockRecord Own(bool local);
   // Reads the first line. None without a number; a number that no process can have gives -1.
   static std::optional<LockRecord> Parse(std::string_view text);
   std::string ToLine() const;

   bool operator==(LockRecord const&) const = default;
};

// A process id to write into all records instead of our own, shared with other processes. 0 or less
// means none.
void SetSharedProcessId(int32_t process);
bool HasSharedProcessId();

}
