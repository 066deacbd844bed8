#pragma once

#include <fcntl.h>
#include <poll.h>
#include <pwd.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>
#include <type_traits>

#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "posix/descriptor.h"

namespace Tavrik::System {

inline bool IsShortage(int error) {
   return error == EMFILE || error == ENFILE || error == ENOMEM;
}

// Whether the process has the descriptors that the C library needs to ask all sources of the name
// service. Without them it says, mostly without an error, that there is no such account or group:
// such an answer counts only when this was true both before and after. Others may take and return
// descriptors meanwhile, so even that makes a mistake only very unlikely.
inline bool HasRoomForLookUp() {
   constexpr int kNeeded = 16;
   // New descriptors have the lowest numbers, so that the highest are mostly free.
   rlimit limit = {};
   getrlimit(RLIMIT_NOFILE, &limit);
   std::array<pollfd, kNeeded> highest;
   for (int i = 0; i < kNeeded; i++) highest[i] = {.fd = int(limit.rlim_cur) - 1 - i};
   auto const isFree = [](pollfd const& each) { return each.revents == POLLNVAL; };
   if (poll(highest.data(), kNeeded, 0) == kNeeded && std::ranges::all_of(highest, isFree))
      return true;

   // Threads that look at once would take the descriptors from each other.
   static auto* const lock = new NativeMutex;
   Guard guard(*lock);
   Descriptor opened[kNeeded];
   for (Descriptor& descriptor : opened) {
      descriptor.Reset(open("/", O_PATH | O_CLOEXEC));
      if (!descriptor.IsOpen()) return false;
   }
   return true;
}

// Reads a row of the user or the group database with getpwnam_r or one of its kin; the row's texts
// lie in `texts`. 0, or the number of the error: ENOENT for no row, ERANGE for one beyond 1 MiB.
template <class Key, class Row>
int LookUpAccount(int (*query)(Key, Row*, char*, size_t, Row**), std::type_identity_t<Key> key,
                  Row& row, std::unique_ptr<char[]>& texts) {
   constexpr size_t kMaxSize = 1 << 20;
   // The system suggests a size that not every row fits into.
   long const suggested =
      sysconf(std::is_same_v<Row, passwd> ? _SC_GETPW_R_SIZE_MAX : _SC_GETGR_R_SIZE_MAX);
   for (size_t size = suggested > 0 ? suggested : 8192;; size *= 2) {
      texts = std::make_unique<char[]>(size);
      Row* found = nullptr;
      int const error = query(key, &row, texts.get(), size, &found);
      if (found) return 0;
      if (error != ERANGE || size >= kMaxSize) return error ? error : ENOENT;
   }
}

}
