#pragma once

#include <memory>

#include <tavrik/lib/qudb/context.h>

#include "lib/qudb/database/database.h"
#include "lib/qudb/database/updateList.h"

// What the handles of one context share, under the database's lock. Links are offsets.
struct QudbCtxData {
   enum State : uint32_t { kIdle, kDelivering, kFreed };

   uint32_t flags = 0;  // fixed
   PoolWord next = 0;   // in the database's list
   PoolWord previous = 0;
   PoolWord tenant = 0;  // who has made it
   PoolWord handle = 0;  // when that came from the pool
   // Others may point to it, so that it stays when its tenant has gone.
   Tavrik::Atomic<uint32_t> otherUsers = 0;
   PoolWord name = 0;
   char currentPath[QUDB_MAX_PATH] = "/";

   PoolWord user = 0;
   bool noAuth = false;
   uint32_t authSlot[2] = {};

   PoolWord txn = 0;  // a Change for each path that the transaction has touched
   bool txnOpen = false;
   bool txnDirty = false;

   PoolWord registrations = 0;  // newest first
   PoolWord tag = 0;            // only elements of local arrays that begin with it are reported
   bool hasPeersView = false;   // reads only what is visible to the peer with that tag
   uint8_t ignoreOwn = 0;
   uint8_t suppressCount = 0;

   // Atomic for the sake of a database whose lock is broken.
   Tavrik::Atomic<uint32_t> state = kIdle;
   int32_t deliverer = 0;  // the thread
   uint32_t nesting = 0;
   bool deliverAgain = false;  // another thread has left its work to the deliverer

   PoolWord pollRegistration = 0;
   uint32_t pollId = 0;         // what Qudb_PollRegister's wake-ups carry
   bool signalled = false;      // a wake-up has gone out, and its delivery hasn't ended
   bool pendingSignal = false;  // there is news that no wake-up has told of
   uint32_t waiting = 0;        // calls of Qudb_WaitForChange
   PoolWord nextWaiter = 0;
};

namespace Tavrik::Qudb {

inline bool HoldsLock(QudbCtx const* ctx) {
   return ctx->data->flags & QUDB_CTX_NOLOCK;
}

inline PathMap<Change> TransactionOf(QudbDb* db, QudbCtxData const& data) {
   return {PoolOf(db), data.txn};
}
inline PathMap<Change> TransactionOf(QudbCtx* ctx) {
   return TransactionOf(ctx->db, *ctx->data);
}

// From now on the context hears only of those elements of local arrays whose names go on with `tag`
// after the "##".
int SetLocalArrayTag(QudbCtx* ctx, char const* tag);

// Besides, reading what a subscription wouldn't send that peer gives QUDB_E_ACCESS_DENIED, and
// queries pass over such elements.
int LimitToPeersView(QudbCtx* ctx, char const* tag);

// Whether the path runs through a local array's element that lacks the tag. Never without one.
inline bool IsInForeignElement(char const* path, char const* tag) {
   return tag && AnyComponent(path, [&](std::string_view name) {
             return name.starts_with("##") && !name.substr(2).starts_with(tag);
          });
}

// `node` is the path's, or null.
inline bool IsVisibleToPeer(QudbSchemaNode const* node, char const* path, char const* tag) {
   return node && node->flags & QUDB_PERM_READ && !IsInForeignElement(path, tag);
}

// The end of Qudb_FreeCtx, at once or after a delivery. The caller has a reference to the database.
void DestroyContext(QudbCtx* ctx, DbLock const& lock);

// The same for a context whose process has ended.
void DestroyAbandonedContext(QudbDb* db, QudbCtxData* data, DbLock const& lock);

// Commits what `edit` writes, unless it fails.
int InOneTransaction(QudbCtx* ctx, auto const& edit) {
   if (int const result = Qudb_BeginTransaction(ctx); result < 0) return result;
   int const result = edit();
   int const ended = Qudb_EndTransaction(ctx, result >= 0);
   return result < 0 ? result : ended;
}

// Gives the context its current path back at the end of a scope.
class CurrentPathGuard {
public:
   explicit CurrentPathGuard(QudbCtx* ctx) : _ctx(ctx) { Qudb_GetCurrentPath(ctx, _path); }
   ~CurrentPathGuard() {
      if (DbLock const lock(_ctx); lock) Join(_ctx->data->currentPath, _path);
   }
   CurrentPathGuard(CurrentPathGuard const&) = delete;
   CurrentPathGuard& operator=(CurrentPathGuard const&) = delete;

private:
   QudbCtx* const _ctx;
   PathBuffer _path = "/";
};

// Sets QUDB_CTXPARAM_NO_AUTH for a scope.
class NoAuthGuard {
public:
   explicit NoAuthGuard(QudbCtx* ctx, bool noAuth = true) : _ctx(ctx) {
      Qudb_GetCtxParam(ctx, QUDB_CTXPARAM_NO_AUTH, &_before);
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_NO_AUTH, noAuth);
   }
   ~NoAuthGuard() { Qudb_SetCtxParam(_ctx, QUDB_CTXPARAM_NO_AUTH, _before); }
   NoAuthGuard(NoAuthGuard const&) = delete;
   NoAuthGuard& operator=(NoAuthGuard const&) = delete;

private:
   QudbCtx* const _ctx;
   uintptr_t _before = 0;
};

struct FreeContext {
   void operator()(QudbCtx* ctx) const { Qudb_FreeCtx(ctx); }
};
using OwnedContext = std::unique_ptr<QudbCtx, FreeContext>;

}
