#include "system/stream/acceptingMixin.h"

#include <tavrik/system/clock.h>
#include <tavrik/system/threadPool.h>

namespace Tavrik::System {

static constexpr int64_t kRetryMicroseconds = 100'000;
static constexpr int64_t kFailureLineMicroseconds = 1'000'000;

void AcceptingMixin::ContinueAccepting() {
   try {
      StartAccept();
   } catch (Exception const& error) {
      ThreadPool* const pool = GetThreadPool();
      if (pool->IsShuttingDown()) return;
      ReportAcceptFailure(error);
      Ref<ScheduledItem> timer;
      pool->ScheduleTimer(MakeFunctor(this, &AcceptingMixin::ContinueAccepting), kRetryMicroseconds,
                          timer);
   }
}

void AcceptingMixin::ReportAcceptFailure(Exception const& error) {
   int64_t const now = GetMonotonicTime();
   int64_t due = _nextFailureLine;
   if (now >= due && _nextFailureLine.compare_exchange_strong(due, now + kFailureLineMicroseconds))
      LogAcceptFailure(error);
}

}
