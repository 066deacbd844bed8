#include "posix/descriptor.h"

#include <sys/socket.h>

#include <cerrno>
#include <csignal>

namespace Tavrik::System {

ssize_t ReadNow(int descriptor, char* buffer, int length) {
   ssize_t const received = recv(descriptor, buffer, length, MSG_DONTWAIT);
   return received < 0 && errno == ENOTSOCK ? read(descriptor, buffer, length) : received;
}

ssize_t WriteNow(int descriptor, char const* buffer, int length) {
   ssize_t const sent = send(descriptor, buffer, length, MSG_DONTWAIT | MSG_NOSIGNAL);
   return sent < 0 && errno == ENOTSOCK ? write(descriptor, buffer, length) : sent;
}

ssize_t WriteNow(int descriptor, std::span<iovec> pieces) {
   msghdr message = {};
   message.msg_iov = pieces.data();
   message.msg_iovlen = pieces.size();
   ssize_t const sent = sendmsg(descriptor, &message, MSG_DONTWAIT | MSG_NOSIGNAL);
   return sent < 0 && errno == ENOTSOCK ? writev(descriptor, pieces.data(), int(pieces.size()))
                                        : sent;
}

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
