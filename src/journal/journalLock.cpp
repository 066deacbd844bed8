#include "journal/journalLock.h"

#include <sys/stat.h>

#include <algorithm>
#include <ctime>

#include <tavrik/lib/fileLock.h>
#include <tavrik/system/clock.h>

#include "lib/file/lock/lockFile.h"

namespace Tavrik::Service {

namespace {

constexpr int64_t kPatienceMicroseconds = 5'000'000;
constexpr char kReaders[] = ".READLOCK";
constexpr useconds_t kShortestPause = 500, kLongestPause = 20'000;

time_t SystemStart() {
   timespec running;
   clock_gettime(CLOCK_BOOTTIME, &running);
   return time(nullptr) - running.tv_sec - 1;
}

// The process that such a file names is gone, whoever has its id by now.
bool RemoveIfOlderThanSystem(std::string const& name) {
   System::Descriptor const file = Lib::OpenLockFile(name);
   struct stat status;
   return file.IsOpen() && System::TryLock(file) && fstat(file.Get(), &status) == 0 &&
          status.st_mtime < SystemStart() && System::Stands(name, file) &&
          Lib::RemoveStaleLockFile(name);
}

}

JournalLock::JournalLock(std::string path, Mode mode) : _path(std::move(path)), _mode(mode) {
   // Another reader would date the list anew, and so keep the old record in it for ever.
   if (_mode == kRead) RemoveIfOlderThanSystem(_path + kReaders);
   _result = Try();
   int64_t const deadline = System::GetMonotonicTime() + kPatienceMicroseconds;
   for (useconds_t pause = kShortestPause;
        _result == kBusy && System::GetMonotonicTime() < deadline;
        pause = std::min(2 * pause, kLongestPause)) {
      usleep(pause);
      _result = Try();
   }
   if (_result == kHeld) return;

   bool removed = false;
   for (char const* suffix : {".MULTILOCK", ".WRITELOCK", kReaders})
      removed |= RemoveIfOlderThanSystem(_path + suffix);
   if (removed) _result = Try();
}

JournalLock::~JournalLock() {
   if (_result == kHeld) FileLock_Unlock(_path.c_str(), _mode == kRead);
}

JournalLock::Result JournalLock::Try() const {
   return Result(FileLock_Lock(_path.c_str(), _mode == kRead));
}

}
