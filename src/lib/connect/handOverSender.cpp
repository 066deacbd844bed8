/*
 * Finds a listener's local socket by the name of a configuration, connects to it and passes it a
 * descriptor with five texts. CnxUnix_FindSocket may wait for room in the listener's queue and
 * then takes the process id that the listener sends as a greeting; CnxUnix_ConnectToSocket tries
 * once and leaves the greeting unread. CnxUnix_PassFD then sends over such a socket but doesn't
 * close it. The caller has to, because the receiver takes the close as the end of the texts.
 */
#include <tavrik/lib/asyncIo.h>
#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/connect/configLink.h"
#include "lib/connect/handOver.h"
#include "lib/connect/runDirectory.h"
#include "lib/connect/sockets.h"
#include "lib/misc/userDatabase.h"

using namespace Tavrik::Connect;

namespace {

constexpr int kNoListener = -1, kFailure = -2;

// A full queue can only be waited for in a connect() that blocks.
bool ConnectUntil(int64_t deadline, int socket, sockaddr_un const& address) {
   // The first attempt doesn't block. A deadline of 0 is long past, so it gets this attempt and no
   // wait.
   auto const attempt = [&] {
      return connect(socket, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0;
   };
   if (attempt()) return true;
   while (errno == EAGAIN || errno == EINTR) {
      int64_t const left = deadline - Tavrik::System::GetMonotonicTime();
      if (left <= 0) break;
      // SO_SNDTIMEO also limits a blocking connect(). 2,500,000 microseconds become 2 s and
      // 500,000 us. The check above keeps out zero, which would mean no limit at all.
      timeval const limit = {time_t(left / 1'000'000), suseconds_t(left % 1'000'000)};
      if (!MakeBlocking(socket) ||
          setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) != 0)
         break;
      if (attempt()) return AsyncIO_MakeNonBlocking(socket);
   }
   return false;
}

int CnxUnixConnect(char const* configName, char const* socketName, int64_t deadline) {
   if (!configName) return kFailure;
   RunDirectory const run;
   // The name is tried as a configuration first and as a plain name second; without a directory
   // from either, there is no listener.
   auto directory = FollowConfigLink(run.ConfigLink(configName));
   if (!directory) directory = FollowConfigLink(run.NamedLink(configName));
   if (!directory) return kNoListener;
   auto const address = RunDirectory::AddressOf(*directory + '/' + socketName);
   if (!address) {
      Log("Pathname too long %s/%s\n", directory->c_str(), socketName);
      return kFailure;
   }
   Descriptor opened(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
   if (!opened.IsOpen()) return kFailure;
   // Release makes the descriptor the caller's; on the paths below, `opened` closes it.
   if (ConnectUntil(deadline, opened.Get(), *address)) return opened.Release();
   if (errno == ENOENT) {
      Log("connect to %s: File not found\n", address->sun_path);
   } else {
      Log("connect to %s: %s\n", address->sun_path, Err_ErrString());
   }
   return kNoListener;
}

bool SendDescriptor(int socket, int descriptor) {
   if (!AsyncIO_WaitWriteTimeout(socket, kHandOverMs)) {
      Log("Error waiting to sendmsg() on virtual machine socket.\n");
      return false;
   }
   DescriptorMessage message;
   cmsghdr* const control = CMSG_FIRSTHDR(&message.header);
   control->cmsg_len = CMSG_LEN(sizeof descriptor);
   control->cmsg_level = SOL_SOCKET;
   control->cmsg_type = SCM_RIGHTS;
   std::memcpy(CMSG_DATA(control), &descriptor, sizeof descriptor);
   // The result is 1 for the single data byte. A stream socket needs at least one byte of data to
   // carry a control message.
   if (TEMP_FAILURE_RETRY(sendmsg(socket, &message.header, MSG_NOSIGNAL)) == 1) return true;
   Log("sendmsg() on virtual machine socket: %s\n", Err_ErrString());
   return false;
}

}

int CnxUnix_ConnectToSocket(char const* configName, char const* socketName) {
   return CnxUnixConnect(configName, socketName, 0);
}

int CnxUnix_FindSocket(char const* configName, char const* socketName, int seconds) {
   int64_t const deadline =
      Tavrik::System::DeadlineAfter(std::max(seconds, 0) * int64_t(1'000'000));
   int const result = CnxUnixConnect(configName, socketName, deadline);
   if (result < 0) return result;
   Descriptor listener(result);
   int32_t process;
   int count;
   // This wait has its own limit and starts after the connect, so both together can take about
   // twice `seconds`. The clamp to 2,147,483 keeps the product in milliseconds within an int.
   if (!AsyncIO_ReadAllTimeout(listener.Get(), &process, sizeof process, &count,
                               std::clamp(seconds, 0, INT_MAX / 1000) * 1000)) {
      Log("Failed to connect to path %s:%s.\n", configName, socketName);
      return kFailure;
   }
   Log("Connected to %s:%s, remote end sent pid: %d\n", configName, socketName, process);
   return listener.Release();
}

int CnxUnix_PassFD(int socket, int descriptor, char const* ip, Bool ssl, Bool proxy,
                   char const* sessionId) {
   // The receiver believes this name, so the environment has no say in it.
   auto const user = Tavrik::Lib::UserName(getuid());
   if (!user) {
      Log("CnxUnix_PassFd: Failed to get username\n");
      return -1;
   }
   std::string texts;
   // The + 1 takes the NUL along. User "bob", no ip, SSL, no proxy and no session make 4 + 6 + 4 +
   // 1 + 1 = 16 bytes.
   for (char const* text : {user->c_str(), ip ? ip : "local", ssl ? "SSL" : "",
                            proxy ? "PROXY" : "", sessionId ? sessionId : ""})
      texts.append(text, std::strlen(text) + 1);
   // Checked before the descriptor goes out, so that a refusal leaves the socket unused and fit
   // for another try.
   if (texts.size() > kMaxHandOverTexts) {
      errno = EMSGSIZE;
   } else if (!SendDescriptor(socket, descriptor)) {
      return -1;
   } else if (AsyncIO_WriteAllTimeout(socket, texts.data(), int(texts.size()), nullptr,
                                      kHandOverMs)) {
      return 0;
   }
   Log("Failed to send connection data over virtual machine socket.  Error %d: %s\n", errno,
       Err_ErrString());
   return -1;
}

// Both ends are non-blocking, and the caller has to close them.
Bool Cnx_CreateSocketPair(int* first, int* second) {
   Descriptor one, other;
   bool const isMade = MakeSocketPair(one, other, SOCK_NONBLOCK);
   *first = one.Release();
   *second = other.Release();
   return isMade;
}

int CnxUnix_FindQUKSocket() {
   Tavrik::Lib::NotImplemented();
}
