#include "lib/connect/runDirectory.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>

#include <atomic>
#include <climits>
#include <cstdio>

#include <tavrik/lib/digest.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/url.h>

#include "lib/file/directory.h"
#include "lib/misc/heapText.h"
#include "lib/misc/userDatabase.h"

using Tavrik::System::Descriptor;

namespace Tavrik::Connect {

namespace {

std::atomic<int> sListenerId = 0;

std::string CnxUnixHashCfg(char const* configPath) {
   Lib::HeapText const resolved(realpath(configPath, nullptr));
   char const* const text = resolved ? resolved.get() : configPath;
   MD5Context context;
   uint8_t digest[16];
   MD5Init(&context);
   MD5Update(&context, text, uint32_t(std::strlen(text)));
   MD5Final(digest, &context);
   std::string hash;
   for (uint8_t byte : digest)
      hash += {"0123456789abcdef"[byte / 16], "0123456789abcdef"[byte % 16]};
   return hash;
}

int64_t MicrosecondsSinceEpoch() {
   timeval now;
   if (gettimeofday(&now, nullptr) == 0) return int64_t(now.tv_sec) * 1'000'000 + now.tv_usec;
   Warning("Failed to get time of day: %s", Err_ErrString());
   return 0;
}

// Where the part of `path` below `directory` begins, however the way there is spelled.
size_t StartBelow(Descriptor const& directory, std::string const& path) {
   struct stat wanted, found;
   if (fstat(directory.Get(), &wanted) != 0) return path.npos;
   for (size_t slash = 0; (slash = path.find('/', slash + 1)) != path.npos;) {
      if (stat(path.substr(0, slash).c_str(), &found) == 0 && found.st_dev == wanted.st_dev &&
          found.st_ino == wanted.st_ino)
         return path.find_first_not_of('/', slash);
   }
   return path.npos;
}

}

std::string RunDirectory::ConfigLink(char const* configPath) const {
   return _path + '/' + CnxUnixHashCfg(configPath);
}

std::string RunDirectory::NamedLink(char const* configPath) const {
   char name[766];
   URL_EncodeURL(configPath, name, sizeof name);
   return _path + '/' + name;
}

std::string RunDirectory::ConfigLock(char const* configPath) const {
   return _path + "/authd_" + CnxUnixHashCfg(configPath);
}

std::string RunDirectory::UserDirectory() const {
   uid_t const user = getuid();
   auto const name = Lib::UserName(user);
   if (!name) Warning("There isn't a user for uid %d.\n", int(user));
   return _path + '/' + (name ? *name + '_' : "") + std::to_string(int(user));
}

std::string RunDirectory::SocketDirectory(char const* prefix) const {
   static int64_t const stamp = MicrosecondsSinceEpoch();
   return UserDirectory() + '/' + (prefix ? std::string(prefix) + '_' : "") +
          std::to_string(stamp) + '_' + std::to_string(sListenerId);
}

void RunDirectory::SetListenerId(int id) {
   sListenerId = id;
}

std::optional<RunDirectory::Entry> RunDirectory::Find(std::string const& path) const {
   Descriptor parent(open(_path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
   if (!parent.IsOpen()) return std::nullopt;
   for (size_t start = StartBelow(parent, path); start != path.npos;) {
      size_t const end = path.find('/', start);
      std::string const name = path.substr(start, end - start);
      if (name == "." || name == "..") break;
      start = path.find_first_not_of('/', end);
      if (start == path.npos) return Entry{std::move(parent), name};
      parent = Lib::OpenDirectory(parent.Get(), name.c_str());
      if (!parent.IsOpen()) return std::nullopt;
   }
   errno = EXDEV;
   return std::nullopt;
}

Descriptor RunDirectory::Open(std::string const& path) const {
   auto const entry = Find(path);
   return entry ? Lib::OpenDirectory(entry->parent.Get(), entry->name.c_str()) : Descriptor();
}

std::optional<std::string> RunDirectory::ReadLink(std::string const& link) {
   char target[PATH_MAX];
   ssize_t const length = readlink(link.c_str(), target, sizeof target);
   if (length == sizeof target) errno = ENAMETOOLONG;
   if (length < 0 || length == sizeof target) return std::nullopt;
   return std::string(target, length);
}

std::optional<sockaddr_un> RunDirectory::AddressOf(std::string const& path) {
   sockaddr_un address = {.sun_family = AF_UNIX};
   if (path.size() >= sizeof address.sun_path) return std::nullopt;
   path.copy(address.sun_path, path.size());
   return address;
}

}
