#pragma once

#include <cstdint>

namespace Tavrik::System {

// Microseconds since 1970, by the clock that may be set back. Throws SystemException.
int64_t GetTimeOfDay();

}
