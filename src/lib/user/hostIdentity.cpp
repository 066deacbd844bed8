#include <netdb.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <sstream>

#include <tavrik/lib/err.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>

#include "lib/misc/heapText.h"
#include "lib/misc/userDatabase.h"

using Tavrik::Lib::HeapText;
using Tavrik::Lib::NewText;
using Tavrik::Lib::UserName;

namespace {

// All 0 and empty when the system doesn't tell.
struct Kernel {
   int version[3] = {};
   std::string release;
   bool isSmp = false;

   static Kernel const& Get() {
      static Kernel const& kernel = *new Kernel;
      return kernel;
   }

private:
   Kernel() {
      utsname names;
      if (uname(&names) != 0) {
         Warning("HOSTINFO: Unable to get host OS version (uname): %s\n", Err_ErrString());
         return;
      }
      release = names.release;
      if (std::sscanf(names.release, "%d.%d.%d", &version[0], &version[1], &version[2]) < 1) {
         Warning("HOSTINFO: Unable to parse host OS version string: %s\n", names.release);
      }
      std::string number, second;
      std::istringstream(names.version) >> number >> second;
      isSmp = second == "SMP";
   }
};

// As the resolver knows the host, else as it calls itself. Null when it has no name.
char* ResolveHostName() {
   utsname names;
   if (uname(&names) != 0 || names.nodename[0] == '\0') return nullptr;
   hostent entry, *found = nullptr;
   char buffer[8192];
   int error;
   gethostbyname_r(names.nodename, &entry, buffer, sizeof buffer, &found, &error);
   return NewText(found ? found->h_name : names.nodename);
}

}

int Hostinfo_OSVersion(int index) {
   return index >= 0 && index < 3 ? Kernel::Get().version[index] : 0;
}

char const* Hostinfo_OSVersionString() {
   return Kernel::Get().release.c_str();
}

Bool Hostinfo_OSIsSMP() {
   return Kernel::Get().isSmp;
}

char const* Hostinfo_NameGet() {
   static constinit std::atomic<char*> known = nullptr;
   char* name = known;
   if (name) return name;
   // Not under a lock: the resolver may take long.
   HeapText resolved(ResolveHostName());
   if (!resolved || !known.compare_exchange_strong(name, resolved.get())) return name;
   return resolved.release();
}

char* Hostinfo_GetUser() {
   if (auto const name = UserName(getuid())) return NewText(*name);
   char const* const name = std::getenv("USER");
   return name ? NewText(name) : nullptr;
}
