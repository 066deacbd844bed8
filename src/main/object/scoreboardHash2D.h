#pragma once

#include <tavrik/atomic.h>
#include <tavrik/scoreboard.h>

namespace Tavrik {

// A hash table of one fixed block that needs no lock: 2003 buckets of 8 classes. Classes that find
// their bucket full are counted together.
class ScoreboardHash2D : public Scoreboard {
public:
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;
   void Increment(char const* key) override { Increment(key, 1); }
   void Decrement(char const* key) override { Increment(key, -1); }
   void Serialize(std::string& out) override;

   void Increment(char const* key, int delta);

private:
   static constexpr int kBuckets = 2003;
   static constexpr int kSlots = 8;
   static constexpr int kFillCap = 2001;

   struct Slot {
      std::atomic<char const*> key;
      Atomic<int> count;
   };

   static int BucketOf(char const* key);

   Atomic<int> _filled[kBuckets];
   Slot _slots[kBuckets][kSlots] = {};
   Atomic<int> _others;
};

}
