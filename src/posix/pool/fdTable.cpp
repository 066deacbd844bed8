/*
 * Finds a descriptor's entry through 256 buckets of linked pages, 64 neighbours to a page. Get
 * adds a missing page under _growthLock; pages go only with the table, so Find walks the lists
 * without a lock. Insert and Remove keep count of the entries in use.
 */
#include "posix/pool/fdTable.h"

#include <utility>

#include <tavrik/exception.h>
#include <tavrik/system/guard.h>

namespace Tavrik::System {

FdTable::~FdTable() {
   for (Page* page : _buckets)
      while (page) delete std::exchange(page, page->next);
}

FdTable::Entry* FdTable::Find(int descriptor) {
   // Descriptor 20000 is entry 32 of page 312, in bucket 56.
   unsigned const number = unsigned(descriptor) / kPageSize;
   Page* page = _buckets[number % kBuckets];
   while (page && page->number != number) page = page->next;
   return page ? &page->entries[unsigned(descriptor) % kPageSize] : nullptr;
}

FdTable::Entry& FdTable::Get(int descriptor) {
   Guard guard(_growthLock);
   if (!Find(descriptor)) {
      unsigned const number = unsigned(descriptor) / kPageSize;
      std::atomic<Page*>& bucket = _buckets[number % kBuckets];
      bucket = new Page{number, bucket};
      _entries += kPageSize;
   }
   return *Find(descriptor);
}

void FdTable::Insert(Entry& entry, Ref<IoWorker> const& worker, int64_t number) {
   if (!entry.reading.worker && !entry.writing.worker) {
      if (IsFull()) throw FullException();
      _used.Get()++;
   }
   entry[worker->_events] = {worker, number};
}

Ref<IoWorker> FdTable::Remove(Entry& entry, int events) {
   Ref<IoWorker> worker = std::move(entry[events].worker);
   if (!entry.reading.worker && !entry.writing.worker) _used.Get()--;
   return worker;
}

// Most processes never have so many descriptors that it takes counting.
bool FdTable::IsFull() {
   if (_entries <= _capacity) return false;
   unsigned used = 0;  // the counts of single processors may wrap around
   // A descriptor registered on one processor and removed on another leaves 1 and -1, which add up
   // to 0.
   for (int count : _used.GetAll()) used += count;
   return int(used) >= _capacity;
}

}
