/*
 * Keeps string keys, each with one word of value, sorted in strcmp order in a single block, so
 * that a key is found by binary search. Equal keys may stand side by side. The block and the
 * copied keys are held as pool offsets, which are turned into addresses at each use. Insertion and
 * removal may both call Resize, which can move the block, so a pointer to an entry holds only
 * until the next change.
 */
#include <tavrik/lib/esa.h>

#include <algorithm>
#include <climits>

#include "lib/qudb/containers/descriptor.h"

using namespace Tavrik::Qudb;

namespace {

ESAEntry* Entries(ESA* array) {
   return Pool(&array->pool).At<ESAEntry>(array->data->entries);
}

bool Resize(ESA* array, uint64_t capacity) {
   if (capacity > INT_MAX / sizeof(ESAEntry)) return false;
   Pool const pool(&array->pool);
   void* entries = nullptr;
   if (capacity == 0) {
      pool.Free(Entries(array));
   } else {
      // On failure the old block and the fields stay as they were, so the array remains usable. A
      // new array has no block yet, and Realloc then simply allocates one.
      entries = array->pool.Realloc(&array->pool, Entries(array), capacity * sizeof(ESAEntry));
      if (!entries) return false;
   }
   array->data->entries = pool.OffsetOf(entries);
   array->data->capacity = capacity;
   return true;
}

// The first entry with a greater key.
int UpperBound(ESA* array, char const* key) {
   Pool const pool(&array->pool);
   ESAEntry* const entries = Entries(array);
   auto const notGreater = [&](ESAEntry const& entry) {
      return std::strcmp(pool.NonNullAt<char>(entry.key), key) <= 0;
   };
   return std::partition_point(entries, entries + array->data->size, notGreater) - entries;
}

}

ESA* ESA_AllocArray(uint32_t capacity, uint32_t increment) {
   return ESA_AllocArrayEx(StdHeap(), capacity, increment);
}

ESA* ESA_AllocArrayEx(MemPool* pool, uint32_t capacity, uint32_t increment) {
   return AllocDescriptor<ESA>(
      pool, [&](ESA* array) { return ESA_CreateArrayData(array, capacity, increment); });
}

Bool ESA_CreateArrayData(ESA* array, uint32_t capacity, uint32_t increment) {
   Pool const pool(&array->pool);
   array->data = pool.New<ESAData>();
   if (!array->data) return false;
   array->data->increment = increment;
   if (Resize(array, capacity)) return true;
   pool.Free(std::exchange(array->data, nullptr));
   return false;
}

void ESA_FreeArray(ESA* array) {
   if (!array) return;
   if (array->data) {
      ESA_Clear(array);
      Resize(array, 0);
      Pool(&array->pool).Free(std::exchange(array->data, nullptr));
   }
   FreeDescriptor(array);
}

int ESA_GetSize(ESA* array) {
   return array->data->size;
}

int ESA_GetCapacity(ESA* array) {
   return array->data->capacity;
}

void ESA_SetCapacityIncrement(ESA* array, uint32_t increment) {
   array->data->increment = increment;
}

PoolFreeValFn ESA_SetFreeValFn(ESA* array, PoolFreeValFn fn) {
   return SetRelease(array, fn);
}

PoolMpFreeValFn ESA_SetMpFreeValFn(ESA* array, PoolMpFreeValFn fn) {
   return SetRelease(array, fn);
}

Bool ESA_Insert(ESA* array, char const* key, PoolWord value) {
   ESAData& data = *array->data;
   if (data.size == data.capacity) {
      // With an increment of 0 a full array takes nothing more. With 4, a full array of 4 entries
      // grows to 8; the sum has 64 bits, so it can't wrap before Resize checks it.
      if (data.increment == 0 || !Resize(array, uint64_t(data.capacity) + data.increment))
         return false;
   }
   Pool const pool(&array->pool);
   char const* const copy = pool.Copy(key);
   if (!copy) return false;
   // The place has to be found before the size goes up, or the search would read the unused slot.
   // It lies behind all equal keys, which so keep the order they came in.
   ESAEntry* const place = Entries(array) + UpperBound(array, key);
   ESAEntry* const end = Entries(array) + data.size++;
   std::copy_backward(place, end, end + 1);
   *place = {pool.OffsetOf(copy), value};
   return true;
}

Bool ESA_Find(ESA* array, char const* key, int* index) {
   // The entry before the upper bound is the last with an equal key: in a, b, b, c the bound for b
   // is 3 and the result 2. A bound of 0 leads to index -1, which has no key.
   int const last = UpperBound(array, key) - 1;
   char const* const found = ESA_GetKey(array, last);
   if (!found || std::strcmp(found, key) != 0) return false;
   if (index) *index = last;
   return true;
}

ESAEntry* ESA_Get(ESA* array, int index) {
   return index >= 0 && index < ESA_GetSize(array) ? Entries(array) + index : nullptr;
}

char const* ESA_GetKey(ESA* array, int index) {
   ESAEntry const* const entry = ESA_Get(array, index);
   return entry ? Pool(&array->pool).Text(entry->key) : nullptr;
}

PoolWord ESA_GetVal(ESA* array, int index) {
   ESAEntry const* const entry = ESA_Get(array, index);
   return entry ? entry->value : 0;
}

Bool ESA_SetVal(ESA* array, int index, PoolWord value) {
   ESAEntry* const entry = ESA_Get(array, index);
   if (entry) entry->value = value;
   return entry;
}

Bool ESA_Remove(ESA* array, int index) {
   // The check comes first, so index + 1 can't overflow.
   return ESA_Get(array, index) && ESA_RemoveRange(array, index, index + 1);
}

Bool ESA_RemoveRange(ESA* array, int from, int to) {
   // An empty range counts as a failure, so ESA_Clear returns false for an array that was already
   // empty.
   if (from < 0 || from >= to || to > ESA_GetSize(array)) return false;
   ESAData& data = *array->data;
   ESAEntry* const entries = Entries(array);
   for (int i = from; i < to; ++i) {
      ReleaseValue(array, entries[i].value);
      Pool(&array->pool).FreeAt(entries[i].key);
   }
   std::copy(entries + to, entries + data.size, entries + from);
   data.size -= to - from;
   // In a full pool the array just stays as large as it is.
   if (data.increment != 0 && data.capacity - data.size >= data.increment) Resize(array, data.size);
   return true;
}

Bool ESA_Clear(ESA* array) {
   return ESA_RemoveRange(array, 0, ESA_GetSize(array));
}
