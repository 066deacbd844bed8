#pragma once

#include <string>

#include "lib/misc/secret.h"

// What the host program has set for the whole process. Any thread.
namespace Tavrik::Connect {

// Settled by the first call.
std::string const& GetDaemonPath();
// Empty for none.
Lib::Secret GetMungingKey();
std::string GetRunDirectory();

}
