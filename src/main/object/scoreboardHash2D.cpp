#include "main/object/scoreboardHash2D.h"

#include <algorithm>
#include <cstdint>

namespace Tavrik {

int ScoreboardHash2D::BucketOf(char const* key) {
   auto h = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(key));
   h += ~(h << 15);
   h ^= h >> 10;
   h += h << 3;
   h ^= h >> 6;
   h += ~(h << 11);
   h ^= h >> 16;
   uint32_t magnitude = h > INT32_MAX ? 0u - h : h;
   return magnitude % kBuckets;
}

void ScoreboardHash2D::Increment(char const* key, int delta) {
   int bucket = BucketOf(key);
   Slot* slots = _slots[bucket];
   int filled = _filled[bucket].Read();
   for (int i = 0; i < std::min(filled, kSlots); ++i) {
      if (slots[i].key.load(std::memory_order_acquire) == key) {
         slots[i].count.Add(delta);
         return;
      }
   }
   if (filled <= kFillCap) {
      int claimed = _filled[bucket].Add(1);
      if (claimed < kSlots) {
         slots[claimed].key.store(key, std::memory_order_release);
         slots[claimed].count.Add(delta);
         return;
      }
   }
   _others.Add(delta);
}

void ScoreboardHash2D::Serialize(std::string& out) {}

void ScoreboardHash2D::GetStats(PerfCounter::LwStatsBuilder& builder) {}

}
