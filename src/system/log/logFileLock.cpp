#include "system/log/logFileLock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

namespace {

// Of one byte, far behind the end: in some network directories nobody can read what is locked.
struct flock Request(short type) {
   return {.l_type = type, .l_whence = SEEK_SET, .l_start = off_t(1) << 62, .l_len = 1};
}

}

std::optional<LogFileLock> LogFileLock::TakeOver(std::string const& path) {
   int constexpr kFlags = O_NOFOLLOW | O_NONBLOCK | O_LARGEFILE | O_CLOEXEC;
   Descriptor file(open(path.c_str(), O_WRONLY | kFlags));
   if (!file.IsOpen() && errno == EACCES) file.Reset(open(path.c_str(), O_RDONLY | kFlags));
   // What is hidden from us is another user's, and likely to be long finished.
   if (!file.IsOpen() && errno != EACCES) return {};
   LogFileLock lock(std::move(file));
   if (!lock.Take() || lock.HasLostItsName(path)) return {};
   return lock;
}

LogFileLock::LogFileLock(Descriptor file) : _file(std::move(file)), _process(getpid()) {}

// Whoever may only read a file can't have this lock. He can have another that keeps us from taking
// it, but must not keep the file from being deleted.
bool LogFileLock::Take() const {
   for (int tries = 0; tries < 2; ++tries) {  // a writer may go between the two requests
      struct flock lock = Request(F_WRLCK);
      if (fcntl(_file.Get(), F_OFD_SETLK, &lock) == 0) return true;
      lock.l_type = F_RDLCK;
      bool const isKnown = fcntl(_file.Get(), F_OFD_GETLK, &lock) == 0;
      if (isKnown && lock.l_type == F_WRLCK) return false;
   }
   return true;
}

bool LogFileLock::HasLostItsName(std::string const& path) const {
   struct stat open, named;
   if (lstat(path.c_str(), &named) != 0) return errno == ENOENT;
   // The name may be another file's by now. Not every file system counts names.
   return fstat(_file.Get(), &open) == 0 && open.st_nlink == 0 && named.st_nlink > 0;
}

Descriptor LogFileLock::Share() const {
   Descriptor file(fcntl(_file.Get(), F_DUPFD_CLOEXEC, 0));
   if (!file.IsOpen()) throw SystemException(errno);
   return file;
}

void LogFileLock::Release() {
   struct flock lock = Request(F_UNLCK);
   if (_process == getpid()) fcntl(_file.Get(), F_OFD_SETLK, &lock);
   _file.Reset();
}

}
