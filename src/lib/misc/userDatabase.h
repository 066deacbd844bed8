#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

namespace Tavrik::Lib {

// From the system's user database; empty for unknown users.
std::optional<std::string> UserName(uid_t user);
std::optional<std::string> HomeDirectory(char const* userName);

}
