#pragma once

#include <algorithm>
#include <cstdint>

#include <tavrik/system/clock.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>

namespace Tavrik::Http {

// Waits, with the object's lock held, for something that the pool's workers bring about. Throws
// TimeoutException when the time is over (negative: never), and CanceledException when the pool
// shuts down: it may complete nothing any more, and be waiting for this thread.
template <class Predicate>
void AwaitWorkers(System::WaitableObject& object, System::ThreadPool& pool, int64_t microseconds,
                  Predicate const& isDone) {
   constexpr int64_t kLookAfter = 500000;
   int64_t const start = System::GetMonotonicTime();
   while (!isDone()) {
      if (pool.IsShuttingDown()) throw CanceledException();
      int64_t const left =
         microseconds < 0 ? kLookAfter : microseconds - (System::GetMonotonicTime() - start);
      if (left <= 0) throw TimeoutException();
      object.TimedWait(std::min(left, kLookAfter));
   }
}

}
