#pragma once

#include <cstdint>
#include <new>

#include <tavrik/system/thread.h>
#include <tavrik/system/threadPool.h>

namespace Tavrik::System {

constexpr int64_t kShortPause = 100'000;  // microseconds

// For what needs memory to go on. The function that `make` returns runs in a moment, on a worker of
// the calling thread's pool, and is let go when that ends first. Where there is no memory even for
// a timer, the caller waits for it, but only for a second. False then: he had better fail, since he
// may hold just what all are waiting for.
template <class F>
bool TryAgainIfPossible(F const& make) {
   ThreadPool* const pool = GetThreadPool();
   for (int tries = 10; !pool->IsShuttingDown(); GetThisThread()->Sleep(kShortPause)) {
      try {
         Ref<ScheduledItem> timer;
         pool->ScheduleTimer(make(), kShortPause, timer);
         break;
      } catch (std::bad_alloc const&) {
         if (--tries == 0) return false;
      }
   }
   return true;
}

// For what others count on while something is short, such as a server that accepts: it waits for as
// long as it takes.
template <class F>
void TryAgainSoon(F const& make) {
   while (!TryAgainIfPossible(make)) continue;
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
