#pragma once

#include <atomic>

#include <tavrik/scoreboard.h>

namespace Tavrik {

// Finds a class without a lock: 2003 buckets of 8 classes each. Classes whose bucket is full are
// counted together.
//
// Every first and last reference of the process passes here, so the threads share no cache line
// that they write: each counts in one of several columns, and a class's count is the sum of its
// row.
class ScoreboardHash2D : public Scoreboard {
public:
   static constexpr int kBuckets = 2003;
   static constexpr int kSlots = 8;

   ScoreboardHash2D();
   ~ScoreboardHash2D() override;

   void GetStats(PerfCounter::LwStatsBuilder& builder) override;
   void Increment(char const* key) override { Increment(key, 1); }
   void Decrement(char const* key) override { Increment(key, -1); }
   void Serialize(std::string& out) override;

   void Increment(char const* key, int delta);

   static int BucketOf(char const* key);

private:
   static constexpr int kFillCap = 2001;  // claims beyond a full bucket are counted up to here
   static constexpr int kOthers = 0;      // the row of the classes without a slot
   static constexpr int kRows = 1 + kBuckets * kSlots;
   static constexpr int kColumns = 16;

   struct Slot {
      std::atomic<char const*> key;  // written once, after the others; only compared
      int row;
      char* name;  // a copy of the key's text, whose library may be unloaded
   };
   using Column = int[kRows];

   int RowOf(char const* key);
   int Count(int row) const;
   // Calls visit(bucket, slot, name, count) for every class.
   template <class F>
   void ForEachClass(F const& visit) const;

   std::atomic<int> _claimed[kBuckets] = {};
   Slot _slots[kBuckets][kSlots] = {};
   std::atomic<int> _lastRow = kOthers;
   Column* const _columns;
};

}
