#pragma once

#include <cstdint>

#include <tavrik/api.h>

namespace Tavrik::System {

constexpr int64_t InfiniteTimeDuration = -1;

// Microseconds of a clock that never goes backwards: for every timeout, deadline and age.
TAVRIK_API int64_t GetMonotonicTime();
// 100-nanosecond units since 1970.
TAVRIK_API int64_t Get100NsTime();
// The process's user and system time in microseconds.
TAVRIK_API void GetCpuTime(int64_t& user, int64_t& system);
// Microseconds since 1970; never goes backwards.
TAVRIK_API int64_t GetRealTime();

}
