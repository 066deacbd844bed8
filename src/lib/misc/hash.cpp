#include <tavrik/lib/hash.h>

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "lib/misc/fatal.h"

using namespace Tavrik::Lib;

namespace {

struct Entry {
   void const* key;
   void* clientData;
};

using Bucket = std::vector<Entry>;  // in the order of insertion

}

struct Hash {
   bool keyIsString;
   uint32_t numBits;
   HashFreeEntryFn freeEntry;
   std::vector<Bucket> buckets;

   template <typename Table>
   static auto& BucketOf(Table& table, void const* key) {
      return table
         .buckets[table.keyIsString ? HashHashString(static_cast<char const*>(key), table.numBits)
                                    : HashHashNumber(key, table.numBits)];
   }

   template <typename AnyBucket>
   auto Find(AnyBucket& bucket, void const* key) const {
      return std::find_if(bucket.begin(), bucket.end(),
                          [&](Entry const& entry) { return SameKey(entry.key, key); });
   }

   bool SameKey(void const* a, void const* b) const {
      if (a == b) return true;
      return keyIsString && a && b &&
             strcasecmp(static_cast<char const*>(a), static_cast<char const*>(b)) == 0;
   }
};

namespace {

Hash* NewTable(uint32_t numEntries, HashFreeEntryFn freeEntry, bool keyIsString) try {
   if (!std::has_single_bit(numEntries)) Panic("Hash_Alloc only takes powers of 2 \n");
   return new Hash{keyIsString, uint32_t(std::countr_zero(numEntries)), freeEntry,
                   std::vector<Bucket>(numEntries)};
} catch (std::exception const&) {
   PanicMemAlloc();
}

}

Hash* Hash_Alloc(uint32_t numEntries, HashFreeEntryFn freeEntry) {
   return NewTable(numEntries, freeEntry, true);
}

Hash* Hash_AllocIntKey(uint32_t numEntries, HashFreeEntryFn freeEntry) {
   return NewTable(numEntries, freeEntry, false);
}

void Hash_Free(Hash* table) {
   Hash_Clear(table);
   delete table;
}

Bool Hash_Insert(Hash* table, void const* key, void* clientData) try {
   Bucket& bucket = Hash::BucketOf(*table, key);
   if (table->Find(bucket, key) != bucket.end()) return false;
   bucket.push_back({key, clientData});
   return true;
} catch (std::exception const&) {
   PanicMemAlloc();
}

Bool Hash_Lookup(Hash const* table, void const* key, void** clientData) {
   Bucket const& bucket = Hash::BucketOf(*table, key);
   auto entry = table->Find(bucket, key);
   if (entry == bucket.end()) return false;
   if (clientData) *clientData = entry->clientData;
   return true;
}

Bool Hash_Delete(Hash* table, void const* key) {
   Bucket& bucket = Hash::BucketOf(*table, key);
   auto entry = table->Find(bucket, key);
   if (entry == bucket.end()) return false;
   void* clientData = entry->clientData;
   bucket.erase(entry);
   if (table->freeEntry) table->freeEntry(clientData);
   return true;
}

void Hash_Clear(Hash* table) {
   for (Bucket& bucket : table->buckets) {
      for (Entry const& entry : std::exchange(bucket, {})) {
         if (table->freeEntry) table->freeEntry(entry.clientData);
      }
   }
}

void Hash_ToArray(Hash const* table, void*** clientData, size_t* count) {
   *clientData = nullptr;
   *count = 0;
   for (Bucket const& bucket : table->buckets) *count += bucket.size();
   if (*count == 0) return;
   *clientData = static_cast<void**>(calloc(*count, sizeof(void*)));
   if (!*clientData) PanicMemAlloc();
   void** next = *clientData;
   for (Bucket const& bucket : table->buckets) {
      for (Entry const& entry : bucket) *next++ = entry.clientData;
   }
}

uint32_t HashHashString(char const* key, uint32_t numBits) {
   if (!key || numBits == 0) return 0;
   uint32_t hash = 0;
   for (; *key; ++key) {
      hash = std::rotl(hash ^ uint32_t(tolower(static_cast<signed char>(*key))), 5);
   }
   uint64_t mask = (uint64_t(1) << numBits) - 1;
   while (hash > mask) hash = hash >> numBits ^ (hash & mask);
   return hash;
}

uint32_t HashHashNumber(void const* key, uint32_t numBits) {
   uint64_t number = reinterpret_cast<uintptr_t>(key);
   uint64_t mask = (uint64_t(1) << numBits) - 1;
   return (number ^ number >> numBits) & mask;
}
