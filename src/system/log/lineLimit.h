#pragma once

#include <atomic>
#include <cstdint>

#include <tavrik/system/clock.h>

namespace Tavrik::System {

// For what peers can make go wrong as often as they like. They don't decide how soon the log files
// have rolled over.
class LineLimit {
public:
   // True once a second at most.
   bool IsDue() {
      constexpr int64_t kPause = 1'000'000;
      int64_t const now = GetMonotonicTime();
      int64_t due = _next;
      return now >= due && _next.compare_exchange_strong(due, now + kPause);
   }

private:
   std::atomic<int64_t> _next = 0;
};

}
