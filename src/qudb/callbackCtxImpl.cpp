/*
 * Ties a database context to functors registered by path. A wake-up from the poll object brings
 * only an id, which is looked up in a process-wide table and promoted to a strong reference; a
 * pool worker then serves the context under its lock, and a functor runs with that lock released.
 * Init has to follow construction, since the object gives out its own address and weak reference
 * there.
 */
#include <tavrik/qudb/callbackCtx.h>

#include <unordered_map>

#include <tavrik/lib/objectTable.h>
#include <tavrik/lib/qudb/navigate.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>
#include <tavrik/weakLink.h>

#include "lib/qudb/context/context.h"
#include "qudb/tables.h"

namespace Tavrik::Qudb {

namespace {

using System::Guard;

class CallbackCtxImpl;

// The process's callback contexts, locked. A wake-up may come when its context has gone, so it
// carries an id.
class CallbackCtxTable {
public:
   using Entry = WeakRef<CallbackCtxImpl>;

   // The object is the lock: a temporary such as CallbackCtxTable().Remove(_id) holds the table to
   // the end of its full expression.
   CallbackCtxTable() { ObjectTable_Lock(Table()); }
   CallbackCtxTable(CallbackCtxTable const&) = delete;
   ~CallbackCtxTable() { ObjectTable_Unlock(Table()); }

   bool Insert(Entry* entry, uint32_t* id) { return ObjectTable_Insert(Table(), entry, id); }
   Entry Lookup(uint32_t id) {
      // The entry is a member of the context, so it is copied while the table is still locked; the
      // context's destructor must take the same lock to remove it.
      auto const entry = static_cast<Entry*>(ObjectTable_Lookup(Table(), id));
      return entry ? *entry : Entry();
   }
   void Remove(uint32_t id) { ObjectTable_Remove(Table(), id); }

private:
   static ObjectTable* Table() {
      static ObjectTable* const table = ObjectTable_AllocTable();
      return table;
   }
};

class CallbackCtxImpl : public WeakLinkableImpl<System::LockableObjectImpl>,
                        public virtual CallbackCtx {
public:
   ~CallbackCtxImpl() override {
      // Runs before the members are destroyed, while the table still has the address of _self.
      // Without a successful Insert there is no id to remove.
      if (_isListed) CallbackCtxTable().Remove(_id);
   }

   void Init(QudbDb* db, IQudbPoll* poll) {
      _self = WeakRef<CallbackCtxImpl>(this);
      _isListed = CallbackCtxTable().Insert(&_self, &_id);
      if (!_isListed) throw QudbError(QUDB_E_NO_MEMORY);
      QudbCtx* ctx;
      CheckQudbResult(Qudb_AllocCtx(db, &ctx));
      _ctx.reset(ctx);
      CheckQudbResult(Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_UPDATE_CB, uintptr_t(QudbCtxCb)));
      CheckQudbResult(Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_CLIENT_DATA, uintptr_t(this)));
      // Comes last, so that a wake-up finds the context listed and its callback set.
      CheckQudbResult(
         Qudb_PollRegisterEx(ctx, poll, QudbCtxPollCb, reinterpret_cast<void*>(uintptr_t{_id})));
   }

   void RegisterCallback(std::string const& path, int flags,
                         UpdateFunctor const& functor) override {
      auto const copy = std::make_shared<UpdateFunctor const>(functor);
      Guard guard(*this);
      // The map's elements keep their addresses when it grows, so the database may hold the
      // address of the value until the entry is taken out.
      auto const [entry, isNew] = _callbacks.emplace(path, copy);
      if (!isNew) throw AlreadyExistsException();
      int const result =
         Qudb_RegisterCallback(_ctx.get(), path.c_str(), flags, uintptr_t(&entry->second));
      if (result < 0) _callbacks.erase(entry);
      CheckQudbResult(result);
   }

   void UnregisterCallback(std::string const& path) override {
      Callbacks::node_type removed;
      Guard guard(*this);
      // Extracting keeps the element at its address, so the database is given the same value it
      // was registered with. The node is declared before the guard, so the functor is let go after
      // the lock.
      removed = _callbacks.extract(path);
      if (removed) Qudb_UnregisterCallback(_ctx.get(), path.c_str(), uintptr_t(&removed.mapped()));
   }

   std::string GetConnectionPath(std::string const& path) override {
      char id[QUDB_MAX_PATH] = "";
      CheckQudbResult(Qudb_GetConnectionID(path.c_str(), id));
      // An id of "7" gives "/db/connection/#7/"; an empty id, or one that begins with 0, gives an
      // empty path.
      return !id[0] || id[0] == '0' ? "" : std::string("/db/connection/#") + id + "/";
   }

private:
   using SharedFunctor = std::shared_ptr<UpdateFunctor const>;
   using Callbacks = std::unordered_map<std::string, SharedFunctor>;

   // The database won't wake the context again before it has been served.
   static void QudbCtxPollCb(void* id) {
      auto const entry = CallbackCtxTable().Lookup(reinterpret_cast<uintptr_t>(id));
      Ref<CallbackCtxImpl> self;
      if (!entry.Promote(self)) return;
      try {
         System::GetThreadPool()->ScheduleWorkItem(
            MakeFunctor(self, &CallbackCtxImpl::ProcessCallbacks));
      } catch (...) {
         // Without a worker the wake-up is served on this thread, as dropping it would leave the
         // context waiting for good.
         self->ProcessCallbacks();
      }
   }

   // The lock keeps a functor in its place from when the database has chosen it until it is held.
   void ProcessCallbacks() {
      Guard guard(*this);
      Qudb_ProcessCallbacks(_ctx.get());
   }

   static void QudbCtxCb(uintptr_t self, uintptr_t registered, QudbUpdateInfo* updates) try {
      SharedFunctor functor = *reinterpret_cast<SharedFunctor*>(registered);
      System::Unguard unguard(*reinterpret_cast<CallbackCtxImpl*>(self));
      // The exchange moves the functor into a temporary, so this reference is dropped while the
      // context is still unlocked.
      std::exchange(functor, nullptr)->Invoke(updates);
   } catch (...) {
      LogUnexpected("CallbackCtxImpl");
   }

   WeakRef<CallbackCtxImpl> _self;
   uint32_t _id = 0;
   bool _isListed = false;
   Callbacks _callbacks;  // the database has the addresses of the values
   // Declared after _callbacks and so destroyed before it: the context goes before the values it
   // points at.
   OwnedContext _ctx;
};

}

void CreateCallbackCtxInt(QudbDb* db, IQudbPoll* poll, Ref<CallbackCtx>& out) {
   auto const made = MakeRef<CallbackCtxImpl>();
   // If Init throws, out keeps its old value.
   made->Init(db, poll);
   out = made;
}

}
