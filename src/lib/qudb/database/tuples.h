#pragma once

#include <optional>

#include "lib/qudb/schema/schema.h"

// The values of a database. All under its lock.
namespace Tavrik::Qudb {

struct Tuple : QudbTuple, Keyed {
   // Of its last write, and no other write's: the number begins anew with the element. It has 48
   // bits, in gaps of the public record: in a map each tuple would else take 16 bytes more.
   uint64_t Stamp() const { return uint64_t{stampHigh} << 32 | stampLow; }
   void SetStamp(uint64_t stamp) {
      stampHigh = uint16_t(stamp >> 32);
      stampLow = uint32_t(stamp);
   }

   PoolWord schema;      // spares the second search; 0 when there was no node
   char shortValue[16];  // where most values fit
};

inline PathMap<Tuple> TuplesOf(QudbDb* db) {
   return {PoolOf(db), db->data->tuples};
}

// The schema node of `path`, whose tuple is `tuple`. Both may be null.
inline SchemaNode* FindSchema(QudbDb* db, char const* path, Tuple const* tuple) {
   return tuple && tuple->schema ? PoolOf(db).NonNullAt<SchemaNode>(tuple->schema)
                                 : FindSchema(db, path);
}

// The number that the next change of a path gives it.
inline uint64_t NextSeq(Tuple const* tuple) {
   return tuple ? tuple->seq + 1 : 1;
}

void DestroyTuples(QudbDb* db);

// Applies one update in two steps, of which only the first can fail.
struct TupleWrite {
   QudbUpdateInfo* update;
   Tuple* tuple;  // of the update's path, before the commit
   SchemaNode* schema;
   Tuple* spare = nullptr;
   PoolWord longValue = 0;
   // For a mount point. The copy must keep the sequence numbers that the owner keeps, and no
   // others.
   std::optional<bool> isElementAtOwner;

   bool IsChange() const { return update->action != QUDB_OP_GET && !update->skip; }
   // Whether it can make tuples go.
   bool Removes() const {
      return update->action == QUDB_OP_UNSET &&
             (update->seq == 0 || isElementAtOwner.value_or(IsElement(update->path)));
   }

   // False when the pool is full. Release follows in any case.
   bool Reserve(Pool pool, bool tupleMayGo);
   void Apply(QudbDb* db, bool followsOthers);
   void Release(Pool pool);
};

}
