/*
 * Compares the clocks with those of std::chrono to catch a wrong unit or epoch.
 */
#include <tavrik/system/clock.h>

#include <chrono>

#include <gtest/gtest.h>

#include "system/time/timeOfDay.h"

using namespace std::chrono;
using namespace Tavrik::System;

TEST(Clock, UnitsAreMicroseconds) {
   auto steady = [] {
      return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
   };
   int64_t before = steady();
   int64_t now = GetMonotonicTime();
   EXPECT_LE(before, now);
   EXPECT_LE(now, steady());

   int64_t constexpr kMinute = 60'000'000;
   // A minute of tolerance allows for slow runs and clock adjustments, while a unit wrong by a
   // factor of ten would be off by decades.
   int64_t wall = duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
   EXPECT_NEAR(GetTimeOfDay(), wall, kMinute);
   EXPECT_NEAR(GetRealTime(), wall, kMinute);
   EXPECT_NEAR(Get100NsTime() / 10, wall, kMinute);
}
