/*
 * Counts live objects by class without a lock. A class is known by the address of its name: the
 * address picks a bucket, and a slot there holds the row of its counter. The counters are spread
 * over columns, and a thread keeps to one column, so threads seldom write to the same memory.
 * Reports add up a row over the columns. Classes that find no slot in their bucket share the row
 * kOthers.
 */
#include "main/object/scoreboardHash2D.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

#include <tavrik/atomic.h>
#include <tavrik/finally.h>
#include <tavrik/perfCounter/lwStats.h>

namespace Tavrik {

// Fresh zero pages: rows are given out from the first one on, and what no class uses takes no
// memory.
ScoreboardHash2D::ScoreboardHash2D()
   : _columns(static_cast<Column*>(std::calloc(kColumns, sizeof(Column)))) {
   if (!_columns) throw std::bad_alloc();
}

ScoreboardHash2D::~ScoreboardHash2D() {
   for (auto& bucket : _slots)
      for (Slot& slot : bucket) std::free(slot.name);
   std::free(_columns);
}

int ScoreboardHash2D::BucketOf(char const* key) {
   // Hashes the address, not the text, so equal names at different addresses are different keys.
   auto h = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(key));
   h += ~(h << 15);
   h ^= h >> 10;
   h += h << 3;
   h ^= h >> 6;
   h += ~(h << 11);
   h ^= h >> 16;
   // Takes the hash as a signed number and drops its sign: 0xFFFFFFFF becomes 1. The remainder
   // then lies between 0 and kBuckets - 1.
   uint32_t const magnitude = h > INT32_MAX ? 0 - h : h;
   return magnitude % kBuckets;
}

int ScoreboardHash2D::RowOf(char const* key) {
   int const bucket = BucketOf(key);
   Slot* const slots = _slots[bucket];
   int const claimed = _claimed[bucket].load(std::memory_order_relaxed);
   // The claim counter can run past kSlots when threads compete for the last slot, hence the
   // limit.
   for (int i = 0; i < std::min(claimed, kSlots); ++i)
      if (slots[i].key.load(std::memory_order_acquire) == key) return slots[i].row;

   // Past kFillCap the counter is left alone, so keys without a slot stop adding to it.
   if (claimed > kFillCap) return kOthers;
   // Competing threads get different numbers here, so a slot is filled by one thread alone.
   int const mine = _claimed[bucket].fetch_add(1, std::memory_order_relaxed);
   if (mine >= kSlots) return kOthers;
   slots[mine].row = ++_lastRow;
   // The address remains the key, but its text may be gone by the time of a report, so the name is
   // copied.
   slots[mine].name = strdup(key);
   // Stored last, with release: whoever finds the key by an acquiring load also sees the row and
   // the name.
   slots[mine].key.store(key, std::memory_order_release);
   return slots[mine].row;
}

// Threads take the columns in turn.
static int ColumnOfThisThread(int columns) {
   static std::atomic<unsigned> threads;
   [[gnu::tls_model("initial-exec")]] static thread_local int column = -1;
   // The remainder wraps around: thread number kColumns gets column 0 again and shares it with the
   // first.
   if (column < 0) column = threads.fetch_add(1, std::memory_order_relaxed) % columns;
   return column;
}

void ScoreboardHash2D::Increment(char const* key, int delta) {
   int& count = _columns[ColumnOfThisThread(kColumns)][RowOf(key)];
   // Atomic although threads have columns, because with more threads than columns some share one,
   // and Count reads them all.
   std::atomic_ref<int>(count).fetch_add(delta, std::memory_order_relaxed);
   FenceAfterAtomic();
}

// Objects die on other threads than they were born on: single columns may wrap around, their sum
// does not care.
int ScoreboardHash2D::Count(int row) const {
   // An object born in one column and released in another leaves 1 and -1; as unsigned numbers, 1
   // + 4294967295 wraps to 0.
   unsigned sum = 0;
   for (int column = 0; column < kColumns; ++column)
      sum += std::atomic_ref<int>(_columns[column][row]).load(std::memory_order_relaxed);
   return static_cast<int>(sum);
}

template <class F>
void ScoreboardHash2D::ForEachClass(F const& visit) const {
   for (int bucket = 0; bucket < kBuckets; ++bucket) {
      for (int slot = 0; slot < kSlots; ++slot) {
         Slot const& entry = _slots[bucket][slot];
         // A slot that is claimed but not yet filled has no key and is passed over. The name is
         // null if its copy could not be made.
         if (entry.key.load(std::memory_order_acquire))
            visit(bucket, slot, entry.name ? entry.name : "", Count(entry.row));
      }
   }
}

static std::string ClassName(char const* key) {
   int status = 0;
   std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(key, nullptr, nullptr, &status), &std::free);
   // A key that can't be demangled is shown as it is.
   return name ? name.get() : key;
}

void ScoreboardHash2D::Serialize(std::string& out) {
   constexpr int kMaxLine = 511;
   int total = 0;
   int totals[kSlots] = {};
   ForEachClass([&](int bucket, int slot, char const* key, int count) {
      std::string line = "(" + std::to_string(bucket) + "," + std::to_string(slot) + ") => " +
                         ClassName(key) + " - " + std::to_string(count);
      // Replaces just the printed line; the count still enters the totals below.
      if (line.size() > kMaxLine) line = "error in obtaining bucket value, or typename too long";
      out += line + "\n";
      total += count;
      totals[slot] += count;
   });
   out += "Total count: " + std::to_string(total) + "\nBucket counts:\n";
   for (int slot = 0; slot < kSlots; ++slot)
      out += "  " + std::to_string(slot) + " - " + std::to_string(totals[slot]) + "\n";
   // This row belongs to no slot, so the total above doesn't contain it.
   out += "Other objects: " + std::to_string(Count(kOthers)) + "\n";
}

void ScoreboardHash2D::GetStats(PerfCounter::LwStatsBuilder& builder) {
   builder.Push("ObjectTypes");
   // Pops when the function is left, even by an exception, so Push and Pop stay paired.
   Finally const pop([&] { builder.Pop(); });
   int64_t total = 0;
   ForEachClass([&](int, int, char const* key, int count) {
      std::string name = ClassName(key);
      // Turns "class Foo" into "Foo", and repeats because template arguments may contain the word
      // as well.
      for (size_t at; (at = name.find("class ")) != std::string::npos;) name.erase(at, 6);
      builder.Push("Class", name);
      Finally const popClass([&] { builder.Pop(); });
      builder.Insert("Count", count);
      total += count;
   });
   builder.Insert("TotalCount", total);
   builder.Insert("OtherCount", Count(kOthers));
}

}
