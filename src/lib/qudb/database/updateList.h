#pragma once

#include <utility>

#include <tavrik/lib/qudb/db.h>

#include "lib/qudb/paths/pathMap.h"

namespace Tavrik::Qudb {

// An update in the pool. It has this one form in a transaction, in a commit, while it waits for a
// callback and in the callback's list, so that it moves between them without new memory.
struct Change : QudbUpdateInfo, Keyed {
   bool isSet;          // in a transaction: whether the path has a value there
   uint64_t readStamp;  // the stamp of the tuple that the transaction has read, or 0
};

// In no map and no list; null when the pool is full. The value is copied and may be null.
Change* QudbAllocUpdate(Pool pool, int action, char const* path, uint64_t seq, char const* value);
// The same with all that `update` says, which has its pointers.
Change* CopyUpdate(Pool pool, QudbUpdateInfo const& update);
void QudbFreeUpdate(Pool pool, Change* change);
// Takes the changes at and below `path` out of the map and frees them.
void EraseChanges(Pool pool, PathMap<Change> changes, char const* path = "");

// Fill the pointers for this process: of one update, of a list.
void BindUpdate(Pool pool, QudbUpdateInfo& update);
void BindUpdates(Pool pool, QudbUpdateInfo* updates);

// Owns a list of updates, whose pointers are good in this process. It needs no lock, and must not
// outlive the database's handle.
class UpdateList {
public:
   explicit UpdateList(Pool pool) : _pool(pool) {}
   // Takes over what Release gave, in any process.
   UpdateList(Pool pool, PoolWord released);
   UpdateList(UpdateList&& other) noexcept
      : _pool(other._pool),
        _first(std::exchange(other._first, nullptr)),
        _last(std::exchange(other._last, nullptr)) {}
   UpdateList& operator=(UpdateList other) noexcept {
      std::swap(_pool, other._pool);
      std::swap(_first, other._first);
      std::swap(_last, other._last);
      return *this;
   }
   ~UpdateList();

   // Null for an empty list.
   QudbUpdateInfo* First() const { return _first; }

   // Takes over a change that is in no map.
   void Append(Change* change);
   // False when the pool is full.
   [[nodiscard]] bool Append(int action, char const* path, uint64_t seq, char const* value);
   void Append(UpdateList other);

   // Puts the list into the order of a commit, and else keeps it: unsets of plain paths, unsets of
   // elements, reads and sets, local unsets.
   void OrderForCommit();

   // The offset of the first update; the list is empty afterwards.
   PoolWord Release();

private:
   void Chain(QudbUpdateInfo* first, QudbUpdateInfo* last);

   Pool _pool;
   QudbUpdateInfo* _first = nullptr;
   QudbUpdateInfo* _last = nullptr;
};

}
