#include <tavrik/lib/random.h>

#include <fcntl.h>
#include <unistd.h>
#include <cerrno>

#include <tavrik/lib/log.h>

#include "posix/descriptor.h"

Bool Random_Crypto(size_t count, void* buffer) {
   Tavrik::System::Descriptor device(open("/dev/urandom", O_RDONLY | O_CLOEXEC));
   if (!device.IsOpen()) {
      Log("Random_Crypto: Failed to open: %d\n", errno);
      return false;
   }
   for (auto out = static_cast<char*>(buffer); count > 0;) {
      ssize_t got = read(device.Get(), out, count);
      if (got < 0 && errno == EINTR) continue;
      if (got <= 0) {
         Log("Random_Crypto: Short read: %d\n", errno);
         return false;
      }
      out += got;
      count -= got;
   }
   if (close(device.Release()) != 0) {
      Log("Random_Crypto: Failed to close: %d\n", errno);
      return false;
   }
   return true;
}
