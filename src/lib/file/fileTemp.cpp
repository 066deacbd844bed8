#include <fcntl.h>

#include <cerrno>
#include <string>

#include <tavrik/finally.h>
#include <tavrik/lib/config.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/util.h>

#include "lib/misc/heapText.h"

using Tavrik::Finally;
using Tavrik::Lib::HeapText;
using Tavrik::Lib::NewText;

namespace {

char constexpr kDefaultBase[] = "zarvel";

// Null when there is nothing to expand or no files can be made there.
char* ExpandUsable(char const* candidate) {
   if (!candidate) return nullptr;
   HeapText directory(Util_ExpandString(candidate));
   return directory && File_IsWritableDir(directory.get()) ? directory.release() : nullptr;
}

}

int File_MakeTempEx(char const* directory, char const* base, char** path) {
   std::string const start = std::string(directory) + "/" + base;
   for (uint32_t n = 0;; ++n) {
      std::string const name = start + std::to_string(n);
      int const descriptor =
         open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_LARGEFILE | O_CLOEXEC, 0600);
      if (descriptor != -1) {
         *path = NewText(name);
         return descriptor;
      }
      if (errno == EEXIST) continue;

      Finally keepError([error = errno] { errno = error; });
      Msg_Append(
         "@&!*@*@(msg.file.maketemp.openFailed)Failed to create temporary file \"%s\": %s.\n",
         name.c_str(), Err_ErrString());
      return -1;
   }
}

int File_MakeTemp(char const* tag, char** path) {
   if (File_IsFullPath(tag)) {
      char *directory, *base;
      File_GetPathName(tag, &directory, &base);
      HeapText const ownedDirectory(directory), ownedBase(base);
      return File_MakeTempEx(directory, base, path);
   }
   HeapText const directory(File_GetTmpDir(true));
   return directory ? File_MakeTempEx(directory.get(), tag ? tag : kDefaultBase, path) : -1;
}

char* File_GetTmpDir(Bool usePreferences) {
   if (usePreferences) {
      HeapText const preferred(Preference_GetString(nullptr, "tmpDirectory"));
      if (char* directory = ExpandUsable(preferred.get())) return directory;
   }
   if (char* directory = ExpandUsable(getenv("TMPDIR"))) return directory;
   if (char* directory = ExpandUsable("/tmp")) return directory;
   if (char* directory = ExpandUsable("~")) return directory;
   HeapText const current(File_Cwd(nullptr));
   if (char* directory = ExpandUsable(current.get())) return directory;
   if (char* directory = ExpandUsable("/")) return directory;
   Warning("File_GetTmpDir: Couldn't get a temporary directory\n");
   return nullptr;
}
