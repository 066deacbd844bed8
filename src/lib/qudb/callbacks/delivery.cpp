#include <algorithm>
#include <optional>

#include <tavrik/lib/objectTable.h>

#include "lib/misc/fatal.h"
#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/wakeUp/watcher.h"
#include "lib/sync/holder.h"

using namespace Tavrik::Qudb;

namespace {

// The process's contexts that Qudb_PollRegister knows, by the ids that their wake-ups carry. Its
// lock comes after a database's.
class PolledContexts {
public:
   PolledContexts() { ObjectTable_Lock(Table()); }
   ~PolledContexts() { ObjectTable_Unlock(Table()); }
   PolledContexts(PolledContexts const&) = delete;

   bool Add(QudbCtx* ctx, uint32_t* id) { return ObjectTable_Insert(Table(), ctx, id); }
   QudbCtx* Find(uint32_t id) { return static_cast<QudbCtx*>(ObjectTable_Lookup(Table(), id)); }
   void Remove(uint32_t id) { ObjectTable_Remove(Table(), id); }

private:
   static ObjectTable* Table() {
      static ObjectTable* const table = ObjectTable_AllocTable();
      return table;
   }
};

WQPoolRegistration* PollRegistrationOf(QudbDb* db, QudbCtxData const& data) {
   return PoolOf(db).At<WQPoolRegistration>(data.pollRegistration);
}

bool Signal(QudbDb* db, QudbCtxData const& data) {
   WQPool queues = WaitQueuesOf(db);
   return data.pollRegistration && WQPool_WakeUp(&queues, PollRegistrationOf(db, data)) >= 0;
}

// The context may be another process's, which has ended since.
void Claim(QudbCbEntry& registration) {
   registration.process = Tavrik::Lib::ThisProcess();
   registration.unclaimedBytes = 0;
}

// One call of Qudb_ProcessCallbacks. It has the lock except while a callback runs; registrations
// stay in place meanwhile, because the context's nesting isn't 0.
class Delivery {
public:
   Delivery(QudbCtx* ctx, DbLock& lock) : _ctx(ctx), _db(ctx->db), _data(*ctx->data), _lock(lock) {}

   int Run() {
      int32_t const self = Tavrik::Lib::ThisThread();
      if (_data.state.Read() == QudbCtxData::kFreed) return 0;
      if (!_data.state.CompareAndSwap(QudbCtxData::kIdle, QudbCtxData::kDelivering) &&
          _data.deliverer != self) {
         _data.deliverAgain = true;
         return 1;
      }
      _data.deliverer = self;
      ++_data.nesting;
      do {
         _data.deliverAgain = _data.pendingSignal = false;
         DeliverAll();
      } while (GoesOn() && _data.deliverAgain);
      return --_data.nesting > 0 ? 1 : Finish();
   }

private:
   bool GoesOn() const { return _lock && _data.state.Read() != QudbCtxData::kFreed; }

   bool IsWanted(QudbCbEntry const& registration) const {
      return !registration.isRemoved && !registration.isPeers &&
             !(_data.suppressCount && registration.flags & QUDB_CB_SUPPRESSIBLE);
   }

   void DeliverAll() {
      for (QudbCbEntry& registration : RegistrationsOf(_db, _data)) {
         Claim(registration);
         while (registration.isPending && IsWanted(registration)) {
            DeliverNext(registration);
            if (!GoesOn()) return;
            if (!registration.changes) break;
         }
      }
   }

   // The first pending change, and all others of the same instance of the registered path.
   UpdateList TakeBatch(QudbCbEntry& registration) {
      Pool const pool = PoolOf(_db);
      UpdateList batch(pool);
      if (!registration.changes) return batch;
      auto changes = registration.Changes(pool);
      if (Change const* const first = changes.First()) {
         std::string_view const path = pool.Text(registration.path);
         PathBuffer instance = "";
         Join(instance, CutAtDepth(changes.PathOf(first), std::ranges::count(path, '/') - 1));
         for (Change* change : changes.Within(instance)) {
            changes.Unlink(change);
            batch.Append(change);
         }
      }
      return batch;
   }

   void DeliverNext(QudbCbEntry& registration) {
      UpdateList const batch = TakeBatch(registration);
      registration.isPending = registration.changes && registration.Changes(PoolOf(_db)).Size() > 0;
      QudbUpdateInfo* const updates = batch.First();
      if (registration.changes && !updates) return;

      QudbCtx const handle = *_ctx;
      uintptr_t const callbackData = registration.clientData;
      bool const isCompletion = registration.isCompletion;
      PoolWord const outer = std::exchange(registration.delivered, PoolOf(_db).OffsetOf(updates));
      _lock.Release();
      if (isCompletion && handle.completionFn) {
         handle.completionFn(handle.clientData, callbackData, updates->asyncCookie,
                             updates->asyncResult);
      } else if (!isCompletion && handle.updateFn) {
         handle.updateFn(handle.clientData, callbackData, updates);
      }
      _lock.Acquire();
      registration.delivered = outer;
   }

   // Once the state is idle and the lock free, another thread may free the context.
   int Finish() {
      if (_lock) {
         RemoveRegistrations(_db, _data, [](QudbCbEntry const& each) { return each.isRemoved; });
         _data.signalled = false;
         if (_data.pendingSignal) Wake(_db, _data);
      }
      if (_data.state.CompareAndSwap(QudbCtxData::kDelivering, QudbCtxData::kIdle)) return 1;
      DestroyContext(_ctx, _lock);
      return 0;
   }

   QudbCtx* const _ctx;
   QudbDb* const _db;
   QudbCtxData& _data;
   DbLock& _lock;
};

void QudbCtxDefaultPollCb(void* data) {
   auto const id = uint32_t(reinterpret_cast<uintptr_t>(data));
   std::optional<DbRef> db;
   {
      PolledContexts contexts;
      QudbCtx* const ctx = contexts.Find(id);
      if (!ctx) return;
      db.emplace(ctx->db);
   }
   DbLock lock(db->Get());
   // Only with the database's lock does what is found stay.
   if (QudbCtx* const ctx = lock ? PolledContexts().Find(id) : nullptr) Delivery(ctx, lock).Run();
}

int RegisterPoll(QudbCtx* ctx, IQudbPoll* poll, QudbPollFn fn, void* fnData) {
   QudbCtxData& data = *ctx->data;
   WQPool queues = WaitQueuesOf(ctx->db);
   WQPoolRegistration* registration;
   if (int const result = WQPool_Register(&queues, poll, fn, fnData, &registration); result < 0)
      return result;
   data.pollRegistration = PoolOf(ctx->db).OffsetOf(registration);
   for (QudbCbEntry& each : RegistrationsOf(ctx->db, data)) {
      Claim(each);
      if (each.isPending) Wake(ctx->db, data);
   }
   return QUDB_S_OK;
}

}

namespace Tavrik::Qudb {

void Wake(QudbDb* db, QudbCtxData& data) {
   bool const woken = !data.signalled && Signal(db, data);
   data.signalled = data.signalled || woken;
   data.pendingSignal = !woken;
   if (!data.signalled && data.pollRegistration) db->data->owesWakeUps = true;
}

void RepeatFailedWakeUps(QudbDb* db) {
   if (!std::exchange(db->data->owesWakeUps, false)) return;
   // One poll object may serve thousands of contexts, and fail them all for good.
   PoolWord failed = 0;
   for (PoolWord at = db->data->contexts; auto const data = PoolOf(db).At<QudbCtxData>(at);
        at = data->next) {
      if (!data->pendingSignal || data->signalled || !data->pollRegistration) continue;
      PoolWord const entry = PollRegistrationOf(db, *data)->entry;
      if (entry == failed) continue;
      Wake(db, *data);
      if (!data->signalled) failed = entry;
   }
}

void DropPollRegistration(QudbCtx* ctx) {
   QudbCtxData& data = *ctx->data;
   WQPool queues = WaitQueuesOf(ctx->db);
   bool const isOwn =
      !data.pollRegistration ||
      WQPool_Unregister(&queues, PollRegistrationOf(ctx->db, data)) != QUDB_E_WRONG_PROCESS;
   if (isOwn && data.pollId) PolledContexts().Remove(data.pollId);
   data.pollRegistration = 0;
   data.pollId = 0;
   data.signalled = false;
}

}

void QudbDbSignalCallbacks(QudbDb* db, QudbCtxData* ctxData) {
   Signal(db, *ctxData);
}

int Qudb_ProcessCallbacks(QudbCtx* ctx) {
   DbRef const db(ctx->db);
   DbLock lock(ctx->db);
   return lock ? Delivery(ctx, lock).Run() : QUDB_E_BAD_STATE;
}

void Qudb_SuppressCallbacks(QudbCtx* ctx, Bool on) {
   DbLock const lock(ctx);
   if (!lock) return;
   QudbCtxData& data = *ctx->data;
   if (on) {
      ++data.suppressCount;
   } else if (data.suppressCount > 0 && --data.suppressCount == 0) {
      data.signalled = false;
      Wake(ctx->db, data);
   }
}

int Qudb_PollRegister(QudbCtx* ctx, IQudbPoll* poll) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   DropPollRegistration(ctx);
   uint32_t& id = ctx->data->pollId;
   if (!PolledContexts().Add(ctx, &id)) return QUDB_E_NO_MEMORY;
   int const result =
      RegisterPoll(ctx, poll, QudbCtxDefaultPollCb, reinterpret_cast<void*>(uintptr_t{id}));
   if (result < 0) DropPollRegistration(ctx);
   return result;
}

int Qudb_PollRegisterEx(QudbCtx* ctx, IQudbPoll* poll, void (*fn)(void*), void* data) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   DropPollRegistration(ctx);
   return RegisterPoll(ctx, poll, fn, data);
}

void Qudb_PollUnregister(QudbCtx* ctx) {
   DbLock const lock(ctx);
   DropPollRegistration(ctx);
}

IQudbPoll* Qudb_PollGetRegistered(QudbCtx* ctx) {
   DbLock const lock(ctx);
   if (!lock || !ctx->data->pollRegistration) return nullptr;
   WQPool queues = WaitQueuesOf(ctx->db);
   IQudbPoll* poll = nullptr;
   if (WQPool_GetPoll(&queues, PollRegistrationOf(ctx->db, *ctx->data), &poll) ==
       QUDB_E_WRONG_PROCESS)
      Tavrik::Lib::NotImplemented();
   return poll;
}
