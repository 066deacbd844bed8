#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>

#include "lib/file/directory.h"
#include "lib/misc/heapText.h"

using Tavrik::Lib::NewText;
using Tavrik::Lib::OpenDirectory;
using Tavrik::Lib::PanicMemAlloc;
using Tavrik::Lib::ReadDirectory;
using Tavrik::System::Descriptor;

namespace {

// Removes a tree through open directories, so that nobody can lead it elsewhere by a link. Neither
// descriptors nor stack grow with the tree's depth.
class TreeRemover {
public:
   // False when something is left.
   bool Run(char const* path);

private:
   struct Level {
      std::string name;
      dev_t device = 0;
      ino_t inode = 0;
      std::vector<std::string> directories;  // still to be removed
   };

   bool Enter(std::string const& name, Descriptor directory);
   bool Leave();
   void RemoveFile(std::string const& name);
   std::string PathOf(std::string const& name) const;

   Descriptor _current;
   std::vector<Level> _levels;  // down to the current directory
   bool _complete = true;
};

bool TreeRemover::Run(char const* path) {
   if (!Enter(path, OpenDirectory(AT_FDCWD, path))) return false;
   while (true) {
      auto& directories = _levels.back().directories;
      if (!directories.empty()) {
         std::string const name = std::move(directories.back());
         directories.pop_back();
         if (unlinkat(_current.Get(), name.c_str(), AT_REMOVEDIR) == 0) continue;
         if (!Enter(name, OpenDirectory(_current.Get(), name.c_str()))) _complete = false;
      } else if (_levels.size() == 1) {
         return rmdir(path) == 0 && _complete;
      } else if (!Leave()) {
         return false;
      }
   }
}

// Removes the directory's files and notes its sub-directories.
bool TreeRemover::Enter(std::string const& name, Descriptor directory) {
   struct stat status;
   std::vector<std::string> names;
   // Without the right to search it nothing in it could be removed, and there would be no way back.
   if (!directory.IsOpen() || fstatat(directory.Get(), "..", &status, 0) != 0 ||
       fstat(directory.Get(), &status) != 0 || !ReadDirectory(directory.Get(), &names)) {
      return false;
   }
   _levels.push_back({name, status.st_dev, status.st_ino, {}});
   _current = std::move(directory);
   for (std::string const& entry : names) RemoveFile(entry);
   return true;
}

bool TreeRemover::Leave() {
   std::string const name = std::move(_levels.back().name);
   _levels.pop_back();
   Descriptor parent = OpenDirectory(_current.Get(), "..");
   struct stat status;
   if (!parent.IsOpen() || fstat(parent.Get(), &status) != 0) return false;
   bool const wasMoved =
      status.st_dev != _levels.back().device || status.st_ino != _levels.back().inode;
   if (wasMoved) return false;
   _current = std::move(parent);
   if (unlinkat(_current.Get(), name.c_str(), AT_REMOVEDIR) != 0) _complete = false;
   return true;
}

// Keeps a directory for later.
void TreeRemover::RemoveFile(std::string const& name) {
   if (unlinkat(_current.Get(), name.c_str(), 0) == 0) return;
   int const error = errno;
   struct stat status;
   if (fstatat(_current.Get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
       S_ISDIR(status.st_mode)) {
      _levels.back().directories.push_back(name);
      return;
   }
   _complete = false;
   Log("File_Unlink: unlink file: %s failed. Error code %s (%d)", PathOf(name).c_str(),
       Err_Errno2String(error), error);
}

std::string TreeRemover::PathOf(std::string const& name) const {
   std::string path;
   for (Level const& level : _levels) path += level.name + "/";
   return path + name;
}

}

Bool File_CreateDirectory(char const* path) {
   return mkdir(path, 0777) == 0;
}

Bool File_DeleteEmptyDirectory(char const* path) {
   return rmdir(path) == 0;
}

Bool File_DeleteDirectoryTree(char const* path) {
   std::string top = path;
   while (top.size() > 1 && top.ends_with('/')) top.pop_back();  // or a link would be followed
   bool const isGone = !File_Exists(top.c_str()) && errno == ENOENT;
   return isGone || TreeRemover().Run(top.c_str());
}

int File_ListDirectory(char const* path, char*** names) {
   Descriptor const directory(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
   std::vector<std::string> found;
   if (!directory.IsOpen() || !ReadDirectory(directory.Get(), &found)) return -1;
   if (names) {
      *names = static_cast<char**>(std::malloc((found.size() + 1) * sizeof(char*)));
      if (!*names) PanicMemAlloc();
      std::transform(found.begin(), found.end(), *names, [](auto& name) { return NewText(name); });
   }
   return int(found.size());
}
