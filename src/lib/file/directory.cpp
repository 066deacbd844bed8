#include "lib/file/directory.h"

#include <dirent.h>
#include <fcntl.h>

#include <cerrno>
#include <memory>
#include <string_view>

using Tavrik::System::Descriptor;

namespace Tavrik::Lib {

Descriptor OpenDirectory(int parent, char const* name) {
   return Descriptor(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

bool ReadDirectory(int directory, std::vector<std::string>* names) {
   struct Close {
      void operator()(DIR* stream) const { closedir(stream); }
   };
   Descriptor copy(fcntl(directory, F_DUPFD_CLOEXEC, 0));
   std::unique_ptr<DIR, Close> const stream(copy.IsOpen() ? fdopendir(copy.Get()) : nullptr);
   if (!stream) return false;
   copy.Release();

   while (true) {
      errno = 0;
      dirent const* const entry = readdir(stream.get());
      if (!entry) return errno == 0;
      std::string_view const name = entry->d_name;
      if (name != "." && name != "..") names->emplace_back(name);
   }
}

}
