#include "app/session/expiryTimer.h"

#include <algorithm>

#include <tavrik/system/clock.h>
#include <tavrik/system/threadPool.h>

namespace Tavrik {

void ExpiryTimer::Schedule(int64_t time, Functor<void> const& reap) {
   auto const nextRun = _nextRun.lock();
   bool const isPending = nextRun && !nextRun->hasBegun;
   if (isPending && time >= _time) return;
   System::ThreadPool* const pool = System::GetThreadPool();
   // A timer that is too late to cancel runs now, and schedules what is left.
   if (isPending && !_timer->Cancel()) return;

   auto const run = std::make_shared<Run>();
   auto const begin = [run, reap] {
      run->hasBegun = true;
      reap.Invoke();
   };
   pool->ScheduleTimer(begin, std::max<int64_t>(time - System::GetMonotonicTime(), 0), _timer);
   _time = time;
   _nextRun = run;
}

}
