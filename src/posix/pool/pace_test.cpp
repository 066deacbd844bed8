/*
 * Feeds a Pace with items and times that are plain numbers, and so checks its arithmetic without
 * any real waiting.
 */
#include "posix/pool/pace.h"

#include <gtest/gtest.h>

namespace Tavrik::System {

static void RunItems(Pace& pace, int count, int64_t duration) {
   for (int i = 0; i < count; i++) pace.End(pace.Begin(), duration);
}

// Whoever is taken for quick by mistake keeps sleeping workers from items that wait.
TEST(Pace, OnlyManyShortItemsMakeWorkersQuick) {
   struct Case {
      char const* name;
      int shortItems, longItems;  // in 20 ms
      int quickWorkers;
   };
   // 910 items at 50 us each in 20 ms make 2 quick workers, rounded down. 6000 make 15, enough for
   // any number, as KeepsUp asks for no more than the 4 processors.
   for (Case const& c : {Case{"a trickle", 100, 0, 0},
                         {"work for two", 900, 10, 2},
                         {"more than the processors", 6000, 0, 25},
                         {"many that block briefly", 3000, 3000, 0}}) {
      SCOPED_TRACE(c.name);
      Pace pace(4);
      RunItems(pace, c.shortItems, 10);
      RunItems(pace, c.longItems, 200);
      pace.Measure(20'000);
      for (int workers = 1; workers <= 25; workers++)
         EXPECT_EQ(pace.KeepsUp(workers), workers <= c.quickWorkers) << workers;
   }
}

TEST(Pace, AWorkerThatBlocksCountsForTwoTicksAtMost) {
   Pace pace(4);
   int64_t now = 20'000;
   auto tick = [&] {
      RunItems(pace, 2000, 10);
      pace.Measure(now += Pace::kTick);
   };
   tick();
   int64_t const blocked = pace.Begin();
   tick();
   tick();
   EXPECT_EQ(pace.GetMoving(), 0);
   // The item began two periods ago and is no longer counted, so End must not take it off again:
   // the number would become -1.
   pace.End(blocked, 2 * Pace::kTick);
   EXPECT_EQ(pace.GetMoving(), 0);
   EXPECT_TRUE(pace.IsBrisk());
   pace.Measure(now + Pace::kTick);
   EXPECT_FALSE(pace.IsBrisk());
}

}
