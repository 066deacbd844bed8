#include <strings.h>

#include <cerrno>
#include <climits>
#include <cstring>
#include <string>

#include <tavrik/finally.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>

#include "lib/misc/heapText.h"

using Tavrik::Finally;
using Tavrik::Lib::HeapText;
using Tavrik::Lib::NewText;

namespace {

// Up to and including the last slash.
size_t DirectoryLength(std::string_view path) {
   return path.rfind('/') + 1;
}

void Split(std::string_view directory, std::string_view base, char** newDirectory, char** newBase) {
   if (newDirectory) *newDirectory = NewText(directory);
   if (newBase) *newBase = NewText(base);
}

}

char* File_FindLastSlash(char const* path) {
   return const_cast<char*>(std::strrchr(path, '/'));
}

Bool File_IsFullPath(char const* path) {
   return path && path[0] == '/';
}

void File_SplitName(char const* path, char** volume, char** directory, char** base) {
   std::string_view const whole = path;
   size_t const length = DirectoryLength(whole);
   if (volume) *volume = NewText("");
   Split(whole.substr(0, length), whole.substr(length), directory, base);
}

void File_GetPathName(char const* path, char** directory, char** base) {
   std::string_view const whole = path;
   size_t const length = DirectoryLength(whole);
   Split(whole.substr(0, length > 0 ? length - 1 : 0), whole.substr(length), directory, base);
}

char* File_ReplaceExtension(char const* path, char const* newExtension, size_t count, ...) {
   std::string_view stem = path;
   size_t const dot = stem.rfind('.');
   if (dot != stem.npos) {
      va_list extensions;
      va_start(extensions, count);
      for (; count > 0; --count) {
         if (stem.substr(dot) != va_arg(extensions, char const*)) continue;
         stem.remove_suffix(stem.size() - dot);
         break;
      }
      va_end(extensions);
   }
   return NewText(std::string(stem) + newExtension);
}

char* File_Cwd(char const* drive) {
   if (drive && *drive) Warning("Drive letter %s on Linux?\n", drive);
   if (char* directory = getcwd(nullptr, 0)) return directory;

   Finally keepError([error = errno] { errno = error; });
   char const* const reason = Err_ErrString();
   Msg_Append(
      "@&!*@*@(msg.filePosix.getcwd)Unable to retrieve the current working directory: %s. Please "
      "check if the directory has been deleted or unmounted.\n",
      reason);
   Warning("%s:%d getcwd() failed: %s\n", __FILE__, __LINE__, reason);
   return nullptr;
}

char* File_FullPath(char const* path) {
   if (File_IsFullPath(path)) return NewText(path);
   HeapText directory(File_Cwd(nullptr));
   if (!directory || !path || !*path) return directory.release();

   std::string const joined = std::string(directory.get()) + "/" + path;
   if (joined.size() >= PATH_MAX) {
      Warning("File_FullPath: Couldn't snprintf\n");
      return nullptr;
   }
   if (char* resolved = realpath(joined.c_str(), nullptr)) return resolved;
   return NewText(joined);
}

Bool File_FindFileInSearchPath(char const* file, char const* searchPath,
                               char const* currentDirectory, char** result) {
   auto found = [result](std::string const& candidate) {
      if (!File_Exists(candidate.c_str())) return false;
      if (result) *result = File_FullPath(candidate.c_str());
      return true;
   };
   std::string const current = std::string(currentDirectory) + "/";
   if (found(File_IsFullPath(file) ? file : current + file)) return true;

   std::string const name = "/" + std::string(file + DirectoryLength(file));
   for (std::string_view left = searchPath; !left.empty();) {
      std::string const element(left.substr(0, left.find(';')));
      left.remove_prefix(std::min(left.size(), element.size() + 1));
      if (element.empty()) continue;
      if (element == ".") {
         if (found(currentDirectory + name)) return true;
      } else if (found((File_IsFullPath(element.c_str()) ? element : current + element) + name)) {
         return true;
      }
   }
   return false;
}
