#pragma once

#include <cstdint>
#include <limits>

#include <tavrik/system/clock.h>

// A deadline is a time of the monotonic clock, in microseconds.
namespace Tavrik::System {

constexpr int64_t kNoDeadline = std::numeric_limits<int64_t>::max();

// A negative time means no limit.
inline int64_t DeadlineAfter(int64_t microseconds) {
   int64_t deadline;
   if (microseconds < 0 || __builtin_add_overflow(GetMonotonicTime(), microseconds, &deadline))
      return kNoDeadline;
   return deadline;
}

}
