#include "system/stream/acceptingMixin.h"

#include <tavrik/system/threadPool.h>

namespace Tavrik::System {

static constexpr int64_t kRetryMicroseconds = 100'000;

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
   if (_failureLines.IsDue()) LogAcceptFailure(error);
}

}
