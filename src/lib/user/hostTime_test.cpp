#include <gtest/gtest.h>

#include "lib/user/forwardClock.h"

TEST(HostTime, SettingTheClockBackDelaysNothing) {
   Tavrik::Lib::ForwardClock clock;
   EXPECT_EQ(clock.Read(1000), 1000);
   EXPECT_EQ(clock.Read(400), 1001);
   EXPECT_EQ(clock.Read(450), 1051);
   EXPECT_EQ(clock.Read(100), 1052);
   EXPECT_EQ(clock.Read(5000), 5952);
}
