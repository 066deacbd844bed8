#include <fcntl.h>
#include <mntent.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <climits>
#include <cstring>
#include <memory>
#include <string>

#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>

#include "lib/file/fileSystemType.h"
#include "lib/misc/heapText.h"

using Tavrik::Lib::FileSystemType;
using Tavrik::Lib::HeapText;
using Tavrik::Lib::NewText;

namespace {

struct EndMounts {
   void operator()(FILE* mounts) const { endmntent(mounts); }
};

// The device mounted there last, or null.
char* MountedDevice(std::string const& directory) {
   std::unique_ptr<FILE, EndMounts> mounts(setmntent("/etc/mtab", "re"));
   if (!mounts) mounts.reset(setmntent("/proc/self/mounts", "re"));
   if (!mounts) return nullptr;

   HeapText device;
   mntent entry;
   char buffer[4 * PATH_MAX];
   while (getmntent_r(mounts.get(), &entry, buffer, sizeof buffer)) {
      if (directory == entry.mnt_dir) device.reset(NewText(entry.mnt_fsname));
   }
   return device.release();
}

// Of the file system that holds the path, or will hold it.
bool GetFileSystem(char const* path, struct statvfs* result) {
   HeapText const fullPath(File_FullPath(path));
   if (!fullPath) return false;
   std::string place = fullPath.get();
   while (statvfs(place.c_str(), result) != 0) {
      if (errno != ENOENT || place == "/") return false;
      place.resize(place.rfind('/'));
      if (place.empty()) place = "/";
   }
   return true;
}

}

Bool File_IsRemote(char const* path) {
   FileSystemType const type(path);
   if (type.IsReadable()) return type.IsRemote();
   Log("File_IsRemote: statfs(%s) failed: %s\n", path, Err_ErrString());
   return true;
}

Bool File_OnQUFS(char const*) {
   return false;
}

char* File_GetUniqueFileSystemID(char const* path) {
   HeapText const resolved(realpath(path, nullptr));
   if (!resolved) return nullptr;
   std::string place = resolved.get();
   while (true) {
      if (char* device = MountedDevice(place)) return device;
      if (place == "/") return nullptr;
      place.resize(place.rfind('/'));
      if (place.empty()) place = "/";
   }
}

Bool File_IsSameFile(char const* path1, char const* path2) {
   if (std::strcmp(path1, path2) == 0) return true;
   struct stat file1, file2;
   if (stat(path1, &file1) != 0 || stat(path2, &file2) != 0) return false;
   if (file1.st_ino != file2.st_ino) return false;
   if (file1.st_dev == file2.st_dev) return true;

   // Only a network file system mounted twice has one name and two device numbers; local ones may
   // share a name ("tmpfs") and inode numbers.
   if (!File_IsRemote(path1) || !File_IsRemote(path2)) return false;
   HeapText const device1(File_GetUniqueFileSystemID(path1));
   HeapText const device2(File_GetUniqueFileSystemID(path2));
   return device1 && device2 && std::strcmp(device1.get(), device2.get()) == 0;
}

int64_t File_GetCapacity(char const* path) {
   struct statvfs system;
   if (GetFileSystem(path, &system)) return int64_t(system.f_frsize) * system.f_blocks;
   Warning("File_GetCapacity: Couldn't statfs\n");
   return -1;
}

int64_t File_GetFreeSpace(char const* path) {
   struct statvfs system;
   if (GetFileSystem(path, &system)) return int64_t(system.f_frsize) * system.f_bavail;
   Warning("File_GetFreeSpace: Couldn't statfs\n");
   return -1;
}

Bool File_SupportsFileSize(char const* path, uint64_t size) {
   if (size < uint64_t(1) << 31) return true;

   FileIODescriptor file;
   bool const isFile = File_IsFile(path);
   if (isFile && FileSystemType(path).SupportsEverySize()) return true;
   if (isFile && FileIO_Open(&file, path, FileIORead, FileIOOpenExisting) == FileIOSuccess) {
      bool const supported = FileIO_SupportsFileSize(&file, size);
      FileIO_Close(&file);
      return supported;
   }

   HeapText const fullPath(File_FullPath(path));
   if (!fullPath) return false;
   std::string const directory(fullPath.get(), File_FindLastSlash(fullPath.get()));
   if (FileSystemType(directory.empty() ? "/" : directory.c_str()).SupportsEverySize()) return true;

   char* probe;
   int const descriptor = File_MakeTemp((directory + "/.quBigFileTest").c_str(), &probe);
   if (descriptor == -1) return false;
   HeapText const probeName(probe);
   file = FileIO_CreateFDPosix(descriptor, O_RDWR);
   bool const supported = FileIO_SupportsFileSize(&file, size);
   FileIO_Close(&file);
   File_Unlink(probe);
   return supported;
}

Bool File_SupportsLargeFiles(char const* path) {
   return File_SupportsFileSize(path, uint64_t(4) << 30);
}
