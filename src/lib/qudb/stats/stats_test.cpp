/*
 * Runs a counter with a ring of three samples through its life: sampling, publishing, deletion and
 * creation anew, also while another thread samples it. The fixture declares and creates the
 * counter "c", so tests start with an empty ring.
 */
#include <tavrik/lib/qudb/stats.h>

#include <thread>

#include <gtest/gtest.h>

namespace {

class StatsTest : public testing::Test {
protected:
   StatsTest() {
      Qudb_AllocDb(&db);
      Qudb_AllocCtx(db, &ctx);
      EXPECT_EQ(QudbStats_DeclCounter(db, "/", "c"), 0);
      EXPECT_EQ(QudbStats_CreateCounter(ctx, "c", 3), 0);
   }
   ~StatsTest() {
      Qudb_FreeCtx(ctx);
      Qudb_ReleaseDb(db);
   }

   std::string Published() {
      EXPECT_EQ(QudbStats_PublishCounter(ctx, "c"), 0);
      std::string values;
      for (char const* path : {"c/min", "c/avg", "c/max", "c/val"}) {
         char value[24];
         EXPECT_EQ(Qudb_Get(ctx, path, value, sizeof value), 0);
         values += (values.empty() ? "" : " ") + std::string(value);
      }
      return values;
   }

   QudbDb* db;
   QudbCtx* ctx;
};

}

TEST_F(StatsTest, PublishesWhatIsInTheRing) {
   EXPECT_EQ(Published(), "-1 -1 -1 -1");
   // Each row adds one sample, and the ring holds the last three. The third value falls from 3000
   // to 1000 and leaves a gap; after the fourth, the ring has 1000, a gap and 10, hence 10 505
   // 1000 10. The fifth is (30 - 10) * 1000 / 1000 = 20.
   for (auto const& [value, interval, published] :
        std::vector<std::tuple<uint64_t, uint64_t, char const*>>{
           {1000, 2000, "-1 -1 -1 -1"},
           {3000, 2000, "1000 1000 1000 1000"},
           {1000, 1000, "1000 1000 1000 -1"},
           {10, 0, "10 505 1000 10"},
           {30, 1000, "10 15 20 20"},
           {40, UINT64_MAX, "10 15 20 -1"},
           {5'000'000'000, 0, "20 2500000010 5000000000 5000000000"}}) {
      EXPECT_EQ(QudbStats_SampleCounter(ctx, "c", value, interval), 0);
      EXPECT_EQ(Published(), published);
   }
   uint64_t last;
   EXPECT_EQ(QudbStats_GetLastSample(ctx, "c", &last), 0);
   EXPECT_EQ(last, 5'000'000'000u);
}

TEST_F(StatsTest, OnlyTheAddressOfALiveRingCounts) {
   EXPECT_EQ(QudbStats_CreateCounter(ctx, "c", 3), QUDB_E_EXISTS);
   EXPECT_EQ(QudbStats_Exists(ctx, "c"), 0);
   char former[24];
   Qudb_Get(ctx, "c/ptr", former, sizeof former);
   EXPECT_EQ(QudbStats_DeleteCounter(ctx, "c"), 0);
   EXPECT_EQ(QudbStats_DeleteCounter(ctx, "c"), 1);
   EXPECT_EQ(QudbStats_Exists(ctx, "c"), 1);
   EXPECT_EQ(QudbStats_CreateCounter(ctx, "c", 0), QUDB_E_BAD_ARG);
   // The address of the deleted ring is refused like one that never was, and like text that is no
   // address. Only null has a result of its own.
   for (auto const& [text, result] : std::vector<std::pair<char const*, int>>{
           {former, -1}, {"0x1000", -1}, {"nonsense", -1}, {"0x0", -2}}) {
      Qudb_Set(ctx, "c/ptr", text);
      EXPECT_EQ(QudbStats_SampleCounter(ctx, "c", 1, 0), result) << text;
   }
}

TEST_F(StatsTest, ACounterMayGoUnderItsSampler) {
   // Its results are ignored, as the counter may be absent at that moment. The jthread stops and
   // joins when the test ends, even by a failed ASSERT, and so before the fixture frees the
   // database.
   std::jthread const sampler([&](std::stop_token stop) {
      QudbCtx* own;
      Qudb_AllocCtx(db, &own);
      while (!stop.stop_requested()) QudbStats_SampleCounter(own, "c", 1, 0);
      Qudb_FreeCtx(own);
   });
   for (int i = 0; i < 2000; ++i) {
      ASSERT_EQ(QudbStats_DeleteCounter(ctx, "c"), 0);
      ASSERT_EQ(QudbStats_CreateCounter(ctx, "c", 3), 0);
   }
}
