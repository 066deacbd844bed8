/*
 * Allocates and frees container descriptors and releases the values in their containers.
 * AllocDescriptor marks what it makes with `ownsDescriptor`, by which FreeDescriptor tells it from
 * a descriptor that a caller holds itself, such as on the stack.
 */
#pragma once

#include <utility>

#include "lib/qudb/containers/pool.h"

// What the descriptors of all containers have in common.
namespace Tavrik::Qudb {

inline MemPool* StdHeap() {
   static MemPool pool = [] {
      MemPool made;
      MemPool_InitOnStdHeap(&made);
      return made;
   }();
   return &pool;
}

// create(descriptor) makes the data, or gives false.
template <class Descriptor, class Create>
Descriptor* AllocDescriptor(MemPool* pool, Create create) {
   auto const descriptor = Pool(pool).New<Descriptor>();
   if (!descriptor) return nullptr;
   descriptor->pool = *pool;
   descriptor->ownsDescriptor = true;
   if (create(descriptor)) return descriptor;
   // `create` has to free its own partial data before it gives false.
   Pool(pool).Free(descriptor);
   return nullptr;
}

// Once its data are gone.
template <class Descriptor>
void FreeDescriptor(Descriptor* descriptor) {
   if (!descriptor->ownsDescriptor) return;
   // A copy, since the original lies in the descriptor that is being freed.
   MemPool pool = descriptor->pool;
   Pool(&pool).Free(descriptor);
}

inline void ReleaseValue(PoolContainer* container, PoolWord value) {
   if (container->freeValFn) {
      container->freeValFn(value);
   } else if (container->mpFreeValFn) {
      container->mpFreeValFn(&container->pool, value);
   }
}

// Setting one kind clears the other, so ReleaseValue has one to call at most. The result is null
// if the other kind was set before.
inline PoolFreeValFn SetRelease(PoolContainer* container, PoolFreeValFn fn) {
   container->mpFreeValFn = nullptr;
   return std::exchange(container->freeValFn, fn);
}

inline PoolMpFreeValFn SetRelease(PoolContainer* container, PoolMpFreeValFn fn) {
   container->freeValFn = nullptr;
   return std::exchange(container->mpFreeValFn, fn);
}

}
