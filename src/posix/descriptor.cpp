/*
 * Thin helpers over raw descriptor calls; they keep no state between calls. The one-shot transfers
 * try the socket call first, for its per-call flags, and turn to plain read() or write() when
 * errno says ENOTSOCK, while WriteAll() loops until everything is out. The checks on files ask the
 * kernel about the open file itself. CoverStandardStreams() also runs by itself, before main().
 */
#include "posix/descriptor.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <cerrno>
#include <csignal>
#include <cstdint>

namespace Tavrik::System {

ssize_t ReadNow(int descriptor, char* buffer, int length) {
   ssize_t const received = recv(descriptor, buffer, length, MSG_DONTWAIT);
   // ENOTSOCK comes before any data is taken, so the second attempt loses nothing. From here on
   // the descriptor's own mode decides whether the call blocks.
   return received < 0 && errno == ENOTSOCK ? read(descriptor, buffer, length) : received;
}

void DropArrived(int socket) {
   char dropped[16384];
   // At most 16 * 16384 = 262144 bytes, so a peer that keeps sending can't hold us here.
   for (int i = 0; i < 16; i++)
      if (recv(socket, dropped, sizeof(dropped), MSG_DONTWAIT) <= 0) return;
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
      // A short count is no error: with 4 of 10 bytes written, the next round starts at the fifth
      // with a length of 6.
      data += written;
      length -= int(written);
   }
   return 0;
}

bool Stands(std::string const& name, Descriptor const& file) {
   struct stat open, named;
   // lstat(), so a link that now has the name doesn't count, even if it leads to this very file.
   return fstat(file.Get(), &open) == 0 && lstat(name.c_str(), &named) == 0 &&
          open.st_dev == named.st_dev && open.st_ino == named.st_ino;
}

Descriptor OpenAnew(int descriptor, int access) {
   // Opening through /proc makes a new open file description, where dup() would share the old one
   // and its flock() lock.
   return Descriptor(
      open(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), access | O_CLOEXEC));
}

// 0 where the system doesn't tell.
static uint32_t GetFileSystem(int descriptor) {
   struct statfs system;
   return fstatfs(descriptor, &system) == 0 ? uint32_t(system.f_type) : 0;
}

bool IsOnNfs(int descriptor) {
   return GetFileSystem(descriptor) == NFS_SUPER_MAGIC;
}

bool IsServed(int descriptor) {
   switch (GetFileSystem(descriptor)) {
      case 0:
      case NFS_SUPER_MAGIC:
      case CIFS_SUPER_MAGIC:
      case SMB2_SUPER_MAGIC:
      case FUSE_SUPER_MAGIC:
         return true;
      default:
         return false;
   }
}

bool TryLock(Descriptor const& file) {
   return flock(file.Get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

[[gnu::constructor]] void CoverStandardStreams() {
   for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; ++stream) {
      if (fcntl(stream, F_GETFD) != -1) continue;
      // Takes the lowest free number, and never one that another thread has just opened. Children
      // inherit it, for the same reason.
      Descriptor nowhere(open("/dev/null", O_RDWR));
      // A higher number means that another thread has filled the gap meanwhile; the destructor
      // then closes ours.
      if (nowhere.Get() <= STDERR_FILENO) nowhere.Release();
   }
}

void IgnoreBrokenPipes() {
   struct sigaction current;
   if (sigaction(SIGPIPE, nullptr, &current) == 0 && current.sa_handler == SIG_DFL) {
      signal(SIGPIPE, SIG_IGN);
   }
}

}
