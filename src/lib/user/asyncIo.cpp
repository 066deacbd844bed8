#include <tavrik/lib/asyncIo.h>

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include <tavrik/lib/hostInfo.h>

#include "posix/descriptor.h"

namespace {

int64_t Now() {
   return Hostinfo_ReadRealTime() / 1000;
}

bool AsyncIOWaitTimeout(int descriptor, int timeoutMs, short event) {
   int64_t now = Now();
   int64_t const deadline = now + timeoutMs;
   for (; now <= deadline; now = Now()) {
      pollfd state = {descriptor, event, 0};
      int const ready = poll(&state, 1, int(deadline - now));
      if (ready < 0 && errno != EINTR) return false;
      if (ready != 1) continue;
      return !(state.revents & (POLLERR | POLLNVAL)) && (state.revents & (event | POLLHUP));
   }
   return false;
}

// Takes no more than fits at once, also when the descriptor is a blocking one.
ssize_t WriteOnce(int descriptor, void const* buffer, size_t length) {
   ssize_t const sent = send(descriptor, buffer, length, MSG_DONTWAIT | MSG_NOSIGNAL);
   if (sent >= 0 || errno != ENOTSOCK) return sent;
   Tavrik::System::IgnoreBrokenPipes();
   return write(descriptor, buffer, std::min<size_t>(length, PIPE_BUF));
}

// Repeats `transfer` (offset, length, count, time left) until all is moved or one of them fails.
template <class Transfer>
bool TransferAll(int length, int* count, int timeoutMs, Transfer transfer) {
   int64_t now = Now();
   int64_t const deadline = now + timeoutMs;
   int done = 0;
   for (; done < length && now <= deadline; now = Now()) {
      int moved = 0;
      if (!transfer(done, length - done, &moved, int(deadline - now))) break;
      done += moved;
   }
   if (count) *count = done;
   return done == length;
}

}

Bool AsyncIO_MakeNonBlocking(int descriptor) {
   int const flags = fcntl(descriptor, F_GETFL);
   return flags != -1 && fcntl(descriptor, F_SETFL, flags | O_NONBLOCK) == 0;
}

Bool AsyncIO_WaitReadTimeout(int descriptor, int timeoutMs) {
   return AsyncIOWaitTimeout(descriptor, timeoutMs, POLLIN);
}

Bool AsyncIO_WaitWriteTimeout(int descriptor, int timeoutMs) {
   return AsyncIOWaitTimeout(descriptor, timeoutMs, POLLOUT);
}

Bool AsyncIO_ReadTimeout(int descriptor, void* buffer, size_t length, int* count, int timeoutMs) {
   if (!AsyncIO_WaitReadTimeout(descriptor, timeoutMs)) return false;
   *count = int(read(descriptor, buffer, std::min<size_t>(length, INT_MAX)));
   return *count > 0;
}

Bool AsyncIO_WriteTimeout(int descriptor, void const* buffer, size_t length, int* count,
                          int timeoutMs) {
   if (!AsyncIO_WaitWriteTimeout(descriptor, timeoutMs)) return false;
   int const written = int(WriteOnce(descriptor, buffer, std::min<size_t>(length, INT_MAX)));
   if (written <= 0) return false;
   if (count) *count = written;
   return true;
}

Bool AsyncIO_ReadAllTimeout(int descriptor, void* buffer, int length, int* count, int timeoutMs) {
   return TransferAll(length, count, timeoutMs,
                      [=](int offset, int left, int* moved, int timeLeft) {
                         return AsyncIO_ReadTimeout(descriptor, static_cast<char*>(buffer) + offset,
                                                    left, moved, timeLeft);
                      });
}

Bool AsyncIO_WriteAllTimeout(int descriptor, void const* buffer, int length, int* count,
                             int timeoutMs) {
   return TransferAll(
      length, count, timeoutMs, [=](int offset, int left, int* moved, int timeLeft) {
         return AsyncIO_WriteTimeout(descriptor, static_cast<char const*>(buffer) + offset, left,
                                     moved, timeLeft);
      });
}
