/*
 * Works on paths as text and in the file system: expands homes and variables, derives and shortens
 * names, and makes sure that a directory can be used. Util_ExpandString splits its text into
 * chunks and replaces them one by one; what it puts in is not expanded again.
 * Util_MakeSureDirExistsAndAccessible expands its path that way first. Returned strings belong to
 * the caller, and null stands for failure.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/str.h>
#include <tavrik/lib/util.h>

#include "lib/misc/heapText.h"
#include "lib/misc/userDatabase.h"

using namespace Tavrik::Lib;

namespace {

char constexpr kNameBytes[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_";

// A leading "~" with a user's name, "$" with a variable's, and what stands between them.
std::vector<std::string> SplitReferences(std::string_view text) {
   std::vector<std::string> chunks;
   // No chunk is ever empty, so the loop ends and callers may look at the first character.
   // "$X_1-$X_1.$" gives "$X_1", "-", "$X_1", "." and "$".
   while (!text.empty()) {
      size_t end;
      if (chunks.empty() && text[0] == '~') {
         end = text.find('/');
      } else if (text[0] == '$') {
         end = text.find_first_not_of(kNameBytes, 1);
      } else {
         end = text.find('$');
      }
      chunks.emplace_back(text.substr(0, end));
      text.remove_prefix(chunks.back().size());
   }
   return chunks;
}

// Leaves unknown users as they stand.
std::string ExpandHome(std::string const& chunk) {
   if (chunk == "~") {
      if (char const* home = getenv("HOME")) return home;
      Log("Could not expand environment variable HOME.\n");
      return chunk;
   }
   char const* user = chunk.c_str() + 1;
   if (auto const home = HomeDirectory(user)) return *home;
   Log("Could not get information for user '%s'.\n", user);
   return chunk;
}

// The environment goes first, with the exact name. PID and USER are then known in any case, so
// "$Pid" works too; another name yields nothing but a warning.
std::string ExpandVariable(char const* name, char const* text) {
   if (char const* value = getenv(name)) return value;
   if (strcasecmp(name, "PID") == 0) return std::to_string(getpid());
   if (strcasecmp(name, "USER") == 0) return UserName(getuid()).value_or("unknown");
   Warning("Environment variable '%s' not defined in '%s'.\n", name, text);
   return "";
}

}

Bool Util_IsAbsolutePath(char const* path) {
   return path && path[0] == '/';
}

// Compares bytes, so both paths must be canonical already.
Bool Util_CanonicalPathsIdentical(char const* path1, char const* path2) {
   return strcmp(path1, path2) == 0;
}

char* Util_GetCanonicalPath(char const* path) {
   if (char* canonical = realpath(path, nullptr)) return canonical;
   int const error = errno;
   Log("Could not get canonical path for %s: %s\n", path, Err_Errno2String(error));
   // Logging may change errno, which the caller may want to read.
   errno = error;
   return nullptr;
}

// Replaces the name, the extension or both, and stays in the source's directory unless the new
// name is absolute.
char* Util_DeriveFileName(char const* source, char const* name, char const* extension) {
   if (!source || (!name && !extension)) {
      Warning("invalid use of function\n");
      return nullptr;
   }
   char* directoryText;
   char* baseText;
   File_SplitName(source, nullptr, &directoryText, &baseText);
   HeapText const directory(directoryText);
   HeapText const base(baseText);

   std::string path = name ? name : base.get();
   // Without a dot, rfind gives the largest size_t and the minimum leaves the name whole. A dot in
   // the directory has no effect, as just the base is searched.
   if (!name) path.resize(std::min(path.rfind('.'), path.size()));
   if (extension) path = path + "." + extension;
   // A plain "./" is dropped: "./f.cfg" with "x" and "log" gives "x.log".
   bool const isBeside = !Util_IsAbsolutePath(name) && strcmp(directory.get(), "./") != 0;
   return NewText(isBeside ? directory.get() + path : path);
}

void Util_ShortenPath(char* output, char const* path, size_t size) {
   char constexpr kCut[] = "...";
   size_t const length = strlen(path);
   size_t const margin = sizeof kCut;
   // The first test keeps the subtraction from wrapping. With a size of 10, paths up to 5
   // characters stay whole; longer ones become "..." and their last 6 characters, which with the
   // final zero fill the buffer.
   if (size < margin || length < size - margin) {
      Str_Strcpy(output, path, size);
   } else {
      Str_Strcpy(output, kCut, size);
      Str_Strcat(output, path + length - (size - margin), size);
   }
}

char* Util_ExpandString(char const* text) {
   if (text[0] != '~' && !strchr(text, '$')) return NewText(text);
   size_t constexpr kMaxChunks = 100;
   std::vector<std::string> const chunks = SplitReferences(text);
   // The limit counts plain pieces as well as references.
   if (chunks.size() > kMaxChunks) {
      Msg_Append(
         "@&!*@*@(msg.util.expandStringTooManyChunks)Filename \"%s\" has too many chunks.\n", text);
      return nullptr;
   }
   std::string expanded;
   for (std::string const& chunk : chunks) {
      // Only a tilde at the very start means a home: in "$X~" the second chunk begins with one and
      // stays as it is.
      if (chunk[0] == '~' && &chunk == &chunks.front()) {
         expanded += ExpandHome(chunk);
      } else if (chunk[0] == '$' && chunk.size() > 1) {
         expanded += ExpandVariable(chunk.c_str() + 1, text);
      } else {
         expanded += chunk;
      }
   }
   return NewText(expanded);
}

// Makes the last part of the path only; its parents must exist. The mode applies to a new
// directory, and one that exists keeps its own.
Bool Util_MakeSureDirExistsAndAccessible(char const* path, mode_t mode) {
   HeapText const expanded(Util_ExpandString(path));
   if (!expanded) return false;
   char const* directory = expanded.get();
   // Another process may make it at the same time.
   if (!File_Exists(directory) && mkdir(directory, mode) != 0 && errno != EEXIST) {
      Msg_Append("@&!*@*@(msg.util.msde.mkdir)Cannot create directory \"%s\": %s.\n", directory,
                 Err_ErrString());
      return false;
   }
   // Also catches a file that another process put there just before the mkdir.
   if (!File_IsDirectory(directory)) {
      Msg_Append(
         "@&!*@*@(msg.util.msde.notDir)The path \"%s\" exists, but it is not a directory.\n",
         directory);
      return false;
   }
   int constexpr kAllAccess = FileIOCanRead | FileIOCanWrite | FileIOCanExecute | FileIOCanFind;
   if (FileIO_Access(directory, kAllAccess) != FileIOSuccess) {
      Msg_Append("@&!*@*@(msg.util.msde.noAccess)Directory \"%s\" is not accessible: %s.\n",
                 directory, Err_ErrString());
      return false;
   }
   return true;
}
