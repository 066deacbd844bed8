#include "lib/qudb/containers/pool.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <new>
#include <utility>

#include <tavrik/lib/log.h>
#include <tavrik/lib/sync.h>

#include "lib/qudb/containers/sharedHeap.h"

using namespace Tavrik::Qudb;

namespace {

uint32_t constexpr kAlignment = 16;

void* OrPanic(void* block, size_t size) {
   if (!block) Panic("Out of memory trying to allocate %zu bytes.", size);
   return block;
}

SharedHeap* HeapOf(MemPool const* pool) {
   return reinterpret_cast<SharedHeap*>(pool->heap);
}

// The first block of every heap that is large enough to get slow. The allocator walks all holes
// that are too small, so small blocks don't go back to it before it has run out.
struct Ledger {
   static constexpr uint32_t kMark = 0x4C454447;
   static constexpr uint32_t kSmallestHeap = 64 * 1024;
   static constexpr uint32_t kShelves = 62;

   uint32_t mark = kMark;
   std::atomic<uint32_t> freeBytes = 0;  // with those on the shelves; read without the lock
   uint32_t shelves[kShelves] = {};  // freed blocks by their room, linked through their first word

   static Ledger* Of(SharedHeap* heap) {
      if (heap->size < kSmallestHeap) return nullptr;
      auto const ledger = static_cast<Ledger*>(heap->Block(sizeof(SharedHeap))->Bytes());
      return ledger->mark == kMark ? ledger : nullptr;
   }
   static uint32_t& Link(HeapBlock* block) { return *static_cast<uint32_t*>(block->Bytes()); }

   uint32_t* Shelf(uint32_t room) {
      return room / kAlignment <= kShelves ? &shelves[room / kAlignment - 1] : nullptr;
   }
   void Count(uint32_t change) {
      freeBytes.store(freeBytes.load(std::memory_order_relaxed) + change,
                      std::memory_order_relaxed);
   }

   void* Take(SharedHeap* heap, uint32_t size) {
      void* bytes;
      if (uint32_t* shelf = Shelf(size); shelf && *shelf) {
         HeapBlock* const block = heap->Block(*shelf);
         *shelf = Link(block);
         bytes = block->Bytes();
      } else {
         bytes = SH_Alloc(heap, size);
         if (!bytes && EmptyShelves(heap)) bytes = SH_Alloc(heap, size);
      }
      if (bytes) Count(-HeapBlock::Of(bytes)->size);
      return bytes;
   }

   void Give(SharedHeap* heap, HeapBlock* block) {
      Count(block->size);
      if (uint32_t* shelf = Shelf(block->Room())) {
         Link(block) = std::exchange(*shelf, heap->OffsetOf(block));
      } else {
         SH_Free(heap, block->Bytes());
      }
   }

   // False when they were empty.
   bool EmptyShelves(SharedHeap* heap) {
      bool any = false;
      for (uint32_t& shelf : shelves) {
         for (; shelf; any = true) {
            HeapBlock* const block = heap->Block(shelf);
            shelf = Link(block);
            SH_Free(heap, block->Bytes());
         }
      }
      return any;
   }
};

static_assert(sizeof(Ledger) == 256);

// Holds the mutex of a shared heap, unless the heap is broken.
class HeapGuard {
public:
   explicit HeapGuard(MemPool* pool)
      : _mutex(pool->mutex), _usable(!_mutex || SyncMutex_LockWatched(_mutex)) {}
   ~HeapGuard() {
      if (_mutex && _usable) SyncMutex_Unlock(_mutex);
   }
   HeapGuard(HeapGuard const&) = delete;
   HeapGuard& operator=(HeapGuard const&) = delete;

   explicit operator bool() const { return _usable; }

private:
   SyncMutex* const _mutex;
   bool const _usable;
};

uint32_t FreeBytes(MemPool* pool) {
   SharedHeap* const heap = HeapOf(pool);
   if (Ledger* ledger = Ledger::Of(heap)) return ledger->freeBytes.load(std::memory_order_relaxed);
   HeapGuard const guard(pool);
   if (!guard) return 0;
   uint32_t sum = 0;
   for (uint32_t at = heap->freeHead; at != kNoBlock; at = heap->Block(at)->nextFree) {
      sum += heap->Block(at)->size;
   }
   return sum;
}

}

Bool MemPool_InitOnStdHeap(MemPool* pool) {
   *pool = {MemPoolStdHeap_Malloc, MemPoolStdHeap_Calloc, MemPoolStdHeap_Realloc,
            MemPoolStdHeap_Free};
   return true;
}

void* MemPoolStdHeap_Malloc(MemPool*, size_t size) {
   return OrPanic(std::malloc(size), size);
}

void* MemPoolStdHeap_Calloc(MemPool*, size_t count, size_t size) {
   return OrPanic(std::calloc(count, size), count * size);
}

void* MemPoolStdHeap_Realloc(MemPool*, void* block, size_t size) {
   void* const moved = std::realloc(block, size);
   return size == 0 ? moved : OrPanic(moved, size);
}

void MemPoolStdHeap_Free(MemPool*, void* block) {
   std::free(block);
}

Bool MemPool_InitOnSharedHeap(MemPool* pool, void* heap, uint32_t size, SyncMutex* mutex) {
   *pool = {MemPoolSharedHeap_Malloc, MemPoolSharedHeap_Calloc, MemPoolSharedHeap_Realloc,
            MemPoolSharedHeap_Free,   PoolWord(heap),           mutex};
   if (SH_Reset(heap, size) != 0) return true;
   Pool(pool).SetTag(0);
   if (size >= Ledger::kSmallestHeap) {
      auto const ledger = new (SH_Alloc(heap, sizeof(Ledger))) Ledger;
      ledger->Count(HeapOf(pool)->Block(HeapOf(pool)->freeHead)->size);
   }
   return true;
}

void* MemPoolSharedHeap_Malloc(MemPool* pool, size_t size) {
   if (size > UINT32_MAX - kAlignment) return nullptr;
   uint32_t const rounded = std::max(kAlignment, uint32_t(size + kAlignment - 1) & -kAlignment);
   HeapGuard const guard(pool);
   if (!guard) return nullptr;
   SharedHeap* const heap = HeapOf(pool);
   Ledger* const ledger = Ledger::Of(heap);
   return ledger ? ledger->Take(heap, rounded) : SH_Alloc(heap, rounded);
}

void* MemPoolSharedHeap_Calloc(MemPool* pool, size_t count, size_t size) {
   size_t total;
   if (__builtin_mul_overflow(count, size, &total)) return nullptr;
   void* const block = MemPoolSharedHeap_Malloc(pool, total);
   return block ? std::memset(block, 0, total) : nullptr;
}

void* MemPoolSharedHeap_Realloc(MemPool* pool, void* block, size_t size) {
   void* moved = nullptr;
   if (size != 0) {
      size_t const room = block ? HeapBlock::Of(block)->Room() : 0;
      if (size <= room && room - size < kAlignment) return block;
      moved = MemPoolSharedHeap_Malloc(pool, size);
      if (!moved) return nullptr;
      if (block) std::memcpy(moved, block, std::min(size, room));
   }
   MemPoolSharedHeap_Free(pool, block);
   return moved;
}

void MemPoolSharedHeap_Free(MemPool* pool, void* block) {
   if (!block) return;
   HeapGuard const guard(pool);
   if (!guard) return;
   SharedHeap* const heap = HeapOf(pool);
   if (Ledger* ledger = Ledger::Of(heap)) {
      ledger->Give(heap, HeapBlock::Of(block));
   } else {
      SH_Free(heap, block);
   }
}

namespace Tavrik::Qudb {

bool Pool::IsNearlyFull() const {
   return IsShared() && FreeBytes(_pool) < HeapOf(_pool)->size / 16;
}

// The heap's mutex carries the mark for all the others.
bool Pool::IsBroken() const {
   return _pool->mutex && _pool->mutex->abandoned.Read();
}

bool Pool::Lock(SyncRecMutex* mutex) const {
   if (IsBroken()) return false;
   if (SyncRecMutex_LockWatched(mutex)) return true;
   if (_pool->mutex) _pool->mutex->abandoned.Exchange(1);
   return false;
}

uint64_t Pool::Tag() const {
   uint64_t tag = 0;
   if (IsShared()) std::memcpy(&tag, HeapOf(_pool)->reserved, sizeof tag);
   return tag;
}

void Pool::SetTag(uint64_t tag) const {
   std::memcpy(HeapOf(_pool)->reserved, &tag, sizeof tag);
}

}
