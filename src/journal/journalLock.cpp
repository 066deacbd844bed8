#include "journal/journalLock.h"

#include <sys/stat.h>

#include <algorithm>
#include <ctime>

#include <tavrik/lib/file.h>
#include <tavrik/lib/fileLock.h>
#include <tavrik/system/clock.h>

#include "lib/file/lock/lockFile.h"

namespace Tavrik::Service {

namespace {

constexpr int64_t kPatienceMicroseconds = 5'000'000;
constexpr char kReaders[] = ".READLOCK", kTurn[] = ".MULTILOCK";
constexpr char const* kAllLocks[] = {kTurn, ".WRITELOCK", kReaders};
constexpr useconds_t kShortestPause = 500, kLongestPause = 20'000;

time_t SystemStart() {
   timespec running;
   clock_gettime(CLOCK_BOOTTIME, &running);
   return time(nullptr) - running.tv_sec - 1;
}

bool IsOlderThanSystem(System::Descriptor const& file) {
   struct stat status;
   return file.IsOpen() && fstat(file.Get(), &status) == 0 && status.st_mtime < SystemStart();
}

// The process that such a file names is gone, whoever has its id by now.
bool RemoveIfOlderThanSystem(std::string const& name) {
   System::Descriptor const file = Lib::OpenLockFile(name);
   return IsOlderThanSystem(file) && System::TryLock(file) && System::Stands(name, file) &&
          Lib::RemoveStaleLockFile(name);
}

// Another reader would date the list anew, and so keep the old record in it for ever. Whoever
// changes the list holds the other lock: without that we might remove a new list.
void RemoveOldReaders(std::string const& path) {
   std::string const list = path + kReaders;
   if (!IsOlderThanSystem(Lib::OpenLockFile(list))) return;
   RemoveIfOlderThanSystem(path + kTurn);
   bool const local = !File_IsRemote(path.substr(0, path.rfind('/') + 1).c_str());
   int64_t const deadline = System::GetMonotonicTime() + kPatienceMicroseconds;
   int turn;
   while ((turn = FileLock_LockGeneric(path.c_str(), kTurn, path.c_str(), local, false)) == 0 &&
          System::GetMonotonicTime() < deadline) {
      usleep(kShortestPause);
   }
   if (turn != 1) return;
   RemoveIfOlderThanSystem(list);
   FileLock_UnlockGeneric(path.c_str(), kTurn, false);
}

}

JournalLock::JournalLock(std::string path, Mode mode) : _path(std::move(path)), _mode(mode) {
   if (_mode == kRead) RemoveOldReaders(_path);
   bool const isBehindOldLock = std::ranges::any_of(kAllLocks, [&](char const* suffix) {
      return IsOlderThanSystem(Lib::OpenLockFile(_path + suffix));
   });
   _result = TryPatiently();
   if (_result == kHeld || !isBehindOldLock) return;
   for (char const* suffix : kAllLocks) RemoveIfOlderThanSystem(_path + suffix);
   // Others who waited for it may have removed it, and be quicker than we are.
   _result = TryPatiently();
}

JournalLock::~JournalLock() {
   if (_result == kHeld) FileLock_Unlock(_path.c_str(), _mode == kRead);
}

JournalLock::Result JournalLock::TryPatiently() const {
   int64_t const deadline = System::GetMonotonicTime() + kPatienceMicroseconds;
   for (useconds_t pause = kShortestPause;; pause = std::min(2 * pause, kLongestPause)) {
      auto const result = Result(FileLock_Lock(_path.c_str(), _mode == kRead));
      if (result != kBusy || System::GetMonotonicTime() >= deadline) return result;
      usleep(pause);
   }
}

}
