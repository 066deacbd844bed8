#include "posix/user/authTokenHelperPosix.h"

#include <tavrik/system/systemException.h>

#include "posix/user/accountLookUp.h"

namespace Tavrik::System {

AuthTokenHelperPosix::AuthTokenHelperPosix(uint32_t userId) {
   if (int error = LookUpAccount(getpwuid_r, userId, _pwEntry, _pwBuffer))
      throw SystemException(error);
}

AuthTokenHelperPosix::AuthTokenHelperPosix(std::string const& userName) {
   if (userName.find('\0') != userName.npos)
      throw SystemException(ENOENT);  // it names another user
   if (int error = LookUpAccount(getpwnam_r, userName.c_str(), _pwEntry, _pwBuffer))
      throw SystemException(error);
}

}
