#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include <tavrik/system/clock.h>

namespace Tavrik::System {

// For what peers can make go wrong as often as they like. They don't decide how soon the log files
// have rolled over.
class LineLimit {
public:
   // For lines of which each tells something, as long as they are few.
   static constexpr int kSeveral = 16;

   // After a pause of as many seconds, `atOnce` lines may come together.
   explicit constexpr LineLimit(int atOnce = 1) : _ahead((atOnce - 1) * kPause) {}

   // True once a second at most, in the long run.
   bool IsDue() {
      int64_t const now = GetMonotonicTime();
      int64_t due = _next;
      while (due <= now + _ahead) {
         if (_next.compare_exchange_weak(due, std::max(due, now) + kPause)) return true;
      }
      return false;
   }

private:
   static constexpr int64_t kPause = 1'000'000;

   int64_t const _ahead;
   std::atomic<int64_t> _next = 0;
};

}
