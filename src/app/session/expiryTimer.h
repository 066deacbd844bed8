#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include <tavrik/functor.h>
#include <tavrik/system/scheduledItem.h>

namespace Tavrik {

// One timer of a thread pool for any number of times: it runs at the earliest and is then set for
// the next. Its owner's lock guards it.
class ExpiryTimer {
public:
   // Has `reap` run on a worker at `time` or before. `reap` calls this again for the earliest time
   // that is left. Throws WrongThreadException when that takes a new timer and the calling thread
   // belongs to no thread pool.
   void Schedule(int64_t time, Functor<void> const& reap);

private:
   struct Run {
      std::atomic<bool> hasBegun = false;
   };

   Ref<System::ScheduledItem> _timer;
   int64_t _time = 0;
   std::weak_ptr<Run> _nextRun;  // the timer's function owns it, and a pool that ends drops that
};

}
