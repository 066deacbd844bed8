#include "system/log/logFileLock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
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

std::string ReadMounts() {
   Descriptor const file(open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC));
   // In doubt we ask for a lock, but a passing shortage must not lead to waiting for ever.
   if (!file.IsOpen() && (errno == EMFILE || errno == ENFILE)) throw SystemException(errno);
   std::string text;
   char buffer[4096];
   for (ssize_t count; (count = read(file.Get(), buffer, sizeof buffer)) > 0;)
      text.append(buffer, count);
   return text;
}

// NFS before version 4 leaves the locks to another service, unless the host keeps them itself.
// Where a firewall hides that service, whoever asks it waits for ever.
bool NeedsLockService(Descriptor const& file) {
   struct stat info;
   if (!IsOnNfs(file.Get()) || fstat(file.Get(), &info) != 0) return false;
   std::string const device =
      " " + std::to_string(major(info.st_dev)) + ":" + std::to_string(minor(info.st_dev)) + " ";
   std::string const mounts = ReadMounts();
   size_t const start = mounts.find(device);
   if (start == mounts.npos) return false;
   std::string const mount = mounts.substr(start, mounts.find('\n', start) - start);
   bool const isLocal =
      mount.find(",local_lock=all") != mount.npos || mount.find(",local_lock=posix") != mount.npos;
   return mount.find(" - nfs ") != mount.npos && !isLocal;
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

// Whoever may only read a file can't have this lock. He can have another that keeps us from taking
// it, but must not keep the file from being deleted.
bool LogFileLock::Take() {
   if (NeedsLockService(_file)) return true;  // nor does Release() ask it then
   _process = getpid();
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

LogFileLock LogFileLock::Share() const {
   LogFileLock other(Descriptor(fcntl(_file.Get(), F_DUPFD_CLOEXEC, 0)));
   if (!other._file.IsOpen()) throw SystemException(errno);
   other._process = _process;
   return other;
}

Descriptor LogFileLock::OpenAnewOnNfs() const {
   if (!IsOnNfs(_file.Get())) return Descriptor();
   std::string const path = "/proc/self/fd/" + std::to_string(_file.Get());
   return Descriptor(open(path.c_str(), O_WRONLY | O_LARGEFILE | O_CLOEXEC));
}

void LogFileLock::Release() {
   struct flock lock = Request(F_UNLCK);
   if (_process == getpid()) fcntl(_file.Get(), F_OFD_SETLK, &lock);
   _file.Reset();
}

}
