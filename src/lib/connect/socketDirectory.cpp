#include "lib/connect/socketDirectory.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "lib/connect/runDirectory.h"
#include "lib/file/directory.h"
#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"

using Tavrik::System::Descriptor;
using Tavrik::System::Guard;

namespace Tavrik::Connect {

namespace {

constexpr mode_t kOpenMode = 0755, kPrivateMode = 0700;

struct Registration {
   System::NativeMutex lock;
   int count = 0;
   Descriptor directory;  // locked, which tells others that this process is alive
};

Registration& TheRegistration() {
   static auto& registration = *new Registration;
   return registration;
}

// The set-group-id bit may be inherited.
bool HasMode(struct stat const& status, mode_t mode) {
   return (status.st_mode & ALLPERMS & ~S_ISGID) == mode;
}

bool FailToMake(char const* path) {
   Warning("Cannot make directory %s: %s\n", path, Err_ErrString());
   return false;
}

bool CreateRunDirectory(char const* path) {
   Lib::RootRights const root;
   struct stat status;
   if (stat(path, &status) == 0) {
      if (HasMode(status, kOpenMode)) return true;
   } else if (mkdir(path, kOpenMode) != 0 && errno != EEXIST) {
      return FailToMake(path);
   }
   if (chmod(path, kOpenMode) == 0) return true;
   Warning("Cannot change mode of %s to 0%o: %s\n", path, kOpenMode, Err_ErrString());
   return false;
}

bool GiveToRealUser(char const* path) {
   struct stat status;
   if (lstat(path, &status) != 0) return false;
   // Services that needn't call this may be ended when they do.
   return (status.st_uid == getuid() && status.st_gid == getgid()) ||
          lchown(path, getuid(), getgid()) == 0;
}

bool CnxCreateUserProtectedDir(char const* path) {
   Lib::RootRights const root;
   struct stat status;
   if (mkdir(path, kPrivateMode) == 0) {
      if (chmod(path, kPrivateMode) == 0 && GiveToRealUser(path)) return true;
      Log("CnxCreateUserProtectedDir: Unable to chown \"%s\": %s.\n", path, Err_ErrString());
   } else if (errno != EEXIST) {
      Log("CnxCreateUserProtectedDir: Unable to create directory \"%s\": %s.\n", path,
          Err_ErrString());
   } else if (lstat(path, &status) != 0) {
      Log("CnxCreateUserProtectedDir: Unable to retrieve the attributes of file \"%s\": %s.\n",
          path, Err_ErrString());
   } else if (S_ISDIR(status.st_mode) && status.st_uid == getuid() &&
              HasMode(status, kPrivateMode)) {
      return true;
   } else {
      Log(
         "CnxCreateUserProtectedDir: File \"%s\" has attributes that are incompatible with this "
         "application. Please delete or rename the file.\n",
         path);
   }
   return false;
}

bool CreateSocketDirectory(RunDirectory const& run, std::string const& path) {
   if (!CreateRunDirectory(run.Path().c_str())) return false;
   if (!CnxCreateUserProtectedDir(run.UserDirectory().c_str())) {
      Warning("Cnx_CreateSocketDir: Failed to create user socket dir.\n");
      return false;
   }
   if (!CnxRemoveDirectory(path)) return false;
   return mkdir(path.c_str(), kOpenMode) == 0 || FailToMake(path.c_str());
}

}

bool CnxRemoveDirectory(std::string const& path) {
   Lib::RootRights const root;
   auto const entry = RunDirectory().Find(path);
   Descriptor directory;
   if (entry) directory = Lib::OpenDirectory(entry->parent.Get(), entry->name.c_str());
   std::vector<std::string> names;
   if (!directory.IsOpen() || !Lib::ReadDirectory(directory.Get(), &names)) {
      if (errno == ENOENT) return true;
      Warning("Cannot open directory %s: %s\n", path.c_str(),
              errno == EXDEV ? "Not in the run directory" : Err_ErrString());
      return false;
   }
   bool isEmptied = true;
   for (std::string const& name : names) {
      if (unlinkat(directory.Get(), name.c_str(), 0) == 0) continue;
      Warning("Cannot unlink %s/%s: %s\n", path.c_str(), name.c_str(), Err_ErrString());
      isEmptied = false;
   }
   if (unlinkat(entry->parent.Get(), entry->name.c_str(), AT_REMOVEDIR) == 0) return isEmptied;
   Warning("Cannot rmdir %s: %s\n", path.c_str(), Err_ErrString());
   return false;
}

}

using namespace Tavrik::Connect;

char* Cnx_CreateSocketDir(char const* prefix) {
   RunDirectory const run;
   std::string const path = run.SocketDirectory(prefix);
   return CreateSocketDirectory(run, path) ? Tavrik::Lib::NewText(path) : nullptr;
}

Bool Cnx_RemoveSocketDir(char const* prefix) {
   return CnxRemoveDirectory(RunDirectory().SocketDirectory(prefix));
}

Bool Cnx_ListenInit(int id) {
   Registration& registration = TheRegistration();
   Guard guard(registration.lock);
   if (registration.count == 0) {
      RunDirectory::SetListenerId(id != 0 ? id : getpid());
      Tavrik::Lib::HeapText const path(Cnx_CreateSocketDir(nullptr));
      if (!path) return false;
      registration.directory = Tavrik::Lib::OpenDirectory(AT_FDCWD, path.get());
      Tavrik::System::TryLock(registration.directory);
   }
   ++registration.count;
   return true;
}

Bool Cnx_ListenExit() {
   Registration& registration = TheRegistration();
   Guard guard(registration.lock);
   if (registration.count == 0 || --registration.count > 0) return true;
   Descriptor const lockedUntilGone = std::move(registration.directory);
   if (Cnx_RemoveSocketDir(nullptr)) return true;
   Warning("Couldnt remove socket directory\n");
   return false;
}
