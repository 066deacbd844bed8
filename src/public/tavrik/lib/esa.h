#pragma once

#include <tavrik/lib/memPool.h>

// Extensible sorted arrays in a pool: texts in the order of strcmp, each with a value. Equal keys
// keep the order of their insertion. An array grows and shrinks by its increment; with increment 0
// it keeps its capacity. An index outside the array gives null, 0 or false.

struct ESAEntry {
   PoolWord key;  // the offset of the text's copy
   PoolWord value;
};

struct ESAData {
   PoolWord entries;
   uint32_t size;
   uint32_t capacity;
   uint32_t increment;
};

struct ESA : PoolContainer {
   ESAData* data;
};

extern "C" {

// On the process heap.
TAVRIK_API ESA* ESA_AllocArray(uint32_t capacity, uint32_t increment);
// Null when the pool is full.
TAVRIK_API ESA* ESA_AllocArrayEx(MemPool* pool, uint32_t capacity, uint32_t increment);
// Gives a descriptor of the caller's own an empty array.
TAVRIK_API Bool ESA_CreateArrayData(ESA* array, uint32_t capacity, uint32_t increment);
// Null is allowed.
TAVRIK_API void ESA_FreeArray(ESA* array);
TAVRIK_API int ESA_GetSize(ESA* array);
TAVRIK_API int ESA_GetCapacity(ESA* array);
TAVRIK_API void ESA_SetCapacityIncrement(ESA* array, uint32_t increment);
// Each returns the previous function and clears the other one.
TAVRIK_API PoolFreeValFn ESA_SetFreeValFn(ESA* array, PoolFreeValFn fn);
TAVRIK_API PoolMpFreeValFn ESA_SetMpFreeValFn(ESA* array, PoolMpFreeValFn fn);

// Copies the key. False when there is no room.
TAVRIK_API Bool ESA_Insert(ESA* array, char const* key, PoolWord value);
TAVRIK_API Bool ESA_Find(ESA* array, char const* key, int* index);
// Valid until the next insertion or removal.
TAVRIK_API ESAEntry* ESA_Get(ESA* array, int index);
TAVRIK_API char const* ESA_GetKey(ESA* array, int index);
TAVRIK_API PoolWord ESA_GetVal(ESA* array, int index);
// Doesn't release the old value.
TAVRIK_API Bool ESA_SetVal(ESA* array, int index, PoolWord value);
TAVRIK_API Bool ESA_Remove(ESA* array, int index);
// Up to `to`, which stays. False for an empty range, and so for clearing an empty array.
TAVRIK_API Bool ESA_RemoveRange(ESA* array, int from, int to);
TAVRIK_API Bool ESA_Clear(ESA* array);
}
