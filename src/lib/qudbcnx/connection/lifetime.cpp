// A connection's beginning and end, and its element.

#include <tavrik/lib/qudb/callback.h>
#include <tavrik/lib/qudb/connection.h>
#include <tavrik/lib/qudb/navigate.h>

#include "lib/qudb/database/tuples.h"
#include "lib/qudbcnx/connection/connection.h"

namespace Tavrik::Qudb {

namespace {

int NewContext(QudbDb* db, char const* user, int parameter, OwnedContext& owned) {
   QudbCtx* ctx;
   int const result = Qudb_AllocCtx_Secure(db, user, &ctx);
   owned.reset(ctx);
   return result < 0 ? result : Qudb_SetCtxParam(ctx, parameter, true);
}

}

// Until QudbCnxTableInsert takes it, `made` cleans up after itself on an early return. From then
// on the table owns the connection, so a later failure has to be undone step by step.
int Connection::Open(std::unique_ptr<Connection> made, IQudbPipe2* pipe, IQudbPoll* poll,
                     char const* user, unsigned flags, char* outPath) {
   if (int const result = made->MakeRecord(user, flags); result < 0) return result;
   pipe->AddRef(made->_pipe = pipe);
   poll->AddRef(made->_poll = poll);

   // Opening has a reference of its own, so that a removal comes only after the mutex is free.
   made->_record->refCount.Set(1);
   ConnectionRef const opening(made->_record, {made->Db()});
   // Declared after `opening` and therefore destroyed before it, so the mutex is let go while a
   // reference still holds the connection.
   Entered const connection(QudbCnxTableInsert(std::move(made)));
   int result = connection->JoinDatabase();
   if (result >= 0) result = connection->Start();
   if (result < 0) {
      // The caller learns the error from `result`, so QUDB_S_OK is enough here and writes no
      // `lastError` to an element that is about to go. If JoinDatabase failed, the database has no
      // reference yet, and the connection ends when `opening` goes.
      connection->QudbCnxClose(QUDB_S_OK);
      connection->UnsetElement();
      Qudb_RemoveConnection(connection->Db(), opening->path);
      return result;
   }
   if (outPath) Join(outPath, opening->path);
   connection->QudbCnxProcessIo();
   return QUDB_S_OK;
}

int Connection::MakeRecord(char const* user, unsigned flags) {
   PathBuffer path;
   int result = NewContext(Db(), user, QUDB_CTXPARAM_IGNORE_OWN, _ctx);
   if (result >= 0) result = NewContext(Db(), user, QUDB_CTXPARAM_NO_AUTH, _admin);
   if (result >= 0) result = Qudb_NewArrayIndex(_admin.get(), "/db/connection/#", path);
   if (result >= 0) result = Qudb_SetCurrentPath(_admin.get(), path);
   if (result < 0) return result;

   Pool const pool = PoolOf(Db());
   void* const block = pool.Allocate(sizeof(ConnectionRecord));
   if (!block) return NoMemory(pool);
   _record = new (block) ConnectionRecord;
   _record->role = _role;
   _record->flags = flags;
   Qudb_GetCurrentPath(_admin.get(), _record->path);
   _record->ctxData = Qudb_GetCtxDataHandle(_ctx.get());
   _record->isOpen.Set(true);
   // Other processes read these two from the pool: the first tells them whether they can call the
   // connection directly, the second lets them notice that its owner has ended.
   _record->addrSpaceId = Db()->addrSpaceId;
   _record->owner = Lib::ThisProcess();
   _record->newSchema = pool.OffsetOf(TreeLinks::Create(pool));
   if (_record->newSchema && ReplaceText(pool, _record->user, user)) return QUDB_S_OK;
   // `_record` is cleared in the same step, because the destructor would otherwise read
   // `callServer` from freed memory.
   FreeRecord(Db(), std::exchange(_record, nullptr));
   return NoMemory(pool);
}

int Connection::JoinDatabase() {
   QudbCtx* const ctx = _ctx.get();
   Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_UPDATE_CB, reinterpret_cast<uintptr_t>(QudbCnxCallback));
   Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_CLIENT_DATA, reinterpret_cast<uintptr_t>(this));

   DbLock const lock(Db());
   if (!lock) return QUDB_E_BAD_STATE;
   WQPool queues = WaitQueuesOf(Db());
   WQPoolRegistration* server = nullptr;
   // Two sources wake the same function with the same id: this one brings the calls that other
   // processes announce with WakeCallServer, the next the changes that `_ctx` is told of.
   int result = WQPool_Register(&queues, _poll, QudbCnxServeCall, Id(), &server);
   _record->callServer = PoolOf(Db()).OffsetOf(server);
   if (result >= 0) result = Qudb_PollRegisterEx(ctx, _poll, QudbCnxServeCall, Id());
   if (result >= 0)
      result = Qudb_Set(_admin.get(), "type", _role == QudbCnx::kPublisher ? "pub" : "sub");
   if (result >= 0) result = Qudb_RegisterCallback(ctx, _record->path, QUDB_CB_SUBTREE, 0);
   if (result >= 0) result = QudbDbAddCnx(Db(), _record->path, _record);
   // This reference is the database's own, so it is taken only when QudbDbAddCnx has made the
   // entry.
   if (result >= 0) QudbCnxSafeAddRef(_record);
   return result;
}

// Also false when the lock can't be had; LookAtElement then gives the connection up as if the
// element had been unset.
bool Connection::HasElement() const {
   DbLock const lock(Db());
   return lock && TuplesOf(Db()).FirstWithin(_record->path);
}

// The lock spans the check and the transaction. Otherwise somebody could unset the element in
// between, and an edit that sets `lastError` would bring it back.
int Connection::EditElement(std::function<int()> const& edit) {
   DbLock const lock(Db());
   if (!lock) return QUDB_E_BAD_STATE;
   if (!HasElement()) return QUDB_S_FALSE;
   return InOneTransaction(_admin.get(), edit);
}

void Connection::UnsetElement() {
   EditElement([&] { return Qudb_Unset(_admin.get(), _record->path); });
}

// Only leaves a mark. LookAtElement has this called through Qudb_ProcessCallbacks and then acts
// once, however many changes there were.
void Connection::QudbCnxCallback(uintptr_t connection, uintptr_t, QudbUpdateInfo*) {
   reinterpret_cast<Connection*>(connection)->_hasElementChanged = true;
}

void Connection::LookAtElement() {
   Qudb_ProcessCallbacks(_ctx.get());
   if (!std::exchange(_hasElementChanged, false)) return;
   if (HasElement()) {
      ServeMountRequest();
   } else {
      Qudb_RemoveConnection(Db(), _record->path);
   }
}

// A second call has no effect, since a null `_pipe` means closed. A subscriber's element stays, so
// that a code of -5 can be read from its `lastError` afterwards; a publisher's is unset in the
// same transaction.
int Connection::QudbCnxClose(int code) {
   if (!_pipe) return code;
   Stop();
   _record->isOpen.Exchange(false);
   IQudbPipe2* const pipe = std::exchange(_pipe, nullptr);
   pipe->Release(pipe);

   // A publisher leaves together with its element. The database's reference isn't the last.
   DbLock const lock(Db());
   EditElement([&] {
      int const result = code < 0 ? Qudb_SetInt(_admin.get(), "lastError", code) : QUDB_S_OK;
      return _role == QudbCnx::kPublisher ? Qudb_Unset(_admin.get(), _record->path) : result;
   });
   // Nothing is left to look at, and a poll object that is shutting down wouldn't come back for it.
   if (_role == QudbCnx::kPublisher) Qudb_RemoveConnection(Db(), _record->path);
   return code;
}

// The pipe goes first, so nothing more arrives for the mounts that are then undone. The connection
// is destroyed on return, but its record stays until the process that asked for the removal frees
// it.
void Connection::Remove(std::unique_ptr<Connection> connection) {
   connection->QudbCnxClose(QUDB_S_OK);
   PathSet all;
   for (Subscription const& each : connection->_subscriptions) all.insert(each.local);
   connection->QudbCnxRemoveSubscriptions(all, true);
   connection->UnsetElement();
}

Connection::~Connection() {
   // Once `callServer` is 0, WakeCallServer returns false, and a Remove in another process sees no
   // need for ClearAway.
   if (_record && _record->callServer) {
      DbLock const lock(Db());
      WQPool queues = WaitQueuesOf(Db());
      WQPool_Unregister(&queues,
                        PoolOf(Db()).At<WQPoolRegistration>(std::exchange(_record->callServer, 0)));
   }
   // Goes before the poll object is released, because JoinDatabase has registered the context
   // there.
   _ctx.reset();
   if (_poll) _poll->Release(_poll);
}

void FreeRecord(QudbDb* db, ConnectionRecord* record) {
   Pool const pool = PoolOf(db);
   if (pool.IsBroken()) return;
   if (record->newSchema) PathMap<NewSchemaPath>(pool, record->newSchema).Destroy();
   pool.FreeAt(record->user);
   pool.Free(record);
}

}

using namespace Tavrik::Qudb;

int Qudb_AddConnection2Ex(QudbDb* db, int isPublisher, IQudbPipe2* pipe, IQudbPoll* poll,
                          char const* user, unsigned flags, char* outPath) {
   if (!db || !pipe || !poll) return QUDB_E_BAD_POINTER;
   return Connection::Open(isPublisher ? NewPublisher(db) : NewSubscriber(db), pipe, poll, user,
                           flags, outPath);
}

int Qudb_AddConnectionEx(QudbDb* db, int isPublisher, QudbPipe* pipe, IQudbPoll* poll,
                         char const* user, unsigned flags, char* outPath) {
   if (!pipe || !poll) return QUDB_E_BAD_POINTER;
   IQudbPipe2* const adapter = QudbPipe2_AllocOnPipe(pipe, poll);
   if (!adapter) return QUDB_E_NO_MEMORY;
   // Held across the call, so that the Release below also frees the adapter when opening fails
   // before the connection has taken a reference. After a success the connection's own reference
   // keeps it.
   adapter->AddRef(adapter);
   int const result = Qudb_AddConnection2Ex(db, isPublisher, adapter, poll, user, flags, outPath);
   adapter->Release(adapter);
   return result;
}

int Qudb_AddConnection_Secure(QudbDb* db, int isPublisher, QudbPipe* pipe, IQudbPoll* poll,
                              char const* user, char* outPath) {
   return Qudb_AddConnectionEx(db, isPublisher, pipe, poll, user, 0, outPath);
}

int Qudb_AddConnection(QudbDb* db, int isPublisher, QudbPipe* pipe, IQudbPoll* poll,
                       char* outPath) {
   return Qudb_AddConnection_Secure(db, isPublisher, pipe, poll, nullptr, outPath);
}
