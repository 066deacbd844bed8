#include "lib/misc/userDatabase.h"

#include <pwd.h>

#include <cerrno>
#include <vector>

namespace Tavrik::Lib {

namespace {

template <typename Key>
std::optional<std::string> LookUp(int (*query)(Key, passwd*, char*, size_t, passwd**), Key key,
                                  char* passwd::*field) {
   size_t constexpr kMaxSize = 1 << 20;
   passwd record;
   passwd* found = nullptr;
   for (std::vector<char> buffer(1024); buffer.size() <= kMaxSize;
        buffer.resize(buffer.size() * 2)) {
      if (query(key, &record, buffer.data(), buffer.size(), &found) == ERANGE) continue;
      if (!found) break;
      return record.*field;
   }
   return {};
}

}

std::optional<std::string> UserName(uid_t user) {
   return LookUp(getpwuid_r, user, &passwd::pw_name);
}

std::optional<std::string> HomeDirectory(char const* userName) {
   return LookUp(getpwnam_r, userName, &passwd::pw_dir);
}

}
