#include "posix/descriptor.h"

#include <cerrno>
#include <csignal>

namespace Tavrik::System {

int WriteAll(int descriptor, char const* data, int length) {
   while (length > 0) {
      ssize_t const written = write(descriptor, data, length);
      if (written < 0) {
         if (errno == EINTR) continue;
         return errno;
      }
      data += written;
      length -= int(written);
   }
   return 0;
}

void IgnoreBrokenPipes() {
   struct sigaction current;
   if (sigaction(SIGPIPE, nullptr, &current) == 0 && current.sa_handler == SIG_DFL) {
      signal(SIGPIPE, SIG_IGN);
   }
}

}
