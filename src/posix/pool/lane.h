#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <optional>

#include <tavrik/ref.h>

#include "posix/pool/threadPoolHelper.h"
#include "posix/pool/workQueue.h"
#include "posix/thread/briefLock.h"

namespace Tavrik::System {

// The items of one worker, the driver, who has collected them and is going to run them all. Others
// only look in once a tick, and may take the lane away from him at any time. Times are in
// microseconds.
class alignas(64) Lane {
public:
   struct Tally {
      int64_t passes = 0;  // that have found something,
      int64_t events = 0;  // so much
      int64_t items = 0;   // have run,
      int64_t busy = 0;    // for so long
      int64_t stalls = 0;
   };

   // Makes the calling thread the driver, unless there is one.
   bool Enter();
   // Books the end of the driver's last item and gives the next one. Without one he has to collect,
   // and bring what he finds. False when the caller is no longer the driver.
   bool Next(RefVector<Worker>& collected, Ref<Worker>& item);
   // Takes what the driver's item schedules, to run right behind it. If that makes more than one,
   // all of them had better run side by side: then it takes nothing, and gives the first one back.
   bool Keep(Ref<Worker>& item, Ref<Worker>& earlier);
   // The lane that the driver's next registration is to go to; none: this one.
   std::optional<int> TakeDiversion();

   // Whether the driver has been at one item since before then.
   bool IsStalled(int64_t time);
   // Whether the last driver has finished more than a few.
   bool HasMadeProgress();
   // Returns the group of the driver's last item; none: there is no driver.
   std::optional<ThreadLabel> Vacate();
   // While it is vacant.
   void MoveItems(WorkQueue& queue);
   Tally TakeTally();
   void Divert(int registrations, int toLane);

private:
   // So many items may run one right behind the other. Then the rest of the lane has its turn.
   static constexpr int kLongestChain = 4;

   bool IsCallerDriver() const { return _driver == pthread_self(); }

   BriefLock _lock;
   std::optional<pthread_t> _driver;
   RefVector<Worker> _items;
   size_t _taken = 0;  // of them
   Ref<Worker> _followUp;
   int _chain = 0;
   int64_t _finished = 0;  // by the driver
   Tally _tally;
   int _diversions = 0;
   int _divertTo = 0;

   // Of the driver's last item.
   ThreadLabel _label = ThreadLabel::Task;
   int64_t _begin = 0;  // 0: it has ended
   bool _hasScheduled = false;
};

}
