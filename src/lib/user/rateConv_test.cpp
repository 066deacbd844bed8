/*
 * Checks the computed parameters for typical and extreme rates, and the ratios that are turned
 * down.
 */
#include <tavrik/lib/rateConv.h>

#include <gtest/gtest.h>

TEST(WordSizeRateConv, MapsOneClockToTheOther) {
   struct Case {
      uint64_t rate1, base1, rate2, base2;
      RateConv_Params params;
   };
   // The last row has the largest ratio, 2^31, which leaves a shift of 0: 10 * 2^31 = 21474836480
   // must be taken off to reach base 0.
   for (Case const& c : std::initializer_list<Case>{
           {1'000'000, 0, 1'000'000, 7, {0x80000000, 31, 7}},
           {2'400'000'000, 1'000'000'000'000'000, 1'000'000, 5, {0xda740da7, 43, -416666666632}},
           {3, uint64_t(1) << 63, 1, 0, {0xaaaaaaaa, 33, -3074457344902430720}},
           {1, 10, uint64_t(1) << 31, 0, {0x80000000, 0, -21474836480}}}) {
      SCOPED_TRACE(c.rate1);
      RateConv_Params params;
      ASSERT_TRUE(RateConv_ComputeParams(c.rate1, c.base1, c.rate2, c.base2, &params));
      EXPECT_EQ(params.mult, c.params.mult);
      EXPECT_EQ(params.shift, c.params.shift);
      EXPECT_EQ(params.add, c.params.add);
   }
   RateConv_Ratio ratio;
   // 2^32 is 0.5 * 2^33 and 2^-33 is 0.5 * 2^-32: each exponent is one step out of range.
   EXPECT_FALSE(RateConv_ComputeRatio(1, uint64_t(1) << 32, &ratio));
   EXPECT_FALSE(RateConv_ComputeRatio(uint64_t(1) << 33, 1, &ratio));
   EXPECT_FALSE(RateConv_ComputeRatio(0, 1, &ratio));
}
