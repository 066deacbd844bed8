/*
 * Takes a meter through its life in a registry: sampling, publishing, hiding a counter and
 * unpublishing. One side is written through MeterAccumulator and the other is read through
 * MeterAccessor or a query, so the two are linked only by counter names. Each test has a registry
 * of its own.
 */
#include <tavrik/perfCounter/meterAccumulator.h>

#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/perfCounter/meterAccessor.h>
#include "perfCounter/registryImpl.h"

namespace Tavrik::PerfCounter {

namespace {

std::string Read(MeterAccessor& accessor) {
   accessor.Refresh();
   // The qualified call leaves out the object's own description and yields just the figures.
   return accessor.Meter::ToString();
}

}

// What one component samples is what another one reads.
TEST(MeterAccumulator, ShowsItsSamplesToTheAccessor) {
   auto registry = MakeRef<RegistryImpl>();
   auto meter = MakeRef<MeterAccumulator>(registry.Get(), "/requests");
   auto accessor = MakeRef<MeterAccessor>(registry.Get(), "/requests");
   // Nothing is published yet, and the accessor shows missing counters as -1.
   EXPECT_EQ(Read(*accessor), " total=-1 numSamples=-1 min=-1 max=-1 mean=-1");

   meter->Publish();
   EXPECT_EQ(Read(*accessor), " total=0 numSamples=0 min=0 max=0 mean=0");
   meter->Sample(4);
   meter->Sample(11);
   // 4 + 11 = 15, and 15 / 2 is cut to 7.
   EXPECT_EQ(Read(*accessor), " total=15 numSamples=2 min=4 max=11 mean=7");
   EXPECT_TRUE(accessor->Equals(meter.Get()));

   EXPECT_THROW(meter->SetCounterVisible(Meter::MEAN, false), InvalidStateException);
   EXPECT_THROW(meter->Publish(), InvalidStateException);
   meter->Unpublish();
   EXPECT_THROW(meter->Unpublish(), InvalidStateException);
   meter->SetCounterVisible(Meter::MEAN, false);
   meter->Publish();
   // The hidden mean now reads as missing, while the other figures have outlived the unpublishing.
   EXPECT_EQ(Read(*accessor), " total=15 numSamples=2 min=4 max=11 mean=-1");

   // The registry holds the last reference.
   MeterAccumulator* published = meter.Get();
   meter.Reset();
   // Gives up the registry's reference too, so the object may be gone afterwards and the pointer
   // must not be used again.
   published->Unpublish();
   EXPECT_EQ(Read(*accessor), " total=-1 numSamples=-1 min=-1 max=-1 mean=-1");
}

TEST(MeterAccumulator, InitialValueAndBounds) {
   auto registry = MakeRef<RegistryImpl>();
   auto meter = MakeRef<MeterAccumulator>(registry.Get(), "/size", Value{true, 5}, Value{true, 1},
                                          Value{true, 9});
   // The initial value fills every figure except the number of samples.
   EXPECT_EQ(meter->Meter::ToString(), " total=5 numSamples=0 min=5 max=5 mean=5");
   meter->Sample(7);
   // The total continues from 5, but the first sample replaces min, max and mean.
   EXPECT_EQ(meter->Meter::ToString(), " total=12 numSamples=1 min=7 max=7 mean=7");

   meter->Publish();
   Ref<Query> query;
   registry->CreateRegexQuery("^/size/", true, query);
   QueryResults results;
   query->Execute(results);
   std::string described;
   for (auto const& [name, result] : results) {
      Metadata* counter = result->GetMetadata();
      described += name + (counter->GetType() == CUMULATIVE ? " runs " : " is ") +
                   std::to_string(counter->GetLowerBound().value) + ".." +
                   std::to_string(counter->GetUpperBound().value) + "\n";
   }
   // The upper bound -1 belongs to the running counters, which have no limit; numSamples starts at
   // 0 although the lower bound given is 1.
   EXPECT_EQ(described,
             "/size/max is 1..9\n/size/mean is 1..9\n/size/min is 1..9\n"
             "/size/numSamples runs 0..-1\n/size/total runs 1..-1\n");
   meter->Unpublish();
}

}
