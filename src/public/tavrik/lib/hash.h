#pragma once

#include <tavrik/lib/basicTypes.h>

// A chained hash table from texts (compared without regard to case) or pointer values to client
// data. Keys are kept by pointer: the caller keeps their texts alive. The number of buckets is a
// power of two and never changes.
struct Hash;

// Receives the client data of an entry that goes.
typedef void (*HashFreeEntryFn)(void* clientData);

extern "C" {

TAVRIK_API Hash* Hash_Alloc(uint32_t numEntries, HashFreeEntryFn freeEntry);
TAVRIK_API Hash* Hash_AllocIntKey(uint32_t numEntries, HashFreeEntryFn freeEntry);
TAVRIK_API void Hash_Free(Hash* table);

// False when the key is there already.
TAVRIK_API Bool Hash_Insert(Hash* table, void const* key, void* clientData);
// `clientData` may be null.
TAVRIK_API Bool Hash_Lookup(Hash const* table, void const* key, void** clientData);
TAVRIK_API Bool Hash_Delete(Hash* table, void const* key);
TAVRIK_API void Hash_Clear(Hash* table);
// The client data of all entries, in a new array; null when there are none.
TAVRIK_API void Hash_ToArray(Hash const* table, void*** clientData, size_t* count);

// The bucket of a key among 2^numBits.
TAVRIK_API uint32_t HashHashString(char const* key, uint32_t numBits);
TAVRIK_API uint32_t HashHashNumber(void const* key, uint32_t numBits);
}
