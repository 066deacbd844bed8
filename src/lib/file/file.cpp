#include <tavrik/lib/file.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <string>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/timeUtil.h>

#include "lib/file/fileCopy.h"
#include "lib/misc/heapText.h"
#include "posix/descriptor.h"
#include "posix/file/permissions.h"
#include "system/file/ownedFile.h"

using Tavrik::Finally;
using Tavrik::System::Descriptor;
using Tavrik::System::Permissions;

namespace {

bool HasType(char const* path, mode_t type) {
   struct stat status;
   return stat(path, &status) == 0 && (status.st_mode & S_IFMT) == type;
}

bool IsOwnGroup(gid_t group) {
   if (group == getegid()) return true;
   std::vector<gid_t> groups(std::max(getgroups(0, nullptr), 0));
   if (getgroups(groups.size(), groups.data()) < 0) {
      Warning("FileIsGroupMember: Couldn't getgroups\n");
      return false;
   }
   return std::find(groups.begin(), groups.end(), group) != groups.end();
}

// Empty when it cannot be read.
std::string LinkTarget(std::string const& link) {
   char target[PATH_MAX];
   ssize_t const length = readlink(link.c_str(), target, sizeof target);
   if (length <= 0 || length == sizeof target) return {};
   std::string const text(target, length);
   if (File_IsFullPath(text.c_str())) return text;
   return link.substr(0, link.rfind('/') + 1) + text;
}

}

Bool File_Exists(char const* path) {
   return FileIO_Access(path, FileIOCanFind) == FileIOSuccess;
}

Bool File_IsFile(char const* path) {
   return HasType(path, S_IFREG);
}

Bool File_IsDirectory(char const* path) {
   return HasType(path, S_IFDIR);
}

Bool File_IsSymLink(char const* path) {
   struct stat status;
   return lstat(path, &status) == 0 && S_ISLNK(status.st_mode);
}

Bool File_IsWritableDir(char const* path) {
   struct stat status;
   if (stat(path, &status) != 0 || !S_ISDIR(status.st_mode)) return false;
   uid_t const user = geteuid();
   if (user == 0) return true;

   mode_t needed = S_IWOTH | S_IXOTH;
   if (user == status.st_uid) {
      needed = S_IWUSR | S_IXUSR;
   } else if (IsOwnGroup(status.st_gid)) {
      needed = S_IWGRP | S_IXGRP;
   }
   return (status.st_mode & needed) == needed;
}

int64_t File_GetSize(char const* path) {
   FileIODescriptor file;
   // Non-blocking: a pipe without a writer must not hold up the caller.
   int constexpr kFlags = FileIORead | FileIONonBlocking;
   if (FileIO_Open(&file, path, kFlags, FileIOOpenExisting) != FileIOSuccess) return -1;
   int64_t const size = FileIO_GetSize(&file);
   FileIO_Close(&file);
   return size;
}

int64_t File_GetSizeAlternate(char const* path) {
   return File_GetSize(path);
}

int64_t File_GetSizeByPath(char const* path) {
   return FileIO_GetSizeByPath(path);
}

int64_t File_GetModTime(char const* path) {
   struct stat status;
   return stat(path, &status) == 0 ? status.st_mtime : -1;
}

char* File_GetModTimeString(char const* path) {
   int64_t const time = File_GetModTime(path);
   return time == -1 ? nullptr : TimeUtil_GetTimeFormat(time);
}

int File_Unlink(char const* path) {
   struct stat status;
   if (lstat(path, &status) != 0) return -1;
   if (S_ISLNK(status.st_mode)) {
      std::string const target = LinkTarget(path);
      if (unlink(target.c_str()) != 0 && errno != ENOENT) {
         Log("File_Unlink: unlink file: %s pointed to by %s failed. Error code %s (%d)",
             target.c_str(), path, Err_ErrString(), errno);
         return -1;
      }
   }
   if (unlink(path) != 0) {
      Log("File_Unlink: unlink file: %s failed. Error code %s (%d)", path, Err_ErrString(), errno);
      return -1;
   }
   return 0;
}

int File_UnlinkIfExists(char const* path) {
   struct stat status;
   if (lstat(path, &status) != 0 && errno == ENOENT) return 0;
   return File_Unlink(path);
}

// An open file may lose its name at once on this platform.
int File_UnlinkDelayed(char const* path) {
   return File_Unlink(path);
}

// Whoever could use the destination still can. What it may run as was not granted to this content.
static bool KeepPermissions(char const* destination, char const* source, int original, int copy) {
   Permissions permissions;
   if (permissions.Read(destination)) {
      permissions.DropSetIds();
      return permissions.HandOver(copy);
   }
   if (errno != ENOENT) return false;
   Tavrik::System::CopyPermissions(source, original, copy);
   return true;
}

// What is at the destination stays until the copy is whole and on the disk.
static bool CopyBesideAndReplace(char const* source, char const* destination) {
   if (File_IsSameFile(source, destination)) return false;  // seen through two mounts
   Tavrik::System::OwnedFile original;
   if (!Tavrik::Lib::OpenToCopy(&original, source)) return false;
   std::string const path = destination;
   size_t const slash = path.rfind('/');
   std::string const directory = slash == path.npos ? "." : path.substr(0, slash);
   char* name;
   Descriptor const copy(File_MakeTempEx(directory.c_str(), ".moved", &name));
   if (!copy.IsOpen()) return false;
   Tavrik::Lib::HeapText const ownedName(name);
   FileIODescriptor target = FileIO_CreateFDPosix(copy.Get(), O_RDWR);
   if (File_CopyFromFdToFd(&original, &target) &&
       KeepPermissions(destination, source, original.posix, copy.Get()) && fsync(copy.Get()) == 0 &&
       rename(name, destination) == 0) {
      return true;
   }
   Finally keepError([error = errno] { errno = error; });
   unlink(name);
   return false;
}

Bool File_Rename(char const* oldPath, char const* newPath) {
   if (rename(oldPath, newPath) == 0) return true;
   bool const canReplace = (errno == EXDEV || errno == ENOSPC || errno == EDQUOT) &&
                           (File_IsFile(newPath) || !File_Exists(newPath));
   if (!File_IsFile(oldPath)) return false;
   bool const copied = canReplace ? CopyBesideAndReplace(oldPath, newPath)
                                  : File_CopyFromNameToName(oldPath, newPath, FileOverwrite);
   // Only the old name goes: what a link points to was never moved.
   return copied && unlink(oldPath) == 0;
}

Bool File_Replace(char const* oldPath, char const* newPath) {
   Permissions permissions;
   // What all may do with a device, they may not do with a file.
   bool const isAlike = File_IsFile(oldPath) || !File_IsFile(newPath);
   if (isAlike && File_Exists(oldPath) &&
       !(permissions.Read(oldPath) && permissions.GiveTo(newPath))) {
      Finally keepError([error = errno] { errno = error; });
      Msg_Append(
         "@&!*@*@(msg.filePosix.replaceChmodFailed)Failed to duplicate file permissions from "
         "\"%s\" to \"%s\": %s\n",
         oldPath, newPath, Err_ErrString());
      return false;
   }
   if (rename(newPath, oldPath) != 0) {
      Finally keepError([error = errno] { errno = error; });
      Msg_Append(
         "@&!*@*@(msg.filePosix.replaceRenameFailed)Failed to rename \"%s\" to \"%s\": %s\n",
         newPath, oldPath, Err_ErrString());
      return false;
   }
   return true;
}
