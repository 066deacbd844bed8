#pragma once

#include <string>

#include <tavrik/api.h>

namespace Tavrik::System {

// Empty when unknown.
TAVRIK_API std::string GetHostName();
// Stays the same for the life of the machine; empty when unknown.
TAVRIK_API std::string GetHostUuid();

}
