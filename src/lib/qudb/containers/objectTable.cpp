/*
 * Gives objects 32-bit ids and finds them again by id. Only the address is stored, so neither
 * removal nor freeing the table frees an object. The other functions don't lock by themselves:
 * threads that share a table hold ObjectTable_Lock around their calls.
 */
#include <tavrik/lib/objectTable.h>

#include <tavrik/lib/rbt.h>
#include <tavrik/lib/sync.h>

struct ObjectTable {
   SyncMutex mutex;
   RbtInt32* const objects = RbtInt32_AllocTree();
   uint32_t lastId = 0;
};

ObjectTable* ObjectTable_AllocTable() {
   auto const table = new ObjectTable;
   SyncMutex_Init(&table->mutex, nullptr);
   return table;
}

void ObjectTable_FreeTable(ObjectTable* table) {
   if (!table) return;
   SyncMutex_Destroy(&table->mutex);
   RbtInt32_FreeTree(table->objects);
   delete table;
}

void ObjectTable_Lock(ObjectTable* table) {
   SyncMutex_Lock(&table->mutex);
}

void ObjectTable_Unlock(ObjectTable* table) {
   SyncMutex_Unlock(&table->mutex);
}

Bool ObjectTable_Insert(ObjectTable* table, void* object, uint32_t* id) {
   if (!table) return false;
   // After 4294967295 the counter wraps to 0, which is not given out, and goes on with 1. Ids
   // still in use are skipped.
   do {
      *id = ++table->lastId;
   } while (*id == 0 || RbtInt32_Find(table->objects, *id));
   return RbtInt32_Insert(table->objects, *id, PoolWord(object));
}

void* ObjectTable_Lookup(ObjectTable* table, uint32_t id) {
   RBTNode const* const node = table ? RbtInt32_Find(table->objects, id) : nullptr;
   return node ? reinterpret_cast<void*>(node->value) : nullptr;
}

Bool ObjectTable_Remove(ObjectTable* table, uint32_t id) {
   RBTNode* const node = table ? RbtInt32_Find(table->objects, id) : nullptr;
   if (node) RbtInt32_Remove(table->objects, node);
   return node;
}
