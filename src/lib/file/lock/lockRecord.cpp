/*
 * Converts the holder of a lock to and from its line in a lock file, and keeps the process id that
 * may replace our own in new records.
 */
#include "lib/file/lock/lockRecord.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>

#include <tavrik/lib/hostInfo.h>

namespace Tavrik::Lib {

namespace {

int32_t sSharedProcessId = 0;

std::string_view SkipBlanks(std::string_view text) {
   // For text that is all blanks, the search gives npos, which min cuts down to the full length:
   // the result is empty.
   text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
   return text;
}

}

void SetSharedProcessId(int32_t process) {
   sSharedProcessId = process;
}

bool HasSharedProcessId() {
   return sSharedProcessId > 0;
}

LockRecord LockRecord::Own(bool local) {
   char const* const host = local ? nullptr : Hostinfo_NameGet();
   return {HasSharedProcessId() ? sSharedProcessId : getpid(), host ? host : ""};
}

std::optional<LockRecord> LockRecord::Parse(std::string_view text) {
   std::string_view line = SkipBlanks(text.substr(0, text.find('\n')));
   LockRecord record = {-1, ""};
   auto const [end, error] =
      std::from_chars(line.data(), line.data() + line.size(), record.process);
   // A number that doesn't fit, such as 99999999999, gives another error and leaves the -1 set
   // above.
   if (error == std::errc::invalid_argument) return std::nullopt;

   line = SkipBlanks(line.substr(end - line.data()));
   record.host = line.substr(0, std::min(line.find_first_of(" \t\r\n"), line.size()));
   return record;
}

std::string LockRecord::ToLine() const {
   char number[16];
   std::snprintf(number, sizeof number, "%10d", process);
   return number + (host.empty() ? "" : " " + host) + "\n";
}

}
