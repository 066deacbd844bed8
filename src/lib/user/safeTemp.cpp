/*
 * Finds or makes a private directory for temporary files and creates files in it. The search tries
 * a fixed name per user first, so that processes of one user share a directory, and then names
 * with random numbers. The directory found is remembered for the whole process under a mutex and
 * checked again on each request.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <optional>
#include <string>

#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/random.h>
#include <tavrik/lib/util.h>

#include "lib/misc/heapText.h"
#include "lib/misc/userDatabase.h"

using namespace Tavrik::Lib;

namespace {

char constexpr kProduct[] = "zarvel";

// Whether a directory, and no link to one, is there for the effective user, with all the bits of
// `wanted` and no others of `judged`.
bool IsOurs(std::string const& path, mode_t wanted, mode_t judged) {
   struct stat status;
   return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
          status.st_uid == geteuid() && (status.st_mode & judged) == wanted;
}

// Others may make directories in the same place: one of a foreign user or with open doors is passed
// over.
bool MakeSafe(std::string const& path) {
   // The mode is given to mkdir itself, so the directory is at no time open to others. The
   // set-group-ID bit isn't judged below, as a new directory may inherit it from its parent.
   if (mkdir(path.c_str(), S_IRWXU) == 0) return true;
   return errno == EEXIST && IsOurs(path, S_IRWXU, S_IRWXU | S_IRWXG | S_IRWXO | S_ISUID | S_ISVTX);
}

std::string EffectiveUserName() {
   uid_t const user = geteuid();
   if (auto const name = UserName(user)) return *name;
   Warning("UtilGetUserName: Unable to retrieve the username associated with user ID %u.\n", user);
   Warning("Util_GetSafeTmpDir: UtilGetUserName failed, using numeric ID as username instead.\n");
   return "uid-" + std::to_string(user);
}

std::optional<std::string> FindSafeDirectory(bool useConfiguration) {
   int constexpr kMaxAttempts = 251;
   HeapText const base(File_GetTmpDir(useConfiguration));
   if (!base) {
      Warning("Util_GetSafeTmpDir: File_GetUnsafeTmpDir failed.\n");
      return {};
   }
   std::string const first = std::string(base.get()) + "/" + kProduct + "-" + EffectiveUserName();
   std::string path = first;
   for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
      // A failure for whatever reason leads to the next name, up to the limit.
      if (MakeSafe(path)) return path;
      uint32_t number;
      if (!Random_Crypto(sizeof number, &number)) {
         Warning("Util_GetSafeTmpDir: Call to Random_Crypto failed.\n");
         return {};
      }
      // Built from the first name, so that the numbers don't pile up.
      path = first + "-" + std::to_string(number);
   }
   Warning(
      "Util_GetSafeTmpDir: Failed to create a safe temporary directory, path \"%s\". The maximum "
      "number of attempts was exceeded.\n",
      path.c_str());
   return {};
}

}

// The caller owns the result, which is null on failure. The configuration flag matters only when a
// search takes place.
char* Util_GetSafeTmpDir(Bool useConfiguration) {
   static constinit std::mutex mutex;
   // Never destroyed, so exit handlers can still use it.
   static std::string& last = *new std::string;
   std::string directory;
   {
      std::lock_guard guard(mutex);
      directory = last;
   }
   // The remembered directory is judged by the owner's bits alone: one later opened to 0755 stays
   // in use, while a removed or replaced one starts a new search.
   if (directory.empty() || !IsOurs(directory, S_IRWXU, S_IRWXU)) {
      directory = FindSafeDirectory(useConfiguration).value_or("");
      std::lock_guard guard(mutex);
      // A failed search stores an empty name, so the next call searches again.
      last = directory;
   }
   return directory.empty() ? nullptr : NewText(directory);
}

// A full path as tag picks both the directory and the prefix of the file; another tag is a prefix
// within the private directory. The path stays null when no directory is found.
int Util_MakeSafeTemp(char const* tag, char** path) {
   *path = nullptr;
   if (tag && File_IsFullPath(tag)) {
      char* directory;
      char* prefix;
      File_GetPathName(tag, &directory, &prefix);
      HeapText const ownedDirectory(directory);
      HeapText const ownedPrefix(prefix);
      return File_MakeTempEx(directory, prefix, path);
   }
   HeapText const directory(Util_GetSafeTmpDir(true));
   return directory ? File_MakeTempEx(directory.get(), tag ? tag : kProduct, path) : -1;
}
