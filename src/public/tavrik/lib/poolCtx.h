#pragma once

#include <tavrik/lib/basicTypes.h>

// Objects of one size that are reused rather than freed.
struct PoolCtx {
   uint32_t objectSize;
   void* freeList;
};

extern "C" {

TAVRIK_API void PoolCtx_Init(PoolCtx* pool, uint32_t objectSize);
TAVRIK_API void* PoolCtx_Get(PoolCtx* pool);
// Back to the pool it came from; null is ignored.
TAVRIK_API void PoolCtx_Release(void* object);
// Frees the released objects; those in use stay.
TAVRIK_API void PoolCtx_FreeAll(PoolCtx* pool);
}
