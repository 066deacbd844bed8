#pragma once

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "posix/descriptor.h"
#include "system/time/deadline.h"

// System calls that several steps need. False leaves the reason in errno.
namespace Tavrik::Connect {

using System::Descriptor;

// Waits for POLLIN or POLLOUT, or what poll() reports unasked.
inline bool Await(int descriptor, short events, int64_t deadline) {
   for (;;) {
      int64_t const left = std::max<int64_t>(deadline - System::GetMonotonicTime(), 0);
      pollfd wanted = {descriptor, events, 0};
      int const ready = poll(&wanted, 1, int(std::min<int64_t>((left + 999) / 1000, INT_MAX)));
      if (ready > 0) return true;
      if (ready < 0 && errno != EINTR) return false;
      if (ready == 0 && left == 0) break;
   }
   errno = ETIMEDOUT;
   return false;
}

inline bool MakeBlocking(int descriptor) {
   int const flags = fcntl(descriptor, F_GETFL);
   return flags != -1 && fcntl(descriptor, F_SETFL, flags & ~O_NONBLOCK) == 0;
}

inline bool SwitchOn(int socket, int level, int option) {
   int const on = 1;
   return setsockopt(socket, level, option, &on, sizeof on) == 0;
}

inline bool MakeSocketPair(Descriptor& first, Descriptor& second, int flags = 0) {
   int ends[2];
   if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0, ends) != 0) return false;
   first.Reset(ends[0]);
   second.Reset(ends[1]);
   return true;
}

}
