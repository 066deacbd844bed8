#include <tavrik/lib/random.h>

#include <sys/random.h>

#include <cerrno>

#include <tavrik/lib/log.h>

// What /dev/urandom gives, without a descriptor: a process that has run out of them still needs ids
// for its sessions and tickets.
Bool Random_Crypto(size_t count, void* buffer) {
   for (auto out = static_cast<char*>(buffer); count > 0;) {
      ssize_t const got = getrandom(out, count, 0);
      if (got < 0 && errno == EINTR) continue;
      if (got <= 0) {
         Log("Random_Crypto: Short read: %d\n", errno);
         return false;
      }
      out += got;
      count -= got;
   }
   return true;
}
