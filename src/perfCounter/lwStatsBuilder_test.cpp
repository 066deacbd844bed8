/*
 * Pins down the keys that the builder composes and the figures that the accumulators report.
 * Samples go in through Insert and come out as the text of Serialize, one "name value" line per
 * figure, so a single comparison covers path, order and arithmetic.
 */
#include <tavrik/perfCounter/lwStatsBuilder.h>

#include <gtest/gtest.h>

#include <limits>

#include <tavrik/exception.h>

namespace Tavrik::PerfCounter {

namespace {

std::string Print(LwStatsBuilderImpl& builder) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   builder.Serialize(text.Get());
   return text->ToString();
}

// The figures of samples gathered by one kind of accumulator.
template <class T>
std::string Gather(std::vector<long long> const& samples) {
   LwStatsBuilderImpl builder;
   Factory<T> factory;
   for (long long sample : samples) builder.Insert("K", sample, factory);
   return Print(builder);
}

}

// Providers rely on the path: a wrong one mixes the figures of two components.
TEST(LwStatsBuilder, KeysFollowTheOpenLevels) {
   LwStatsBuilderImpl builder;
   EXPECT_EQ(builder.GetContext(), "/");
   builder.Push("ThreadPool");
   builder.Push("Pool", "io");
   EXPECT_EQ(builder.GetContext(), "/ThreadPool/Pool='io'/");
   builder.Insert("Running", 2);
   // Starts again at the root, which is why "Own" below appears as "/Own" and not under the pool.
   builder.PushContext();
   builder.Push("Left open");
   builder.Pop();
   builder.Insert("Own", 1);
   builder.Push("Left open");
   // Closes the level left open as well, so the next "Running" meets the earlier one: 2 + 5 = 7.
   builder.PopContext();
   builder.Insert("Running", 5);
   builder.Pop();
   builder.Insert("Workers", 9);
   builder.Pop();

   EXPECT_EQ(Print(builder),
             "/Own/total 1\n"
             "/ThreadPool/Pool='io'/Running/total 7\n"
             "/ThreadPool/Workers/total 9\n");
   long long total = -1;
   EXPECT_TRUE(builder.GetTotalCount("/ThreadPool/Workers", total));
   EXPECT_EQ(total, 9);
   // The key lacks its path and isn't found; total is set to 0 even so.
   EXPECT_FALSE(builder.GetTotalCount("Workers", total));
   EXPECT_EQ(total, 0);

   // Reset must cope with open levels and return to the root.
   builder.Push("Left open");
   builder.Reset();
   EXPECT_EQ(builder.GetContext(), "/");
   EXPECT_EQ(Print(builder), "");
}

TEST(LwAccumulator, Figures) {
   // The mean is -5 / 2, and integer division cuts it towards zero to -2.
   EXPECT_EQ(Gather<LwMeterAccumulator>({-7, 2}),
             "/K/total -5\n/K/numSamples 2\n/K/min -7\n/K/max 2\n/K/mean -2\n");
   // Five samples exceed the history of four, so 1 is missing there but still counts in total and
   // min.
   EXPECT_EQ(Gather<LwHistoryMeterAccumulator>({1, 2, 3, 4, 5}),
             "/K/total 15\n/K/numSamples 5\n/K/min 1\n/K/max 5\n/K/mean 3\n"
             "/K/HIST_0 2\n/K/HIST_1 3\n/K/HIST_2 4\n/K/HIST_3 5\n");
   // Counters that run for years may wrap, and must not trap.
   EXPECT_EQ(Gather<LwCounter>({std::numeric_limits<long long>::max(), 1}),
             "/K/total -9223372036854775808\n");
   // The mean comes from the wrapped total: -9223372036854775808 / 2.
   EXPECT_EQ(Gather<LwMeterAccumulator>({std::numeric_limits<long long>::max(), 1}),
             "/K/total -9223372036854775808\n/K/numSamples 2\n/K/min 1\n"
             "/K/max 9223372036854775807\n/K/mean -4611686018427387904\n");
}

TEST(LwAccumulator, MergesItsOwnKindOnly) {
   LwStatsBuilderImpl builder;
   Factory<LwMeterAccumulator> meters;
   LwMeterAccumulator source(10, 2, 3, 7);
   builder.Insert("Meter", &source, meters);
   // Without a factory an existing meter is still used, and 20 counts as one sample. Together with
   // two merges of the source the total is 10 + 20 + 10 = 40 over 2 + 1 + 2 = 5 samples, mean 8.
   builder.Insert("Meter", 20);
   builder.Insert("Meter", &source, meters);
   std::string const merged =
      "/Meter/total 40\n/Meter/numSamples 5\n/Meter/min 3\n/Meter/max 20\n/Meter/mean 8\n";
   EXPECT_EQ(Print(builder), merged);

   LwCounter counter;
   EXPECT_THROW(builder.Insert("Meter", &counter, meters), TypeMismatchException);
   // The refused merge must leave the figures as they were.
   EXPECT_EQ(Print(builder), merged);
   LwHistoryMeterAccumulator history;
   EXPECT_THROW(history.Merge(&source), NotSupportedException);
}

}
