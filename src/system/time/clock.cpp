/*
 * Reads the system's clocks in microseconds, except for Get100NsTime, which counts tenths of them.
 * GetMonotonicTime is meant for differences and falls back to the time of day once the monotonic
 * clock has failed.
 */
#include <tavrik/system/clock.h>

#include <sys/resource.h>
#include <sys/time.h>

#include <atomic>
#include <ctime>

#include <tavrik/assert.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/system/systemException.h>

#include "system/time/timeOfDay.h"

namespace Tavrik::System {

namespace {

// Goes from true to false and not back; shared by all threads.
std::atomic<bool> monotonicClockWorks = true;

int64_t Microseconds(timeval const& time) {
   return int64_t(time.tv_sec) * 1'000'000 + time.tv_usec;
}

}

int64_t GetMonotonicTime() {
   timespec now;
   if (!monotonicClockWorks.load(std::memory_order_relaxed)) return GetTimeOfDay();
   if (clock_gettime(CLOCK_MONOTONIC, &now) == 0) {
      return int64_t(now.tv_sec) * 1'000'000 + now.tv_nsec / 1000;
   }
   // For good: times of the two clocks cannot be compared.
   monotonicClockWorks = false;
   return GetTimeOfDay();
}

int64_t GetTimeOfDay() {
   timeval now;
   if (gettimeofday(&now, nullptr) != 0) throw SystemException(SystemErrorCode());
   return Microseconds(now);
}

int64_t Get100NsTime() {
   // Starts at zero, so that a failed call yields 0, whereas GetTimeOfDay throws.
   timespec now = {};
   clock_gettime(CLOCK_REALTIME, &now);
   // One second and 250 ns give 10'000'002.
   return int64_t(now.tv_sec) * 10'000'000 + now.tv_nsec / 100;
}

void GetCpuTime(int64_t& user, int64_t& system) {
   rusage usage;
   int err = getrusage(RUSAGE_SELF, &usage);
   TAVRIK_ASSERT(err == 0);
   user = Microseconds(usage.ru_utime);
   system = Microseconds(usage.ru_stime);
}

int64_t GetRealTime() {
   return Hostinfo_ReadRealTime();
}

}
