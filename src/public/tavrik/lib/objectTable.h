#pragma once

#include <tavrik/lib/basicTypes.h>

// Numbers for the objects of one process, so that a callback can carry a number in place of an
// address that may be gone. They rise from 1, and come again only after 2^32 - 1.
struct ObjectTable;

extern "C" {

TAVRIK_API ObjectTable* ObjectTable_AllocTable();
// Leaves the objects alone. Null is allowed.
TAVRIK_API void ObjectTable_FreeTable(ObjectTable* table);
TAVRIK_API void ObjectTable_Lock(ObjectTable* table);
TAVRIK_API void ObjectTable_Unlock(ObjectTable* table);

// The caller holds the lock. A null table gives false or null.
TAVRIK_API Bool ObjectTable_Insert(ObjectTable* table, void* object, uint32_t* id);
TAVRIK_API void* ObjectTable_Lookup(ObjectTable* table, uint32_t id);
TAVRIK_API Bool ObjectTable_Remove(ObjectTable* table, uint32_t id);
}
