/*
 * Checks the life of counted objects, the narrowing of pointers and the scoreboard of live
 * objects. Witness adds to a counter when it is destroyed, so a test sees whether an object ended
 * too early, twice or not at all. The scoreboard tests use the process-wide board for real objects
 * and a local one where they choose the keys themselves.
 */
#include <tavrik/object.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <thread>
#include <vector>

#include <tavrik/exception.h>
#include <tavrik/perfCounter/lwStats.h>
#include <tavrik/scoreboard.h>
#include <tavrik/system/mutex.h>

#include "main/object/scoreboardHash2D.h"

namespace Tavrik {
namespace {

using testing::HasSubstr;

// Counts its ends; its last hook handles it like any other object.
class Witness : public ObjectImpl {
public:
   explicit Witness(int& ends, Ref<Object> held = {}) : _ends(ends), _held(std::move(held)) {}
   ~Witness() override { ++_ends; }

   void FinalDecRef(std::type_info const& type) override {
      // Takes the count from 1 to 2 and back to 1. Were it still 0 during the hook, dropping this
      // Ref would start the destruction again.
      Ref<Object> self(this);
      self.Reset();
      ObjectImpl::FinalDecRef(type);
   }

private:
   int& _ends;
   Ref<Object> _held;
};

TEST(Object, EndsOnceWithItsLastReference) {
   int ends = 0;
   Ref<Object> object(new Witness(ends));
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      // The lambdas hold their own references, so after the main thread lets go, whichever
      // thread's copy is dropped last ends the object.
      threads.emplace_back([held = object] {
         for (int turn = 0; turn < 10000; ++turn) Ref<Object> copy(held);
      });
   }
   object.Reset();
   for (std::thread& thread : threads) thread.join();
   EXPECT_EQ(ends, 1);
}

TEST(Ref, ResetKeepsWhatOnlyTheOldObjectHeld) {
   int innerEnds = 0, outerEnds = 0;
   Object* inner = new Witness(innerEnds);
   Ref<Object> ref(new Witness(outerEnds, Ref<Object>(inner)));
   // The outer object holds the only reference to the inner one. Reset must reference the new
   // object before it releases the old, or the inner one would end with it.
   ref.Reset(inner);
   EXPECT_EQ(outerEnds, 1);
   EXPECT_EQ(innerEnds, 0);
}

TEST(ObjectDeathTest, ReferencedObjectIsNotDestroyed) {
   EXPECT_EXIT(
      {
         ObjectImpl local;
         local.IncRef();
      },
      testing::KilledBySignal(SIGABRT), "Panic: Assert Failed: \"0 == _refCount\" @ main/object/");
}

TEST(NarrowToType, NamesTheObjectOfAnotherClass) {
   Ref<Object> object(new ObjectImpl());
   EXPECT_EQ(NarrowToType<System::Mutex>(nullptr), nullptr);
   EXPECT_EQ(NarrowToType<ObjectImpl>(object.Get()), object.Get());
   try {
      NarrowToType<System::Mutex>(object.Get());
      FAIL();
   } catch (TypeMismatchException const& error) {
      // ToString uses the name from typeid as it is, so the class appears in its mangled form.
      EXPECT_THAT(error.what(), testing::MatchesRegex("\\[N6Tavrik10ObjectImplE:0x[0-9a-f]+\\]"));
   }
}

// Writes what it is given as one text.
class TextBuilder : public PerfCounter::LwStatsBuilder {
public:
   void Push(std::string const& name) override { text += name + "{"; }
   void Push(std::string const& name, std::string const& value) override {
      text += name + "=" + value + "{";
   }
   void Pop() override { text += "}"; }
   void PushContext() override {}
   void PopContext() override {}
   std::string GetContext() override { return {}; }
   PerfCounter::LwAccumulator* Insert(std::string const&, long long,
                                      PerfCounter::FactoryBase&) override {
      return nullptr;
   }
   // A sample of 2 under "Count" becomes "Count:2 ", with a blank at the end.
   PerfCounter::LwAccumulator* Insert(std::string const& key, long long sample) override {
      text += key + ":" + std::to_string(sample) + " ";
      return nullptr;
   }
   PerfCounter::LwAccumulator* Insert(std::string const&, PerfCounter::LwAccumulator*,
                                      PerfCounter::FactoryBase&) override {
      return nullptr;
   }

   std::string text;
};

class Counted : public ObjectImpl {};

TEST(Scoreboard, CountsTheLiveObjectsOfAClass) {
   RefVector<Object> objects;
   for (int i = 0; i < 3; ++i) objects.emplace_back(new Counted());
   // Another thread's releases count, too.
   std::thread([&] { objects.pop_back(); }).join();

   std::string scores;
   ObjectImpl::GetScores(scores);
   // Three were made and one was released on another thread, which leaves two.
   EXPECT_THAT(scores, HasSubstr("Tavrik::(anonymous namespace)::Counted - 2\n"));
   TextBuilder stats;
   GetScoreboard()->GetStats(stats);
   EXPECT_THAT(stats.text, HasSubstr("Class=Tavrik::(anonymous namespace)::Counted{Count:2 }"));
}

// A name lies in its class's library, which may be unloaded.
TEST(Scoreboard, KeepsItsOwnCopyOfAName) {
   ScoreboardHash2D scoreboard;
   char name[] = "6Plugin";
   scoreboard.Increment(name);
   // The address stays the key, but the text behind it is gone; the output has to come from the
   // copy.
   name[0] = '\0';
   std::string text;
   scoreboard.Serialize(text);
   EXPECT_THAT(text, HasSubstr("=> Plugin - 1\n"));
}

TEST(Scoreboard, ClassesOfAFullBucketAreCountedTogether) {
   ScoreboardHash2D scoreboard;
   // Keys are told apart by address, not by text, so every byte of this array can serve as a key
   // of its own.
   static char const names[100000] = {};
   std::vector<char const*> oneBucket;
   // Collects nine keys of bucket 5, one more than it has slots.
   for (char const* name = names; oneBucket.size() < 9; ++name)
      if (ScoreboardHash2D::BucketOf(name) == 5) oneBucket.push_back(name);
   for (char const* name : oneBucket)
      for (int i = 0; i < 3; ++i) scoreboard.Increment(name);
   for (char const* name : oneBucket) scoreboard.Decrement(name);

   std::string text;
   scoreboard.Serialize(text);
   // Three increments and one decrement leave 2 for a key. Eight keys with slots make the total of
   // 16; the ninth has its 2 under the other objects.
   EXPECT_THAT(text, HasSubstr("(5,7) =>  - 2\nTotal count: 16\n"));
   EXPECT_THAT(text, HasSubstr("Other objects: 2\n"));
}

}
}
