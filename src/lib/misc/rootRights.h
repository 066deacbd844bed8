#pragma once

#include <unistd.h>
#include <cerrno>

#include <tavrik/lib/id.h>
#include <tavrik/lib/log.h>

namespace Tavrik::Lib {

// Makes root the effective user of the calling thread, and of no other, where the system allows it;
// hands back exactly the user it found, or ends the process. Keeps errno on the way out.
class RootRights {
public:
   RootRights() {
      if (_previous != 0) SetEffectiveUser(0);
   }
   ~RootRights() {
      int error = errno;
      if (_previous != 0) {
         SetEffectiveUser(_previous);
         if (geteuid() != _previous) Panic("Cannot return to user %u\n", unsigned(_previous));
      }
      errno = error;
   }
   RootRights(RootRights const&) = delete;
   RootRights& operator=(RootRights const&) = delete;

private:
   // The C library's seteuid() would change every thread.
   static void SetEffectiveUser(uid_t user) { Id_SetRESUid(-1, user, -1); }

   uid_t const _previous = geteuid();
};

}
