/*
 * Checks directory paths and creates missing directories from the top down. To be created, a path
 * must be absolute and, apart from the root, have no slash at its end, since the parent is found
 * by cutting at the last slash.
 */
#include <tavrik/assert.h>
#include <tavrik/journal/basicFileOpsJournal.h>
#include <tavrik/lib/file.h>

#include "journal/journalFile.h"

namespace Tavrik::Service {

static bool IsUsable(std::string const& path) {
   return path.starts_with('/') && (path.size() == 1 || !path.ends_with('/'));
}

static bool IsDirectory(std::string const& path) {
   return IsUsable(path) && File_IsDirectory(path.c_str());
}

bool BasicFileOpsJournal::IsRootDir(std::string const& path) {
   return path == "/";
}

bool BasicFileOpsJournal::ParentIsRoot(std::string const& path) {
   if (!path.starts_with('/') || IsRootDir(path)) return false;
   std::string_view child = std::string_view(path).substr(1);
   if (child.ends_with('/')) child.remove_suffix(1);
   TAVRIK_ASSERT(!child.empty());
   return child.find('/') == child.npos;
}

bool BasicFileOpsJournal::CreateOneDirectory(std::string const& path, bool* existed) {
   if (!IsUsable(path)) return false;
   if (!File_Exists(path.c_str())) {
      // For /var/log the parent checked is /var; directly under the root the cut would leave an
      // empty string, so that case is excluded.
      if (!ParentIsRoot(path) && !File_IsWritableDir(path.substr(0, path.rfind('/')).c_str()))
         return false;
      if (File_CreateDirectory(path.c_str())) {
         FlushName(path);  // else a power cut could take the journals with it
         if (existed) *existed = false;
         return true;
      }
   }
   // Also reached when creation failed, in case another process made the directory meanwhile.
   if (!File_IsWritableDir(path.c_str())) return false;
   if (existed) *existed = true;
   return true;
}

bool BasicFileOpsJournal::CreateDirectoryHierarchy(std::string const& path, bool* existed) {
   if (!IsUsable(path)) return false;
   bool const isThere = File_IsWritableDir(path.c_str());
   if (existed) *existed = isThere;
   if (isThere) return true;
   for (size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1)) {
      std::string const above = path.substr(0, slash);
      // For /a/b/c this handles /a and /a/b. Ancestors that exist need not be writable.
      if (!CreateOneDirectory(above, nullptr) && !IsDirectory(above)) return false;
   }
   return CreateOneDirectory(path, nullptr);
}

}
