#pragma once

#include <optional>
#include <string>

namespace Tavrik::Connect {

// The socket directory that a configuration's link names. Logs why there is none.
std::optional<std::string> FollowConfigLink(std::string const& link);

}
