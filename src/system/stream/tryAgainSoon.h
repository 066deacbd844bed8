#pragma once

#include <cstdint>
#include <new>

#include <tavrik/system/thread.h>
#include <tavrik/system/threadPool.h>

namespace Tavrik::System {

constexpr int64_t kShortPause = 100'000;  // microseconds

// For what others count on while something is short, such as a server that accepts. The function
// that `make` returns runs in a moment, on a worker of the calling thread's pool, and is let go
// when that ends first. Only where there is no memory even for a timer, the caller waits for it.
template <class F>
void TryAgainSoon(F const& make) {
   ThreadPool* const pool = GetThreadPool();
   while (!pool->IsShuttingDown()) {
      try {
         Ref<ScheduledItem> timer;
         return pool->ScheduleTimer(make(), kShortPause, timer);
      } catch (std::bad_alloc const&) {
         GetThisThread()->Sleep(kShortPause);
      }
   }
}

// The same for a thread that has nothing else to do: repeats `action` until there is memory for it.
template <class F>
auto InsistOn(F const& action) {
   for (;;) {
      try {
         return action();
      } catch (std::bad_alloc const&) {
         GetThisThread()->Sleep(kShortPause);
      }
   }
}

}
