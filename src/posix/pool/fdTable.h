#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include <tavrik/ref.h>

#include "posix/pool/threadPoolHelper.h"
#include "posix/thread/briefLock.h"
#include "system/perProcessor.h"

namespace Tavrik::System {

// The pending registrations, by descriptor. Each descriptor has a lock of its own, so threads that
// serve different connections write to no common memory. An entry stays where it is for good.
class FdTable {
public:
   // A descriptor that is in none of the lanes' sets.
   static constexpr int kNoLane = -1;

   struct Registration {
      Ref<IoWorker> worker;  // null: none
      int64_t number = 0;
   };

   struct alignas(64) Entry {
      Registration& operator[](int events) { return events == POLLOUT ? writing : reading; }

      BriefLock lock;
      Registration reading;
      Registration writing;
      // Of the descriptor's readers: where the last one was watched, and how many there were.
      int lane = kNoLane;
      int readers = 0;
   };

   explicit FdTable(int capacity) : _capacity(capacity) {}
   ~FdTable();

   // Null unless Get has been called for the descriptor, or for a neighbour.
   Entry* Find(int descriptor);
   Entry& Get(int descriptor);

   // With the entry's lock held. The worker's place has to be free; throws FullException.
   void Insert(Entry& entry, Ref<IoWorker> const& worker, int64_t number);
   Ref<IoWorker> Remove(Entry& entry, int events);

   // Calls visit(entry) without the entry's lock.
   template <class F>
   void ForEach(F const& visit) {
      for (Page* page : _buckets)
         for (; page; page = page->next)
            for (Entry& entry : page->entries) visit(entry);
   }

private:
   static constexpr unsigned kPageSize = 64, kBuckets = 256;

   struct Page {
      unsigned number;
      Page* next;
      std::array<Entry, kPageSize> entries = {};
   };

   bool IsFull();

   int const _capacity;
   std::array<std::atomic<Page*>, kBuckets> _buckets = {};
   std::atomic<int> _entries = 0;
   BriefLock _growthLock;
   PerProcessor<std::atomic<int>> _used;  // entries with a registration: the sum counts
};

}
