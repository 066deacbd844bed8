/*
 * Creates, attaches, locks and ends a database whose data lie in a pool that several attachments
 * share, each through a handle of its own. Qudb_AllocDbEx builds a new one with Qudb_CreateDbData,
 * while Qudb_InitDbInterface attaches to existing data by their offset; both leave the handle with
 * a reference, and the release of the last one destroys the data. The security policy belongs to
 * the handle, and QudbDbLock and QudbDbUnlock tell it of each hold before the wait for the mutex
 * and after its end.
 */
#include "lib/qudb/database/database.h"

#include <atomic>
#include <cstdio>
#include <new>

#include <tavrik/lib/log.h>
#include <tavrik/lib/qudb/declare.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/database/connection.h"
#include "lib/qudb/database/tuples.h"

using namespace Tavrik::Qudb;

namespace {

// A policy may be installed while other threads are about to lock.
std::atomic_ref<QudbSecPolicy*> PolicyOf(QudbDb* db) {
   return std::atomic_ref(db->secPolicy);
}

void DropPolicy(QudbDb* db) {
   // The exchange lets just one caller release the policy, and the handle no longer shows it while
   // its Release runs.
   if (QudbSecPolicy* const policy = PolicyOf(db).exchange(nullptr)) policy->Release(policy);
}

bool InitMutex(QudbDb* db, char const* name) {
   SyncRecMutex* const mutex = &db->data->mutex;
   if (!name) return SyncRecMutex_Init(mutex, nullptr);
   char path[sizeof mutex->mutex.queue.path];
   int const length =
      std::snprintf(path, sizeof path, "%s/dbMx%d.%p", name, db->addrSpaceId, mutex);
   // snprintf returns the length that the whole name needs, so a result equal to the buffer's size
   // already means that it was cut. A cut name is refused, as it could match another mutex's.
   return length < int(sizeof path) && SyncRecMutex_Init(mutex, path);
}

// Each offset is stored as soon as its part exists, so that after a failure DestroyData can tell
// what there is to free.
int CreateParts(QudbDb* db, char const* name) {
   Pool const pool = PoolOf(db);
   QudbDbData& data = *db->data;
   if (!pool.MakeReserve()) return NoMemory(pool);
   for (PoolWord* tree : {&data.tuples, &data.schema, &data.mounts, &data.connections}) {
      *tree = pool.OffsetOf(TreeLinks::Create(pool));
      if (!*tree) return NoMemory(pool);
   }
   if (!QudbCbCreateCbTree(db) || !ReplaceText(pool, data.name, name)) return NoMemory(pool);

   // The descriptor has no data yet, since data.wqPool is still 0; the call below fills them in,
   // and their offset is then kept for all attachments.
   WQPool queues = WaitQueuesOf(db);
   if (int const result = WQPool_CreatePoolData(&queues, name); result < 0) return result;
   data.wqPool = pool.OffsetOf(queues.data);
   if (!InitMutex(db, name)) return QUDB_E_FAIL;

   QudbSchemaInfo const root = {QUDB_PERM_READ, QUDB_TYPE_NODE};
   int const result = Qudb_AddSchema(db, "/", &root);
   return result < 0 ? result : QudbDbDeclSchema(db);
}

// Also for data that are only half made.
void DestroyData(QudbDb* db) {
   Pool const pool = PoolOf(db);
   QudbDbData& data = *db->data;
   // In a broken pool nothing is freed; the handle just lets go of the data.
   if (!pool.IsBroken()) {
      if (data.callbacks) QudbCbFreeCbTree(db);
      if (data.tuples) DestroyTuples(db);
      if (data.schema) DestroySchema(db);
      for (PoolWord tree : {data.mounts, data.connections}) {
         if (tree) TreeLinks(pool, tree).Destroy();
      }
      if (WQPool queues = WaitQueuesOf(db); queues.data) WQPool_FreePool(&queues);
      pool.FreeAt(data.name);
      SyncRecMutex_Destroy(&data.mutex);
      pool.Free(&data);
   }
   db->data = nullptr;
}

void FreeHandle(QudbDb* db) {
   // The handle holds the descriptor of the pool that it is allocated from, so a copy must outlive
   // the clearing.
   MemPool pool = db->pool;
   *db = {};
   Pool(&pool).Free(db);
}

}

namespace Tavrik::Qudb {

bool ReplaceText(Pool pool, PoolWord& stored, char const* text) {
   // Copying before freeing keeps the old text when memory runs out, and lets `text` be the stored
   // text itself.
   char const* const copy = text ? pool.Copy(text) : nullptr;
   if (text && !copy) return false;
   if (stored) pool.FreeAt(stored);
   stored = pool.OffsetOf(copy);
   return true;
}

int CopyOut(MemPool* pool, char const* text, char** copy) {
   *copy = !text ? nullptr : pool ? Pool(pool).Copy(text) : Lib::NewText(text);
   return text && !*copy ? NoMemory(pool) : QUDB_S_OK;
}

void CallDebugFunction(QudbDb* db, int level) {
   auto const function = std::atomic_ref(db->debugFn).load();
   // The function is this handle's, the level is shared by all attachments. With a stored level of
   // 2, calls for 1 and 2 get through and one for 3 doesn't.
   if (function && db->data->debugLevel.Read() >= level) function();
}

}

int Qudb_AllocDb(QudbDb** db) {
   MemPool pool;
   MemPool_InitOnStdHeap(&pool);
   return Qudb_AllocDbEx(&pool, nullptr, db);
}

int Qudb_AllocDbEx(MemPool* pool, char const* name, QudbDb** result) {
   *result = nullptr;
   auto const db = Pool(pool).New<QudbDb>();
   if (!db) return NoMemory(pool);
   // Offset 0 means that there are no data yet, so this call takes no reference; that follows
   // below, once the data are complete.
   Qudb_InitDbInterface(db, pool, nullptr, 0, true);
   if (int const failure = Qudb_CreateDbData(db, name); failure < 0) {
      // Qudb_CreateDbData has already destroyed its half-made data, so just the handle is left.
      FreeHandle(db);
      return failure;
   }
   Qudb_AddRefDb(db);
   *result = db;
   return QUDB_S_OK;
}

void Qudb_InitDbInterface(QudbDb* db, MemPool* pool, QudbSecPolicy* policy, PoolWord dataOffset,
                          Bool ownsHandle) {
   *db = {*pool, policy, ownsHandle, 0, Pool(pool).At<QudbDbData>(dataOffset)};
   // Referenced even without data; Qudb_DestroyDbInterface drops it in that case too.
   if (policy) policy->AddRef(policy);
   if (!db->data) return;
   Qudb_AddRefDb(db);
   Qudb_SetNewAddrSpaceId(db);
}

// Takes no reference: the count is still 0 on return, and the caller has to add the first.
int Qudb_CreateDbData(QudbDb* db, char const* name) {
   void* const block = PoolOf(db).Allocate(sizeof(QudbDbData));
   if (!block) return NoMemory(PoolOf(db));
   db->data = new (block) QudbDbData;
   if (int const result = CreateParts(db, name); result < 0) {
      DestroyData(db);
      return result;
   }
   Qudb_SetNewAddrSpaceId(db);
   return QUDB_S_OK;
}

PoolWord Qudb_GetDbDataHandle(QudbDb* db) {
   return PoolOf(db).OffsetOf(db->data);
}

void Qudb_SetNewAddrSpaceId(QudbDb* db) {
   // Add gives the value from before, so the first call yields 0 and the next 1.
   db->addrSpaceId = db->data->addrSpaceCounter.Add(1);
}

int Qudb_AddRefDb(QudbDb* db) {
   return db->data->refCount.Add(1) + 1;
}

int Qudb_ReleaseDb(QudbDb* db) {
   if (int const left = db->data->refCount.Add(-1) - 1; left != 0) return left;
   // What the policy does as it goes must not end the database a second time.
   db->data->refCount.Set(1);
   // The policy goes while the data still exist. If it adds and drops a reference on its way, the
   // count moves from 1 to 2 and back, and doesn't reach 0.
   DropPolicy(db);
   DestroyData(db);
   if (db->ownsHandle) FreeHandle(db);
   return 0;
}

void Qudb_DestroyDbInterface(QudbDb* db) {
   // The policy ends with this handle even if other attachments keep the data. If this was the
   // last reference, the second DropPolicy finds null and does nothing.
   DropPolicy(db);
   if (db->data) Qudb_ReleaseDb(db);
}

int QudbDbLock(QudbDb* db) {
   while (true) {
      // A policy must hear of a hold before the wait begins. If there was none here but one is
      // installed during the wait, the check after locking sees the difference, gives the mutex
      // back and starts again, now with notice.
      QudbSecPolicy* const policy = Qudb_GetSecPolicy(db);
      if (policy) policy->LockNotify(policy, true);
      if (!PoolOf(db).Lock(&db->data->mutex)) {
         if (policy) policy->LockNotify(policy, false);
         return QUDB_E_BAD_STATE;
      }
      if (Qudb_GetSecPolicy(db) == policy) return QUDB_S_OK;
      if (policy) Tavrik::Lib::NotImplemented();
      SyncRecMutex_Unlock(&db->data->mutex);
   }
}

void QudbDbUnlock(QudbDb* db) {
   // One that is installed after the release hasn't heard of this hold.
   QudbSecPolicy* const policy = Qudb_GetSecPolicy(db);
   SyncRecMutex_Unlock(&db->data->mutex);
   if (policy) policy->LockNotify(policy, false);
}

int Qudb_SetSecPolicy(QudbDb* db, QudbSecPolicy* policy) {
   if (!policy || Qudb_GetSecPolicy(db)) Tavrik::Lib::NotImplemented();
   // Announced by hand, because DbLock finds no policy yet when it locks. When it unlocks it finds
   // the new one and sends the matching false; the failure path below sends it itself.
   policy->LockNotify(policy, true);
   DbLock const lock(db);
   if (!lock) {
      policy->LockNotify(policy, false);
      return QUDB_E_BAD_STATE;
   }
   policy->AddRef(policy);
   if (PolicyOf(db).exchange(policy)) Tavrik::Lib::NotImplemented();
   return QUDB_S_OK;
}

QudbSecPolicy* Qudb_GetSecPolicy(QudbDb* db) {
   // Pairs with the exchange that installs a policy, so that a thread which sees the pointer also
   // sees what it points to.
   return PolicyOf(db).load(std::memory_order_acquire);
}

void Qudb_SetSynchronicity(QudbDb* db, int value) {
   db->data->synchronicity.Exchange(value);
}

int Qudb_GetSynchronicity(QudbDb* db) {
   return db->data->synchronicity.Read();
}

void QudbDbSetDebugLevel(QudbDb* db, int level) {
   Log("Debug level changing: Old: %d : New: %d\n", db->data->debugLevel.Exchange(level), level);
}

void QudbDbSetDebugFunction(QudbDb* db, void (*fn)()) {
   std::atomic_ref(db->debugFn).store(fn);
}
