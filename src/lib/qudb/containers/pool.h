#pragma once

#include <cstring>
#include <string_view>

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/qudb/result.h>

struct SyncRecMutex;

namespace Tavrik::Qudb {

// A view of a pool, and the one place where offsets become addresses. Null and 0 map to each other.
class Pool {
public:
   Pool(MemPool* pool) : _pool(pool), _base(pool->heap) {}

   MemPool* Table() const { return _pool; }
   bool IsShared() const { return _base != 0; }

   template <class T>
   T* At(PoolWord offset) const {
      return offset ? NonNullAt<T>(offset) : nullptr;
   }
   template <class T>
   T* NonNullAt(PoolWord offset) const {
      return reinterpret_cast<T*>(_base + offset);
   }
   char const* Text(PoolWord offset) const { return At<char const>(offset); }
   PoolWord OffsetOf(void const* address) const {
      return address ? reinterpret_cast<PoolWord>(address) - _base : 0;
   }

   // These give null when a shared heap is full or broken.
   void* Allocate(size_t size) const { return _pool->Malloc(_pool, size); }
   // Zeroed; no constructor runs.
   template <class T>
   T* New() const {
      void* const block = Allocate(sizeof(T));
      return static_cast<T*>(block ? std::memset(block, 0, sizeof(T)) : nullptr);
   }
   char* Copy(std::string_view text) const {
      auto const copy = static_cast<char*>(Allocate(text.size() + 1));
      if (copy) copy[text.copy(copy, text.size())] = '\0';
      return copy;
   }

   void Free(void const* block) const { _pool->Free(_pool, const_cast<void*>(block)); }
   void FreeAt(PoolWord offset) const { Free(At<void>(offset)); }

   // The last sixteenth of a shared heap is for making room. A large heap has it as a heap of its
   // own, which serves what the rest can't: so holes that are too small don't count as free. False
   // when there is no room for it.
   [[nodiscard]] bool MakeReserve() const;
   // How often that was needed.
   uint32_t Overdrafts() const;
   // False when less than half of it is left, and nothing else. What may stay for long, such as a
   // context, leaves that half alone, or one day no room could be made.
   bool HasRoomToStay() const;
   // Of a small heap less than a sixteenth is free.
   bool IsNearlyFull() const;

   // A process has died with one of the locks of this shared heap, so its data may be half changed.
   // From then on nothing is allocated, freed or locked in it.
   bool IsBroken() const;
   // Takes a mutex that lies in the pool; SyncRecMutex_Unlock releases it. False when the pool is
   // broken, or turns out to be.
   [[nodiscard]] bool Lock(SyncRecMutex* mutex) const;

   // A number that sets a shared heap apart from others in the names of files; 0 until it is set.
   uint64_t Tag() const;
   void SetTag(uint64_t tag) const;

private:
   MemPool* _pool;
   PoolWord _base;
};

// The result for an allocation that failed.
inline int NoMemory(Pool pool) {
   return pool.IsBroken() ? QUDB_E_BAD_STATE : QUDB_E_NO_MEMORY;
}

}
