#include "lib/qudb/context/context.h"

#include <new>

#include <tavrik/lib/qudb/callback.h>

#include "lib/misc/fatal.h"
#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/context/tenants.h"
#include "lib/qudb/schema/schema.h"
#include "lib/qudb/wakeUp/wakeUpFifos.h"

using namespace Tavrik::Qudb;

namespace {

void FreeData(QudbDb* db, QudbCtxData* data) {
   Pool const pool = PoolOf(db);
   if (data->txn) {
      EraseChanges(pool, TransactionOf(db, *data));
      TransactionOf(db, *data).Destroy();
   }
   for (PoolWord text : {data->name, data->user, data->tag}) pool.FreeAt(text);
   pool.Free(data);
}

void Enlist(QudbDb* db, QudbCtxData* data) {
   PoolWord const self = PoolOf(db).OffsetOf(data);
   data->next = std::exchange(db->data->contexts, self);
   if (auto next = PoolOf(db).At<QudbCtxData>(data->next)) next->previous = self;
   data->tenant = TenantHere(db->pool);
   if (auto tenant = PoolOf(db).At<Tenant>(data->tenant)) ++tenant->contexts;
}

void Delist(QudbDb* db, QudbCtxData const* data) {
   auto const previous = PoolOf(db).At<QudbCtxData>(data->previous);
   (previous ? previous->next : db->data->contexts) = data->next;
   if (auto next = PoolOf(db).At<QudbCtxData>(data->next)) next->previous = data->previous;
   if (auto tenant = PoolOf(db).At<Tenant>(data->tenant)) --tenant->contexts;
}

int CopySettings(QudbCtx* ctx, uint32_t what, QudbCtx* copy) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Pool const pool = PoolOf(ctx->db);
   if (what & QUDB_CLONE_USER && !ReplaceText(pool, copy->data->user, pool.Text(ctx->data->user)))
      return NoMemory(pool);
   if (what & QUDB_CLONE_PARAMS) {
      copy->updateFn = ctx->updateFn;
      copy->clientData = ctx->clientData;
      copy->data->ignoreOwn = ctx->data->ignoreOwn;
      copy->data->noAuth = ctx->data->noAuth;
   }
   if (what & (QUDB_CLONE_PARAMS | QUDB_CLONE_POLL)) copy->waitFn = ctx->waitFn;
   if (what & QUDB_CLONE_PATH) Join(copy->data->currentPath, ctx->data->currentPath);
   return QUDB_S_OK;
}

int CopyPollRegistration(QudbCtx* ctx, QudbCtx* copy) {
   IQudbPoll* const poll = Qudb_PollGetRegistered(ctx);
   if (!poll) return QUDB_S_OK;
   int const result = Qudb_PollRegister(copy, poll);
   poll->Release(poll);
   return result;
}

}

namespace Tavrik::Qudb {

DbLock::DbLock(QudbCtx* ctx) : DbLock(ctx->db, HoldsLock(ctx)) {}

int SetLocalArrayTag(QudbCtx* ctx, char const* tag) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   return ReplaceText(PoolOf(ctx->db), ctx->data->tag, tag) ? QUDB_S_OK : NoMemory(PoolOf(ctx->db));
}

int LimitToPeersView(QudbCtx* ctx, char const* tag) {
   ctx->data->hasPeersView = true;
   return SetLocalArrayTag(ctx, tag);
}

void DestroyContext(QudbCtx* ctx, DbLock const& lock) {
   QudbDb* const db = ctx->db;
   QudbCtxData* const data = std::exchange(ctx->data, nullptr);
   if (lock) {
      RemoveRegistrations(db, *data, [](QudbCbEntry const&) { return true; });
      Delist(db, data);
      FreeData(db, data);
   }
   if (ctx->ownsHandle) {
      *ctx = {};
      PoolOf(db).Free(ctx);
   }
   Qudb_ReleaseDb(db);
}

void DestroyAbandonedContext(QudbDb* db, QudbCtxData* data, DbLock const& lock) {
   Pool const pool = PoolOf(db);
   if (auto const registration = pool.At<WQPoolRegistration>(data->pollRegistration)) {
      WQPool queues = WaitQueuesOf(db);
      RemoveAbandonedRegistration(&queues, registration);
   }
   for (QudbCbEntry const& each : RegistrationsOf(db, *data)) UpdateList(pool, each.delivered);
   if (data->waiting > 0) RemoveWaiter(db, *data);
   pool.FreeAt(data->handle);
   QudbCtx ctx = {.db = db, .data = data};
   DestroyContext(&ctx, lock);
}

}

int Qudb_AllocCtxEx(QudbDb* db, uint32_t flags, char const* user, QudbCtx** result) {
   *result = nullptr;
   if (!db) return QUDB_E_BAD_ARG;
   auto const ctx = PoolOf(db).New<QudbCtx>();
   if (!ctx) return NoMemory(PoolOf(db));
   Qudb_InitCtxInterface(ctx, db, 0, nullptr, 0, true);
   if (int const failure = Qudb_CreateCtxData(ctx, flags, user); failure < 0) {
      PoolOf(db).Free(ctx);
      return failure;
   }
   ctx->data->handle = PoolOf(db).OffsetOf(ctx);
   *result = ctx;
   return QUDB_S_OK;
}

int Qudb_AllocCtx(QudbDb* db, QudbCtx** ctx) {
   return Qudb_AllocCtxEx(db, 0, nullptr, ctx);
}

int Qudb_AllocCtx_Secure(QudbDb* db, char const* user, QudbCtx** ctx) {
   return Qudb_AllocCtxEx(db, 0, user, ctx);
}

void Qudb_InitCtxInterface(QudbCtx* ctx, QudbDb* db, PoolWord dataOffset, QudbUpdateFn updateFn,
                           uintptr_t clientData, Bool ownsHandle) {
   *ctx = {.db = db,
           .updateFn = updateFn,
           .clientData = clientData,
           .ownsHandle = ownsHandle,
           .data = PoolOf(db).At<QudbCtxData>(dataOffset)};
   if (ctx->data) ctx->data->otherUsers.Add(1);
}

int Qudb_CreateCtxData(QudbCtx* ctx, uint32_t flags, char const* user) {
   Pool const pool = PoolOf(ctx->db);
   DbLock const lock(ctx->db, flags & QUDB_CTX_NOLOCK);
   if (!lock) return QUDB_E_BAD_STATE;
   void* const block = pool.HasRoomToStay() ? pool.Allocate(sizeof(QudbCtxData)) : nullptr;
   if (!block) return NoMemory(pool);
   auto const data = new (block) QudbCtxData;
   data->flags = flags;
   data->txn = pool.OffsetOf(TreeLinks::Create(pool));
   if (!data->txn || !ReplaceText(pool, data->user, user)) {
      FreeData(ctx->db, data);
      return NoMemory(pool);
   }
   Enlist(ctx->db, data);
   Qudb_AddRefDb(ctx->db);
   ctx->data = data;
   return QUDB_S_OK;
}

PoolWord Qudb_GetCtxDataHandle(QudbCtx* ctx) {
   if (ctx->data) ctx->data->otherUsers.Add(1);
   return PoolOf(ctx->db).OffsetOf(ctx->data);
}

int Qudb_CloneCtx(QudbCtx* ctx, uint32_t what, QudbCtx** copy) {
   int result = Qudb_AllocCtxEx(ctx->db, ctx->data->flags, nullptr, copy);
   if (result >= 0) result = CopySettings(ctx, what, *copy);
   if (result >= 0 && what & QUDB_CLONE_POLL) result = CopyPollRegistration(ctx, *copy);
   if (result < 0) Qudb_FreeCtx(std::exchange(*copy, nullptr));
   return result;
}

void Qudb_FreeCtx(QudbCtx* ctx) {
   if (!ctx) return;
   Tavrik::Lib::AssertBug(ctx->data, 0);
   DbRef const db(ctx->db);
   DbLock const lock(ctx->db);
   DropPollRegistration(ctx);
   if (ctx->data->state.Exchange(QudbCtxData::kFreed) == QudbCtxData::kIdle)
      DestroyContext(ctx, lock);
}

QudbDb* Qudb_GetDb(QudbCtx* ctx) {
   return ctx->db;
}

int Qudb_SetCtxParam(QudbCtx* ctx, int id, uintptr_t value) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   switch (id) {
      case QUDB_CTXPARAM_UPDATE_CB:
         ctx->updateFn = reinterpret_cast<QudbUpdateFn>(value);
         break;
      case QUDB_CTXPARAM_CLIENT_DATA:
         ctx->clientData = value;
         break;
      case QUDB_CTXPARAM_IGNORE_OWN:
         ctx->data->ignoreOwn = uint8_t(value);
         break;
      case QUDB_CTXPARAM_WAIT_FN:
         ctx->waitFn = reinterpret_cast<QudbWaitFn>(value);
         break;
      case QUDB_CTXPARAM_NAME:
         if (!ReplaceText(PoolOf(ctx->db), ctx->data->name, reinterpret_cast<char const*>(value)))
            return NoMemory(PoolOf(ctx->db));
         break;
      case QUDB_CTXPARAM_NO_AUTH:
         ctx->data->noAuth = value & 1;
         break;
      case QUDB_CTXPARAM_COMPLETION_CB:
         ctx->completionFn = reinterpret_cast<QudbCompletionFn>(value);
         break;
      default:
         return QUDB_E_BAD_ARG;
   }
   return QUDB_S_OK;
}

int Qudb_GetCtxParam(QudbCtx* ctx, int id, uintptr_t* value) {
   if (id < QUDB_CTXPARAM_UPDATE_CB || id > QUDB_CTXPARAM_NO_AUTH) return QUDB_E_BAD_ARG;
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   uintptr_t const parameters[] = {uintptr_t(ctx->updateFn),
                                   ctx->clientData,
                                   ctx->data->ignoreOwn,
                                   uintptr_t(ctx->waitFn),
                                   uintptr_t(PoolOf(ctx->db).Text(ctx->data->name)),
                                   ctx->data->noAuth};
   *value = parameters[id - QUDB_CTXPARAM_UPDATE_CB];
   return QUDB_S_OK;
}

int Qudb_GetUser(QudbCtx* ctx, MemPool* pool, char** copy) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   return ctx->data->user ? CopyOut(pool, PoolOf(ctx->db).Text(ctx->data->user), copy) : QUDB_S_OK;
}

void Qudb_SetDebugLevel(QudbCtx* ctx, int level) {
   QudbDbSetDebugLevel(ctx->db, level);
}

void Qudb_SetDebugFunction(QudbCtx* ctx, void (*fn)()) {
   QudbDbSetDebugFunction(ctx->db, fn);
}
