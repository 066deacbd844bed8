#include <tavrik/lib/poolCtx.h>

#include <cstdlib>
#include <cstring>

#include "lib/misc/fatal.h"
#include "lib/misc/secret.h"

using namespace Tavrik::Lib;

namespace {

// Stands in front of every object.
struct Header {
   Header* next;
   PoolCtx* owner;
};

}

void PoolCtx_Init(PoolCtx* pool, uint32_t objectSize) {
   *pool = {objectSize, nullptr};
}

void* PoolCtx_Get(PoolCtx* pool) {
   if (auto* free = static_cast<Header*>(pool->freeList)) {
      AssertBug(free->owner == pool, 136924);
      pool->freeList = free->next;
      return free + 1;
   }
   size_t size;
   bool tooLarge = __builtin_add_overflow(pool->objectSize, sizeof(Header), &size);
   auto* object = tooLarge ? nullptr : static_cast<Header*>(malloc(size));
   if (!object) PanicUnrecoverableAllocation();
   object->owner = pool;
   return object + 1;
}

void PoolCtx_Release(void* object) {
   if (!object) return;
   Header* header = static_cast<Header*>(object) - 1;
   header->next = static_cast<Header*>(header->owner->freeList);
   header->owner->freeList = header;
}

void PoolCtx_FreeAll(PoolCtx* pool) {
   while (auto* object = static_cast<Header*>(pool->freeList)) {
      pool->freeList = object->next;
      Tavrik::Lib::Wipe(object + 1, pool->objectSize);
      free(object);
   }
}
