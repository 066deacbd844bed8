#pragma once

#include <sys/un.h>

#include <optional>
#include <string>

#include "lib/connect/settings.h"
#include "posix/descriptor.h"

namespace Tavrik::Connect {

// Where listeners are found:
//
//    HASH                         leads from a configuration to a socket directory
//    authd_HASH                   the configuration's lock
//    USER_UID/                    only its user may enter, and so hand connections over
//    USER_UID/STAMP_ID/           the socket directory of one process
//    USER_UID/STAMP_ID/NAME-fd    a listener
class RunDirectory {
public:
   // A name in an open directory.
   struct Entry {
      System::Descriptor parent;
      std::string name;
   };

   std::string const& Path() const { return _path; }
   std::string ConfigLink(char const* configPath) const;
   // Senders look here when there is no ConfigLink.
   std::string NamedLink(char const* configPath) const;
   std::string ConfigLock(char const* configPath) const;
   // These two are this process's.
   std::string UserDirectory() const;
   std::string SocketDirectory(char const* prefix = nullptr) const;

   // The ID of this process's socket directories.
   static void SetListenerId(int id);

   // The way to `path` without any link below the run directory: users own what is there, and root
   // works in it. Empty with errno set, which is EXDEV for a path that lies elsewhere.
   std::optional<Entry> Find(std::string const& path) const;
   // The directory at the end of that way.
   System::Descriptor Open(std::string const& path) const;

   // Empty with errno set, which is ENAMETOOLONG for a target that no path could hold.
   static std::optional<std::string> ReadLink(std::string const& link);
   // Empty when the path is too long.
   static std::optional<sockaddr_un> AddressOf(std::string const& path);

private:
   std::string const _path = GetRunDirectory();
};

inline std::string SocketNameOf(std::string const& listenerName) {
   return listenerName + "-fd";
}

}
