#pragma once

#include <tavrik/lib/qudb/db.h>
#include <tavrik/lib/sync.h>
#include <tavrik/lib/wqPool.h>

#include "lib/qudb/containers/pool.h"

// What all attachments of a database share. Links are offsets into the pool; the mutex guards all
// that isn't atomic.
struct QudbDbData {
   PoolWord tuples = 0;
   PoolWord schema = 0;
   PoolWord mounts = 0;
   PoolWord connections = 0;
   PoolWord callbacks = 0;
   PoolWord contexts = 0;  // newest first
   PoolWord waiters = 0;   // the contexts in Qudb_WaitForChange
   PoolWord tenants = 0;
   PoolWord wqPool = 0;
   PoolWord name = 0;
   uint64_t arrayCounter = 0;  // the last index handed out
   uint64_t lastStamp = 0;     // see Tuple
   bool owesWakeUps = false;   // to contexts with a pending signal
   SyncRecMutex mutex;
   Tavrik::Atomic<int32_t> refCount = 0;
   Tavrik::Atomic<int32_t> addrSpaceCounter = 0;
   Tavrik::Atomic<int32_t> debugLevel = 0;
   Tavrik::Atomic<int32_t> synchronicity = 1;
};

namespace Tavrik::Qudb {

inline Pool PoolOf(QudbDb* db) {
   return &db->pool;
}

// Stores a copy of `text`, which may be null, and frees the old one. False leaves it as it was.
[[nodiscard]] bool ReplaceText(Pool pool, PoolWord& stored, char const* text);

// A copy for the caller: from `pool`, or without one a new text. Null stays null.
int CopyOut(MemPool* pool, char const* text, char** copy);

// The descriptor of the database's wait-queue pool for this attachment.
inline WQPool WaitQueuesOf(QudbDb* db) {
   return {db->pool, false, db->addrSpaceId, PoolOf(db).At<WQPoolData>(db->data->wqPool)};
}

// Calls the handle's debug function, if the debug level is at least `level`.
void CallDebugFunction(QudbDb* db, int level);

// Holds the database's lock. False when the database is broken: give QUDB_E_BAD_STATE.
class DbLock {
public:
   explicit DbLock(QudbDb* db) : DbLock(db, false) {}
   // Does nothing for a context whose user holds the lock already.
   explicit DbLock(QudbCtx* ctx);
   DbLock(QudbDb* db, bool callerHoldsIt) : _db(db), _borrowed(callerHoldsIt) { Acquire(); }
   ~DbLock() { Release(); }
   DbLock(DbLock const&) = delete;
   DbLock& operator=(DbLock const&) = delete;

   explicit operator bool() const { return _held; }

   // Around foreign code.
   void Release() {
      if (_held && !_borrowed) QudbDbUnlock(_db);
      _held = false;
   }
   bool Acquire() { return _held = _borrowed ? !PoolOf(_db).IsBroken() : QudbDbLock(_db) == 0; }

   // Whether other threads can get in after Release.
   bool IsOutermost() const { return !_borrowed && _db->data->mutex.depth == 1; }

private:
   QudbDb* const _db;
   bool const _borrowed;
   bool _held;
};

// Keeps the database alive; stands before a DbLock under which a context may go.
class DbRef {
public:
   explicit DbRef(QudbDb* db) : _db(db) { Qudb_AddRefDb(db); }
   ~DbRef() { Qudb_ReleaseDb(_db); }
   DbRef(DbRef const&) = delete;
   DbRef& operator=(DbRef const&) = delete;

   QudbDb* Get() const { return _db; }

private:
   QudbDb* const _db;
};

}
