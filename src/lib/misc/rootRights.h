#pragma once

#include <unistd.h>
#include <cerrno>

#include <tavrik/lib/id.h>
#include <tavrik/lib/log.h>

namespace Tavrik::Lib {

// Makes root the effective user of the calling thread, and of no other, where its real or saved
// user is root; hands back exactly the user it found, or ends the process. Keeps errno on the way
// out.
class RootRights {
public:
   RootRights() {
      if (_changes) SetEffectiveUser(0);
   }
   ~RootRights() {
      if (!_changes) return;
      int error = errno;
      SetEffectiveUser(_previous);
      if (geteuid() != _previous) Panic("Cannot return to user %u\n", unsigned(_previous));
      errno = error;
   }
   RootRights(RootRights const&) = delete;
   RootRights& operator=(RootRights const&) = delete;

private:
   // A service whose system calls are limited may be ended for a try. And who isn't root but has
   // the right to change users would lose all such rights on the way back.
   static bool MayBecomeRoot() {
      uid_t real, effective, saved;
      getresuid(&real, &effective, &saved);
      return real == 0 || saved == 0;
   }
   // The C library's seteuid() would change every thread.
   static void SetEffectiveUser(uid_t user) { Id_SetRESUid(-1, user, -1); }

   uid_t const _previous = geteuid();
   // Can't be found out at the end: the process may have given up root for all its threads by then.
   bool const _changes = _previous != 0 && MayBecomeRoot();
};

}
