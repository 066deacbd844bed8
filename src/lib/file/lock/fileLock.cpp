#include <tavrik/lib/fileLock.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <memory>
#include <mutex>

#include <tavrik/finally.h>
#include <tavrik/lib/config.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/str.h>

#include "lib/file/directory.h"
#include "lib/file/lock/lockToken.h"
#include "lib/file/lock/lockedFile.h"
#include "lib/file/lock/ownRecords.h"
#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"

using Tavrik::System::Descriptor;

namespace Tavrik::Lib {

namespace {

bool sUseAdvisoryLocks = false;

// A lock that this process holds.
struct HeldLock {
   std::string givenPath;
   bool readOnly;
   std::unique_ptr<LockedFile> file;
   bool covered = false;                // by our own writer lock
   Descriptor advisory = Descriptor();  // open: an advisory lock
   pid_t process = getpid();            // a forked child must not release its parent's
   uint32_t token = 0;                  // of an open file
   bool left = false;                   // the file is closed, but its release has failed

   bool Release() const { return covered || advisory.IsOpen() || file->Unlock(readOnly); }
};

class HeldLocks {
public:
   static HeldLocks& Get() {
      static HeldLocks& locks = *new HeldLocks;
      return locks;
   }

   void Add(HeldLock lock) {
      std::lock_guard const guard(_mutex);
      _locks.push_back(std::move(lock));
   }

   template <class Predicate>
   std::optional<HeldLock> Take(Predicate matches) {
      std::lock_guard const guard(_mutex);
      auto const lock = std::find_if(_locks.begin(), _locks.end(), [&](HeldLock const& lock) {
         return lock.process == getpid() && matches(lock);
      });
      if (lock == _locks.end()) return std::nullopt;
      std::optional<HeldLock> taken = std::move(*lock);
      _locks.erase(lock);
      return taken;
   }

private:
   std::mutex _mutex;
   std::vector<HeldLock> _locks;
};

// Null, after a warning, when the full path can't be told.
std::unique_ptr<LockedFile> FindFile(char const* path) {
   char fullPath[PATH_MAX];
   if (!FileLock_LockFilePrefix(path, fullPath, sizeof fullPath)) return nullptr;
   std::string const directory(fullPath, File_FindLastSlash(fullPath) + 1);
   bool const local =
      !File_IsRemote(directory.c_str()) && !Preference_GetBool(false, "fake.diskremote");
   return std::make_unique<LockedFile>(fullPath, local);
}

void RepeatFailedReleases() {
   std::vector<HeldLock> left;
   while (auto lock = HeldLocks::Get().Take([](HeldLock const& held) { return held.left; }))
      left.push_back(std::move(*lock));
   for (HeldLock& lock : left)
      if (!lock.file->RepeatUnlock()) HeldLocks::Get().Add(std::move(lock));
}

bool IsStillAt(char const* path, Descriptor const& file) {
   struct stat opened, present;
   return fstat(file.Get(), &opened) == 0 && stat(path, &present) == 0 &&
          opened.st_dev == present.st_dev && opened.st_ino == present.st_ino;
}

LockResult LockAdvisory(char const* path, bool readOnly, Descriptor* holder) {
   Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
   if (!file.IsOpen()) {
      Warning("FILEIO: Cannot open %s for locking (%s).\n", path, Err_ErrString());
      return kLockError;
   }
   if (flock(file.Get(), (readOnly ? LOCK_SH : LOCK_EX) | LOCK_NB) != 0) {
      if (errno == EWOULDBLOCK) return kLockBusy;
      Warning("FILEIO: Cannot lock %s (%s).\n", path, Err_ErrString());
      return kLockError;
   }
   // Somebody has saved the file since, and holds the lock of the new one or has just let go.
   if (!IsStillAt(path, file)) return kLockBusy;
   *holder = std::move(file);
   return kLocked;
}

LockResult Lock(char const* path, bool readOnly, uint32_t token) {
   RepeatFailedReleases();
   HeldLock lock = {.givenPath = path ? path : "", .readOnly = readOnly, .file = FindFile(path)};
   if (!lock.file) return kLockError;
   LockResult const result = sUseAdvisoryLocks
                                ? LockAdvisory(lock.file->Path().c_str(), readOnly, &lock.advisory)
                                : lock.file->Lock(readOnly, &lock.covered);
   if (result != kLocked) return result;
   lock.token = token;
   HeldLocks::Get().Add(std::move(lock));
   return kLocked;
}

// The scratch file of an update whose lock file this is, or nothing.
std::string_view ScratchFileOf(std::string_view lockFile) {
   std::string_view constexpr kMark = ".TMPREDO_", kSuffix = ".WRITELOCK";
   size_t constexpr kRandomLength = 6;
   if (!lockFile.ends_with(kSuffix)) return {};
   lockFile.remove_suffix(kSuffix.size());
   size_t const mark = lockFile.rfind(kMark);
   bool const matches =
      mark != lockFile.npos && lockFile.size() - mark == kMark.size() + kRandomLength;
   return matches ? lockFile : std::string_view();
}

}

uint32_t TakeLock(char const* path, bool readOnly) {
   static constinit std::atomic<uint32_t> lastToken = 0;
   uint32_t token = ++lastToken;
   if (token == 0) token = ++lastToken;
   return Lock(path, readOnly, token) == kLocked ? token : 0;
}

bool ReleaseLock(uint32_t token) {
   if (token == 0) return true;
   Finally keepError([error = errno] { errno = error; });
   auto lock = HeldLocks::Get().Take([=](HeldLock const& held) { return held.token == token; });
   if (!lock || lock->Release() || !lock->file->IsStillListed(lock->readOnly)) return true;
   lock->left = lock->readOnly;
   if (lock->left) HeldLocks::Get().Add(std::move(*lock));
   return false;
}

}

using namespace Tavrik::Lib;

void FileLock_Init(Bool useAdvisoryLocks, int32_t processId, int32_t) {
   sUseAdvisoryLocks = useAdvisoryLocks;
   SetSharedProcessId(processId);
}

int FileLock_Lock(char const* path, Bool readOnly) {
   return Lock(path, readOnly, 0);
}

int FileLock_Unlock(char const* path, Bool readOnly) {
   auto const file = FindFile(path);
   auto take = [=](auto isSame) {
      return HeldLocks::Get().Take([=](HeldLock const& held) {
         return held.token == 0 && held.readOnly == readOnly && isSame(held);
      });
   };
   auto lock = take([&](auto& held) { return file && held.file->Path() == file->Path(); });
   // The working directory may have changed, or a link may have come.
   if (!lock) lock = take([&](auto& held) { return held.givenPath == path; });
   if (lock) return lock->Release();
   if (!file) return -1;
   if (!sUseAdvisoryLocks) return file->Unlock(readOnly);
   Warning("FILEIO: Cannot unlock %s (%s).\n", path, Err_Errno2String(ENOLCK));
   return -1;
}

int FileLock_LockGeneric(char const* prefix, char const* suffix, char const* scratchBase,
                         Bool local, Bool privileged) {
   LockFileTurn const turn(prefix);
   std::optional<RootRights> rights;
   if (privileged) rights.emplace();
   return CreateLockFile(prefix, suffix, scratchBase, local);
}

Bool FileLock_UnlockGeneric(char const* prefix, char const* suffix, Bool privileged) {
   if (std::strlen(prefix) + std::strlen(suffix) >= PATH_MAX - 1) {
      Warning("FILEIO: Lock filename too long: %s%s.\n", prefix, suffix);
      return false;
   }
   std::optional<RootRights> rights;
   if (privileged) rights.emplace();
   return RemoveLockFile(prefix, suffix);
}

Bool FileLock_LockFilePrefix(char const* path, char* buffer, size_t size) {
   HeapText const fullPath(File_FullPath(path));
   if (fullPath && Str_Snprintf(buffer, size, "%s", fullPath.get()) >= 0) return true;
   Warning("FILEIO: Cannot resolve full path for %s.\n", path);
   return false;
}

void FileLock_CleanTempRedoDir(char const* directory) {
   Descriptor const open = OpenDirectory(AT_FDCWD, directory);
   std::vector<std::string> names;
   if (!open.IsOpen() || !ReadDirectory(open.Get(), &names) || File_IsRemote(directory)) return;

   LockRecord const own = LockRecord::Own(true);
   for (std::string const& name : names) {
      std::string const scratchFile(ScratchFileOf(name));
      if (scratchFile.empty()) continue;
      std::string const lockFile = std::string(directory) + "/" + name;
      auto const record = ReadLockRecord(lockFile);
      if (!record || IsHolding(*record, own, lockFile)) continue;
      unlinkat(open.Get(), scratchFile.c_str(), 0);
      unlinkat(open.Get(), name.c_str(), 0);
   }
}
