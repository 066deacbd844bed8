/*
 * Checks how counters recorded by a thread reach the process-wide map and become visible to
 * queries. Samples go into a builder belonging to the calling thread, and the end of the outermost
 * TlsScope merges them into the published map, which registers its entries with the counter
 * registry. The tests write through Record or RecordAs and read back through a registry query, so
 * they cover the whole path. The map and registry are shared by the process, while the fixture
 * supplies a captured log in which merge and publish failures can be read.
 */
#include <tavrik/perfCounter/accumulatorMap.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include <tavrik/exception.h>
#include <tavrik/perfCounter/query.h>
#include "main/logger/capturedLog.h"
#include "system/perThread.h"

namespace Tavrik::PerfCounter {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using TlsScope = PublishedAccumulatorMap::TlsScope;

class AccumulatorMapTest : public testing::Test {
protected:
   // The log member is built before this body runs, so its logger already exists here.
   AccumulatorMapTest() { Service::SetDefaultLogger(log.logger.Get()); }

   static void Record(std::string const& key, long long sample) {
      GetPublishedAccumulatorMap()->GetTlsMapBuilder()->Insert(key, sample);
   }

   template <class T>
   static void RecordAs(std::string const& key, long long sample) {
      // The factory decides the kind of accumulator made for a new key; Record leaves that to the
      // builder, which makes a plain LwCounter.
      Factory<T> factory;
      GetPublishedAccumulatorMap()->GetTlsMapBuilder()->Insert(key, sample, factory);
   }

   // All counters that queries can see, each as "name value".
   static std::vector<std::string> Visible() {
      Ref<Query> query;
      GetCounterRegistry()->CreateRegexQuery("", true, query);
      QueryResults results;
      query->Execute(results);
      std::vector<std::string> lines;
      for (auto const& [name, result] : results)
         lines.push_back(name + " " + std::to_string(result->GetValue().value));
      return lines;
   }

   Service::CapturedLog log;
};

TEST_F(AccumulatorMapTest, OutermostScopePublishes) {
   {
      TlsScope outer;
      {
         TlsScope inner;
         Record("Requests", 2);
         // Repeated calls inside the open scopes must yield the same builder, or samples of one
         // work item would be spread over several.
         EXPECT_EQ(GetPublishedAccumulatorMap()->GetTlsMapBuilder(),
                   GetPublishedAccumulatorMap()->GetTlsMapBuilder());
      }
      // The inner scope has ended, but the outer one is still open, so nothing has been merged
      // yet.
      EXPECT_THAT(Visible(), IsEmpty());
   }
   // The builder's root context puts "/" before the key and LwCounter adds "/total" after it.
   EXPECT_THAT(Visible(), ElementsAre("/Requests/total 2"));

   std::thread([] {
      TlsScope scope;
      Record("Requests", 5);
      Record("Errors", 1);
   }).join();
   // The second thread's 5 joins the 2 already published under the same key, giving 7.
   EXPECT_THAT(Visible(), ElementsAre("/Errors/total 1", "/Requests/total 7"));
}

// The end of a work item must not fail because one of its figures can't be merged.
TEST_F(AccumulatorMapTest, FailuresAreLoggedAndTheRestIsMerged) {
   // The second round meets entries left by the first. For A this means a merge, which a history
   // meter refuses, so its first sample 3 stays as HIST_0. D is recorded after both troublesome
   // keys and still reaches 1 + 1 = 2.
   for (int i = 0; i < 2; ++i) {
      TlsScope scope;
      RecordAs<LwHistoryMeterAccumulator>("A", 3);
      Record("B//C", 1);
      Record("D", 1);
   }
   EXPECT_THAT(Visible(), testing::Contains("/D/total 2"));
   EXPECT_THAT(Visible(), testing::Contains("/A/HIST_0 3"));
   EXPECT_THAT(log.Lines(), HasSubstr("thrown while merging /B//C\n"));
   EXPECT_THAT(log.Lines(), HasSubstr("(Not Supported) thrown while merging /A\n"));

   PublishedAccumulatorMap* map = GetPublishedAccumulatorMap();
   map->Remove("/B//C");
   EXPECT_THAT(log.Lines(), HasSubstr("thrown while unpublishing ctr /B//C\n"));
   // A failed unpublish leaves the entry in the map, whereas Clear below drops it regardless.
   EXPECT_NE(map->Find("/B//C"), nullptr);
   map->Clear();
   EXPECT_EQ(map->Find("/B//C"), nullptr);
   EXPECT_THAT(Visible(), IsEmpty());
}

TEST_F(AccumulatorMapTest, EntriesOfItsOwn) {
   PublishedAccumulatorMap* map = GetPublishedAccumulatorMap();
   Factory<LwCounter> counters;
   Factory<LwMeterAccumulator> meters;
   PublishedAccumulator* added = map->Add("/own", counters);
   // An existing key wins over the factory: the meter factory is passed, yet the counter added
   // first comes back.
   EXPECT_EQ(map->Add("/own", meters), added);
   EXPECT_EQ(map->Find("/own"), added);
   added->Sample(4);
   EXPECT_THAT(Visible(), ElementsAre("/own/total 4"));
   // Add has already published the entry, and publishing twice is an error.
   EXPECT_THROW(added->Publish(GetCounterRegistry()), InvalidStateException);

   // The name can't be registered, but the caller still gets an accumulator, and the failure goes
   // to the log.
   EXPECT_NE(map->Add("no path", counters), nullptr);
   EXPECT_THAT(log.Lines(), HasSubstr("thrown while publishing ctr no path\n"));

   map->Remove("/unknown");
   map->Remove("/own");
   EXPECT_EQ(map->Find("/own"), nullptr);
   EXPECT_THAT(Visible(), IsEmpty());
}

// A log writer may count its lines. What it records of a line about merging waits for the next
// scope, and no lock is held while it writes.
TEST_F(AccumulatorMapTest, RecordingWhileMerging) {
   struct CountingWriter : ObjectImpl, virtual Writer {
      void Write(char const*, int) override {
         TlsScope scope;
         Record("Lines", 1);
         GetPublishedAccumulatorMap()->Find("/Lines");
      }
      void Close() override {}
   };
   Ref<Service::Logger> logger;
   Service::CreateLogger(MakeRef<CountingWriter>().Get(), "Test", nullptr, logger);
   Service::SetDefaultLogger(logger.Get());

   auto counter = MakeRef<LwCounter>();
   // Occupies the name in the registry without going through the map, so that the map's own entry
   // for "Taken" can't be published and a warning is written during the merge.
   counter->SetName("/Taken");
   auto taken = MakeRef<PublishedAccumulator>(counter.Get());
   taken->Publish(GetCounterRegistry());
   {
      TlsScope scope;
      Record("Taken", 1);
   }
   // The recorded 1 did not reach the foreign counter, and "Lines" is still waiting in the
   // thread's builder.
   EXPECT_THAT(Visible(), ElementsAre("/Taken/total 0"));
   { TlsScope scope; }
   // The empty scope was enough to publish what the writer had recorded. Write records 1 per call,
   // so 2 means two calls.
   EXPECT_THAT(Visible(), ElementsAre("/Lines/total 2", "/Taken/total 0"));
   taken->Unpublish();
   // Otherwise the counting logger would stay the default and go on recording into the shared map
   // after this test.
   Service::SetDefaultLogger(nullptr);
}

// What a thread keeps in its slots ends with it, before and after its statistics do.
TEST_F(AccumulatorMapTest, RecordingWhileTheThreadEnds) {
   struct Recording : ObjectImpl {
      ~Recording() override {
         TlsScope scope;
         Record("Ended", 1);
      }
   };
   // Slots are emptied in the order of their making.
   static System::PerThread<Recording> const before;
   { TlsScope makesItsSlot; }
   // The scope above has already used the statistics' slot, so this slot is made later and emptied
   // later.
   static System::PerThread<Recording> const after;
   std::thread([] {
      // Gives the thread its Recording objects; their destructors run at thread end and record 1
      // each, hence the total of 2.
      before.Get();
      after.Get();
      TlsScope scope;
   }).join();
   EXPECT_THAT(Visible(), ElementsAre("/Ended/total 2"));
}

// Workers, readers and whoever clears the counters use them at once.
TEST_F(AccumulatorMapTest, ManyThreads) {
   constexpr int kNumThreads = 4, kNumScopes = 2000;
   std::atomic<int> running = kNumThreads;
   std::vector<std::thread> threads;
   for (int i = 0; i < kNumThreads; ++i) {
      // The index is captured by value because the loop changes it while the thread is running.
      threads.emplace_back([&, i] {
         for (int n = 0; n < kNumScopes; ++n) {
            TlsScope scope;
            Record("Shared", 1);
            RecordAs<LwMeterAccumulator>("Meter", n);
            Record("Own" + std::to_string(i), 1);
         }
         // Comes after the last scope has closed, so once the count is zero the samples of all
         // workers have been merged.
         --running;
      });
   }
   while (running > 0) {
      Visible();
      // Competes with the first worker, which makes the final total of "/Own0" unpredictable. The
      // expectation below therefore leaves it out and asks only for a superset; 4 threads with
      // 2000 scopes give the 8000.
      GetPublishedAccumulatorMap()->Remove("/Own0");
      std::vector<std::string> names;
      GetCounterRegistry()->EnumeratePath("/", names);
   }
   for (std::thread& thread : threads) thread.join();
   EXPECT_THAT(Visible(), testing::IsSupersetOf(
                             {"/Shared/total 8000", "/Meter/numSamples 8000", "/Own1/total 2000"}));
   EXPECT_EQ(log.Lines(), "");
}

// A key that comes back while it is being cleared must find its counter's name free.
TEST_F(AccumulatorMapTest, ClearingWhileOthersRecord) {
   std::atomic<bool> done = false;
   std::thread worker([&] {
      while (!done) {
         TlsScope scope;
         for (int key = 0; key < 50; ++key) Record("Key" + std::to_string(key), 1);
      }
   });
   for (int cleared = 0; cleared < 150;) {
      // Only rounds that find the key count, so the 150 clears hit a map that the worker has
      // refilled.
      if (!GetPublishedAccumulatorMap()->Find("/Key0")) continue;
      GetPublishedAccumulatorMap()->Clear();
      ++cleared;
   }
   done = true;
   worker.join();
   EXPECT_EQ(log.Lines(), "");
}

// Levels start with a capital letter, must not be empty and are separated by "/"; a value needs an
// opening quote. The last valid case shows that the closing quote may be absent at the very end.
TEST(StatsScope, Names) {
   for (char const* valid : {"ThreadPool", "ThreadPool/Pool='io'", "A='x'/B='y'", "A='x"})
      EXPECT_TRUE(ValidateStatsScope(valid)) << valid;
   for (char const* invalid :
        {"", "threadPool", "A/b", "A/", "A=", "A//B", "A=x", "A='x'='y'", "/A"})
      EXPECT_FALSE(ValidateStatsScope(invalid)) << invalid;
}

}
