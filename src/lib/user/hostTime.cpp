#include <sys/time.h>

#include <mutex>

#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>

#include "lib/user/forwardClock.h"

void Hostinfo_GetTimeOfDay(int64_t* time) {
   timeval now;
   if (gettimeofday(&now, nullptr) != 0) Panic("gettimeofday failed!\n");
   *time = int64_t(now.tv_sec) * 1'000'000 + now.tv_usec;
}

int64_t Hostinfo_ReadRealTime() {
   static constinit std::mutex mutex;
   static constinit Tavrik::Lib::ForwardClock clock;
   std::lock_guard guard(mutex);
   int64_t now;
   Hostinfo_GetTimeOfDay(&now);
   return clock.Read(now);
}
