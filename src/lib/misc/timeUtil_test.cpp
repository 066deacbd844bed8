#include <tavrik/lib/timeUtil.h>

#include <cstdlib>
#include <vector>

#include <gtest/gtest.h>

#include "lib/misc/heapText.h"

using Tavrik::Lib::HeapText;

TEST(TimeUtil, DaysPassMonthsLeapDaysAndYears) {
   struct Case {
      TimeUtil_Date from;
      unsigned days;
      TimeUtil_Date to;
   };
   for (auto const& [from, days, to] :
        std::vector<Case>{{{2008, 2, 28, 1, 2, 3}, 1, {2008, 2, 29, 1, 2, 3}},
                          {{2100, 2, 28}, 1, {2100, 3, 1}},
                          {{2000, 2, 28}, 1, {2000, 2, 29}},
                          {{2007, 12, 31}, 1, {2008, 1, 1}},
                          {{2007, 3, 1}, 400 * 365 + 97, {2407, 3, 1}}}) {
      TimeUtil_Date date = from;
      TimeUtil_DaysAdd(&date, days);
      EXPECT_FALSE(TimeUtil_DateLowerThan(&date, &to) || TimeUtil_DateLowerThan(&to, &date))
         << date.year << '-' << date.month << '-' << date.day;
   }
}

TEST(TimeUtil, CountsDaysFromToday) {
   TimeUtil_Date date;
   TimeUtil_PopulateWithCurrent(true, &date);
   TimeUtil_DaysAdd(&date, 40);
   unsigned const left = TimeUtil_DaysLeft(&date);
   EXPECT_TRUE(left == 40 || left == 39) << left;  // midnight may have passed
   date.year += 5;
   EXPECT_EQ(TimeUtil_DaysLeft(&date), 1025u);
   date.year -= 6;
   EXPECT_EQ(TimeUtil_DaysLeft(&date), 0u);
}

TEST(WordSizeTimeUtil, FormatsTimesBeyond32Bits) {
   setenv("TZ", "UTC", 1);
   EXPECT_STREQ(HeapText(TimeUtil_GetTimeFormat(0)).get(), "Thu Jan  1 00:00:00 1970");
   EXPECT_STREQ(HeapText(TimeUtil_GetTimeFormat(4294967296)).get(), "Sun Feb  7 06:28:16 2106");
   EXPECT_EQ(TimeUtil_GetTimeFormat(INT64_MAX), nullptr);
}
