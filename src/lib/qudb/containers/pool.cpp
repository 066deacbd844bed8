/*
 * Provides the MemPool functions for two kinds of memory. On the standard heap a failed allocation
 * panics; in a shared heap it gives null, and allocating and freeing hold the heap's mutex through
 * HeapGuard. A shared heap of 64 KiB or more has a Ledger as its first block, which keeps small
 * freed blocks on shelves and, once MakeReserve has run, falls back on a sixteenth of the heap set
 * aside. When the mutex can't be taken, allocations give null and blocks are left as they are.
 */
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
   static constexpr uint32_t kShelves = 60;

   uint32_t mark = kMark;
   uint32_t reserve = 0;  // the block in which that heap lies
   std::atomic<uint32_t> overdrafts = 0;
   uint32_t largest = UINT32_MAX;    // no hole that the allocator knows has more room
   uint32_t shelves[kShelves] = {};  // freed blocks by their room, linked through their first word

   static Ledger* Of(SharedHeap* heap) {
      if (heap->size < kSmallestHeap) return nullptr;
      auto const ledger = static_cast<Ledger*>(heap->Block(sizeof(SharedHeap))->Bytes());
      return ledger->mark == kMark ? ledger : nullptr;
   }
   // Rounded down to a multiple of 16: a heap of 100000 bytes has a reserve of 6240.
   static uint32_t ReserveSize(SharedHeap const* heap) { return heap->size / 16 & -kAlignment; }
   static uint32_t& Link(HeapBlock* block) { return *static_cast<uint32_t*>(block->Bytes()); }

   uint32_t* Shelf(uint32_t room) {
      // Rooms from 16 to 960 bytes have the shelves 0 to 59, in steps of 16. Larger blocks go back
      // to the allocator.
      return room / kAlignment <= kShelves ? &shelves[room / kAlignment - 1] : nullptr;
   }

   void* Take(SharedHeap* heap, uint32_t size) {
      void* const bytes = TakeOutsideReserve(heap, size);
      if (bytes || reserve == 0) return bytes;
      ++overdrafts;
      return SH_Alloc(ReserveOf(heap), size);
   }

   void* TakeOutsideReserve(SharedHeap* heap, uint32_t size) {
      if (uint32_t* shelf = Shelf(size); shelf && *shelf) {
         HeapBlock* const block = heap->Block(*shelf);
         *shelf = Link(block);
         return block->Bytes();
      }
      if (void* const bytes = Search(heap, size)) return bytes;
      // The second search walks the holes only if a block that came back has raised largest to the
      // size wanted.
      EmptyShelves(heap);
      return Search(heap, size);
   }

   void Give(SharedHeap* heap, HeapBlock* block) {
      // This check comes first: on a shelf, a small block of the reserve would serve ordinary
      // requests and drain it.
      if (IsInReserve(heap, block)) {
         SH_Free(ReserveOf(heap), block->Bytes());
      } else if (uint32_t* shelf = Shelf(block->Room())) {
         Link(block) = std::exchange(*shelf, heap->OffsetOf(block));
      } else {
         GiveBack(heap, block);
      }
   }

   SharedHeap* ReserveOf(SharedHeap* heap) const {
      return static_cast<SharedHeap*>(heap->Block(reserve)->Bytes());
   }
   bool IsInReserve(SharedHeap* heap, HeapBlock const* block) const {
      // For a block in front of the reserve the unsigned difference wraps to a huge number, so one
      // comparison checks both ends.
      return reserve != 0 && heap->OffsetOf(block) - reserve < ReserveSize(heap);
   }

   void* Search(SharedHeap* heap, uint32_t size) {
      if (size > largest) return nullptr;
      void* const bytes = SH_Alloc(heap, size);
      // After a failure for 512 bytes largest is 511, and a request for 600 fails without a walk.
      // The bound may be too high, which costs a walk, but not too low, or free room would go
      // unused.
      if (!bytes) largest = size - 1;
      return bytes;
   }

   void GiveBack(SharedHeap* heap, HeapBlock* block) {
      largest = std::max(largest, Release(heap, block)->Room());
   }

   void EmptyShelves(SharedHeap* heap) {
      for (uint32_t& shelf : shelves) {
         while (shelf) {
            HeapBlock* const block = heap->Block(shelf);
            // The link lies in the block's own bytes, so it is read before the allocator gets them
            // back.
            shelf = Link(block);
            GiveBack(heap, block);
         }
      }
   }
};

static_assert(sizeof(Ledger) == 256);

// Holds the mutex of a shared heap, unless the heap is broken.
class HeapGuard {
public:
   // Without a mutex there is nothing to lock, and the heap counts as usable. After a failed lock
   // the destructor unlocks nothing.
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

// The caller holds the heap's mutex, or the list could change during the walk. Blocks on the
// shelves aren't in it.
uint32_t FreeBytes(SharedHeap* heap) {
   uint32_t sum = 0;
   for (uint32_t at = heap->freeHead; at != kNoBlock; at = heap->Block(at)->nextFree)
      sum += heap->Block(at)->size;
   return sum;
}

}

// The heap and the mutex stay 0, so an offset in such a pool is the address itself.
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
   // This has to be the heap's first allocation, as Ledger::Of looks for it right behind the
   // heap's header.
   if (size >= Ledger::kSmallestHeap) new (SH_Alloc(heap, sizeof(Ledger))) Ledger;
   return true;
}

void* MemPoolSharedHeap_Malloc(MemPool* pool, size_t size) {
   // The limit keeps the rounding below within 32 bits. Sizes 0 and 1 become 16, and 17 becomes
   // 32.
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
      // A block with room for 64 bytes stays for sizes from 49 to 64; for 48 the contents move.
      // Shrinking may thus need a second block for a while and can fail, which leaves the old one
      // untouched.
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

bool Pool::MakeReserve() const {
   SharedHeap* const heap = IsShared() ? HeapOf(_pool) : nullptr;
   Ledger* const ledger = heap ? Ledger::Of(heap) : nullptr;
   if (!ledger) return true;
   HeapGuard const guard(_pool);
   // Once the reserve exists, a further call changes nothing and succeeds.
   if (!guard || ledger->reserve != 0) return bool(guard);
   void* const reserve = ledger->Take(heap, Ledger::ReserveSize(heap));
   if (!reserve) return false;
   SH_Reset(reserve, Ledger::ReserveSize(heap));
   ledger->reserve = heap->OffsetOf(HeapBlock::Of(reserve));
   return true;
}

uint32_t Pool::Overdrafts() const {
   // Read without the mutex, which is why the counter is atomic.
   Ledger const* const ledger = IsShared() ? Ledger::Of(HeapOf(_pool)) : nullptr;
   return ledger ? ledger->overdrafts.load() : 0;
}

bool Pool::IsNearlyFull() const {
   SharedHeap* const heap = IsShared() ? HeapOf(_pool) : nullptr;
   if (!heap || Ledger::Of(heap)) return false;
   HeapGuard const guard(_pool);
   // A heap whose mutex can't be taken counts as nearly full. In one of 32 KiB the limit is 2048
   // bytes.
   return !guard || FreeBytes(heap) < heap->size / 16;
}

bool Pool::HasRoomToStay() const {
   constexpr uint32_t kProbe = 1024;
   SharedHeap* const heap = IsShared() ? HeapOf(_pool) : nullptr;
   Ledger* const ledger = heap ? Ledger::Of(heap) : nullptr;
   if (!ledger) return true;
   HeapGuard const guard(_pool);
   if (!guard || ledger->reserve == 0 ||
       FreeBytes(ledger->ReserveOf(heap)) >= Ledger::ReserveSize(heap) / 2)
      return true;
   // With less than half of the reserve free, a trial allocation shows whether the rest still has
   // room. 1024 bytes are too many for a shelf, so the block goes straight back to the allocator.
   void* const probe = ledger->TakeOutsideReserve(heap, kProbe);
   if (probe) ledger->Give(heap, HeapBlock::Of(probe));
   return probe;
}

// The heap's mutex carries the mark for all the others.
bool Pool::IsBroken() const {
   return _pool->mutex && _pool->mutex->abandoned.Read();
}

bool Pool::Lock(SyncRecMutex* mutex) const {
   if (IsBroken()) return false;
   if (SyncRecMutex_LockWatched(mutex)) return true;
   // The mutex that failed may be one of many in the pool. The mark goes to the heap's own, where
   // each later call of IsBroken finds it.
   if (_pool->mutex) _pool->mutex->abandoned.Exchange(1);
   return false;
}

uint64_t Pool::Tag() const {
   uint64_t tag = 0;
   if (IsShared()) std::memcpy(&tag, HeapOf(_pool)->reserved, sizeof tag);
   return tag;
}

void Pool::SetTag(uint64_t tag) const {
   // Only a shared pool has these bytes. With memcpy they needn't be aligned for a 64-bit number.
   std::memcpy(HeapOf(_pool)->reserved, &tag, sizeof tag);
}

}
