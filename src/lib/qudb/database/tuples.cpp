/*
 * Writes, removes, lists and counts the tuples of a database. A write has three steps: Reserve
 * gets all the memory it may need and can fail, Apply changes the map and can't, and Release frees
 * what was left over. QudbDbExec runs them for a single update. Listing and counting take the
 * database's lock themselves, whereas writes and removals leave that to the caller.
 */
#include "lib/qudb/database/tuples.h"

#include <utility>

using namespace Tavrik::Qudb;

namespace {

void FreeValue(Pool pool, Tuple* tuple) {
   // A short value lies inside the tuple, so its offset is no block of its own and must not be
   // freed.
   if (tuple->value && tuple->value != pool.OffsetOf(tuple->shortValue)) pool.FreeAt(tuple->value);
   tuple->value = 0;
}

void Erase(QudbDb* db, Tuple* tuple) {
   FreeValue(PoolOf(db), tuple);
   TuplesOf(db).Unlink(tuple);
   PathMap<Tuple>::Delete(PoolOf(db), tuple);
}

void ForgetHistory(QudbDb* db, char const* path) {
   for (Tuple* tuple : TuplesOf(db).Within(path)) {
      // Tuples that are set stay and lose just their sequence number; the others are erased.
      tuple->seq = 0;
      if (!tuple->isSet) Erase(db, tuple);
   }
}

template <class T>
int Enumerate(PathMap<T> map, char const* root, char const* path, auto recordOf, QudbEnumFn fn,
              void* data) {
   for (T* record : map.Within(root)) {
      // A negative answer ends the listing early but isn't reported as an error.
      if (fn(data, path, map.PathOf(record), recordOf(record)) < 0) break;
   }
   return QUDB_S_OK;
}

}

namespace Tavrik::Qudb {

void DestroyTuples(QudbDb* db) {
   for (Tuple* tuple : TuplesOf(db).All()) FreeValue(PoolOf(db), tuple);
   TuplesOf(db).Destroy();
}

bool TupleWrite::Reserve(Pool pool, bool tupleMayGo) {
   if (Removes()) return true;
   // A spare is needed also for an existing tuple if an earlier write of the same batch may erase
   // it before Apply.
   if (!tuple || tupleMayGo) {
      spare = PathMap<Tuple>::New(pool, update->path);
      if (!spare) return false;
      spare->schema = pool.OffsetOf(schema);
   }
   // The terminating null needs room too, so a text exactly as long as the buffer already goes to
   // the pool.
   bool const isLong = update->value && std::strlen(update->value) >= sizeof tuple->shortValue;
   return !isLong || ReplaceText(pool, longValue, update->value);
}

void TupleWrite::Apply(QudbDb* db, bool followsOthers) {
   if (Removes())
      return update->seq == 0 ? ForgetHistory(db, update->path)
                              : QudbDbRemoveSubtree(db, update->path);

   // Earlier writes may have erased the tuple or created one at this path, so the pointer found
   // before Reserve can't be used. Without a spare the tuple was certain to stay.
   if (spare && followsOthers) tuple = TuplesOf(db).Find(update->path);
   if (!tuple) {
      // Emptying `spare` passes the tuple to the map, so Release won't delete it.
      tuple = std::exchange(spare, nullptr);
      TuplesOf(db).Link(tuple);
   }
   FreeValue(PoolOf(db), tuple);
   // With a null or empty text neither branch runs, and the value stays 0 as FreeValue left it.
   if (longValue) {
      tuple->value = std::exchange(longValue, 0);
   } else if (update->value && *update->value) {
      // memmove, since the new text may be the tuple's own short value, whose bytes FreeValue
      // leaves alone.
      std::memmove(tuple->shortValue, update->value, std::strlen(update->value) + 1);
      tuple->value = PoolOf(db).OffsetOf(tuple->shortValue);
   }
   tuple->SetStamp(++db->data->lastStamp);
   tuple->seq = update->seq;
   tuple->isSet = update->action == QUDB_OP_SET;
}

void TupleWrite::Release(Pool pool) {
   if (spare) PathMap<Tuple>::Delete(pool, std::exchange(spare, nullptr));
   if (longValue) pool.FreeAt(std::exchange(longValue, 0));
}

}

int QudbDbExec(QudbDb* db, int op, char const* path, uint64_t seq, char const* value) {
   if (op == QUDB_OP_GET) return QUDB_S_FALSE;
   QudbUpdateInfo update = {.action = op, .path = path, .value = value, .seq = seq};
   Tuple* const tuple = TuplesOf(db).Find(path);
   TupleWrite write = {&update, tuple, FindSchema(db, path, tuple)};
   // Nothing comes between the lookup and Apply here, so the tuple can't go.
   bool const reserved = write.Reserve(PoolOf(db), false);
   if (reserved) write.Apply(db, false);
   write.Release(PoolOf(db));
   return reserved ? QUDB_S_OK : NoMemory(PoolOf(db));
}

void QudbDbRemoveSubtree(QudbDb* db, char const* path) {
   for (Tuple* tuple : TuplesOf(db).Within(path)) Erase(db, tuple);
}

int QudbDbEnumSubtree(QudbDb* db, char const* path, Bool schemaTree, QudbEnumFn fn, void* data) {
   PathBuffer buffer;
   char const* const root = QudbGetAbsPath("/", path, buffer);
   if (!root) return QUDB_E_BAD_PATH;
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   if (schemaTree)
      return Enumerate(
         SchemaOf(db), root, path, [](QudbSchemaNode* node) { return node; }, fn, data);
   return Enumerate(
      TuplesOf(db), root, path, [](QudbTuple* tuple) { return tuple; }, fn, data);
}

int Qudb_GetDbNodeCount(QudbDb* db, char const* path, Bool schemaTree) {
   // The root's count is the map's size, without a walk.
   if (QudbStrEqual(path, "/")) {
      DbLock const lock(db);
      return !lock ? QUDB_E_BAD_STATE : int(schemaTree ? SchemaOf(db).Size() : TuplesOf(db).Size());
   }
   int count = 0;
   auto const add = [](void* sum, char const*, char const*, void*) {
      // The sum is positive, so it also tells the listing to go on.
      return ++*static_cast<int*>(sum);
   };
   int const result = QudbDbEnumSubtree(db, path, schemaTree, add, &count);
   return result < 0 ? result : count;
}
