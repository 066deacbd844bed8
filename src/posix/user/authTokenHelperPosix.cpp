#include "posix/user/authTokenHelperPosix.h"

#include <unistd.h>

#include <cerrno>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

AuthTokenHelperPosix::AuthTokenHelperPosix(uint32_t userId) {
   LookUp<uid_t>(getpwuid_r, userId);
}

AuthTokenHelperPosix::AuthTokenHelperPosix(std::string const& userName) {
   LookUp(getpwnam_r, userName.c_str());
}

// The system suggests a size that not every entry fits into.
template <class Key>
void AuthTokenHelperPosix::LookUp(int (*query)(Key, passwd*, char*, size_t, passwd**), Key key) {
   constexpr size_t kMaxSize = 1 << 20;
   long const suggested = sysconf(_SC_GETPW_R_SIZE_MAX);
   passwd* found = nullptr;
   int error = ERANGE;
   for (size_t size = suggested > 0 ? suggested : 8192; error == ERANGE && size <= kMaxSize;
        size *= 2) {
      _pwBuffer = std::make_unique<char[]>(size);
      error = query(key, &_pwEntry, _pwBuffer.get(), size, &found);
   }
   if (!found) throw SystemException(error ? error : ENOENT);
}

}
