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

// The line about the file's mount, empty where there is no such line. None, with errno, where the
// lines can't be read.
std::optional<std::string> FindMount(struct stat const& file) {
   Descriptor const list(open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC));
   if (!list.IsOpen()) return {};
   std::string mounts;
   char buffer[4096];
   for (ssize_t count; (count = read(list.Get(), buffer, sizeof buffer)) > 0;)
      mounts.append(buffer, count);
   size_t const start = mounts.find(" " + std::to_string(major(file.st_dev)) + ":" +
                                    std::to_string(minor(file.st_dev)) + " ");
   if (start == mounts.npos) return "";
   return mounts.substr(start, mounts.find('\n', start) - start);
}

bool Has(std::string const& text, char const* part) {
   return text.find(part) != text.npos;
}

// NFS before version 4 leaves the locks to another service, unless the host keeps them itself.
// Where a firewall hides that service, whoever asks it waits for ever.
bool NeedsLockService(Descriptor const& file) {
   struct stat info;
   if (!IsOnNfs(file.Get()) || fstat(file.Get(), &info) != 0) return false;
   auto const mount = FindMount(info);
   // In doubt we ask for a lock, but a passing shortage must not lead to waiting for ever.
   if (!mount && (errno == EMFILE || errno == ENFILE)) throw SystemException(errno);
   return mount && Has(*mount, " - nfs ") && !Has(*mount, ",local_lock=all") &&
          !Has(*mount, ",local_lock=posix");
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
   return IsOnNfs(_file.Get()) ? OpenAnew(_file.Get(), O_WRONLY) : Descriptor();
}

bool LogFileLock::HasReliableSize() const {
   if (IsOnNfs(_file.Get())) return true;
   struct stat info;
   if (IsServed(_file.Get()) || fstat(_file.Get(), &info) != 0) return false;
   if (major(info.st_dev) != 0) return true;  // on a disk
   // A virtual machine's shared folder tells the type of what it is on.
   auto const mount = FindMount(info);
   return mount && !Has(*mount, " - 9p ");
}

void LogFileLock::Release() {
   struct flock lock = Request(F_UNLCK);
   if (_process == getpid()) fcntl(_file.Get(), F_OFD_SETLK, &lock);
   _file.Reset();
}

}
