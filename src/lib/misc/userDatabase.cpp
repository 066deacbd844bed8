#include "lib/misc/userDatabase.h"

#include <tavrik/system/systemException.h>

#include "posix/user/authTokenHelperPosix.h"

namespace Tavrik::Lib {

template <typename Key>
static std::optional<std::string> LookUp(Key const& user, char* passwd::*field) {
   try {
      return System::AuthTokenHelperPosix(user).GetToken()->*field;
   } catch (SystemException const&) {
      return {};
   }
}

std::optional<std::string> UserName(uid_t user) {
   return LookUp(user, &passwd::pw_name);
}

std::optional<std::string> HomeDirectory(char const* userName) {
   return LookUp(std::string(userName), &passwd::pw_dir);
}

}
