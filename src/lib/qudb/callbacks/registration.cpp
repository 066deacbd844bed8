/*
 * Enters registrations in two places and takes them out again: the list of their context, which
 * owns them, and the callback tree, whose nodes hold lists of watchers pointing to them. Register
 * fills the record, inserts it into the tree and links it into the context's list last; QudbFreeCb
 * undoes the tree's part and frees the rest. The tree handles its lists through the watcher
 * functions that CallbackTreeOf gives it.
 */
#include "lib/qudb/callbacks/registration.h"

#include "lib/qudb/print/logged.h"
#include "lib/qudb/schema/schema.h"

using namespace Tavrik::Qudb;

namespace {

// Frees the list's nodes alone; the registrations they point to stay.
void FreeWatchers(MemPool* table, PoolWord list) {
   Pool const pool(table);
   while (auto const watcher = pool.At<QudbCbNode>(list)) {
      list = watcher->next;
      pool.Free(watcher);
   }
}

Bool AddWatcher(HST* tree, PoolWord list, PoolWord registration, PoolWord* longer) {
   Pool const pool(&tree->pool);
   auto const watcher = pool.New<QudbCbNode>();
   if (!watcher) return false;
   *watcher = {list, registration};
   *longer = pool.OffsetOf(watcher);
   return true;
}

// `shorter` is the head to use afterwards. With A, B, C, removing A makes it B; removing B leaves
// it A and links A to C. Without a match it equals `list`, and the result is false.
Bool RemoveWatcher(HST* tree, PoolWord list, PoolWord registration, PoolWord* shorter) {
   Pool const pool(&tree->pool);
   *shorter = list;
   for (PoolWord* link = shorter; auto const watcher = pool.At<QudbCbNode>(*link);
        link = &watcher->next) {
      if (watcher->registration != registration) continue;
      *link = watcher->next;
      pool.Free(watcher);
      return true;
   }
   return false;
}

Bool CloneWatchers(HST* tree, PoolWord list, PoolWord* copy) {
   Pool const pool(&tree->pool);
   *copy = 0;
   PoolWord* end = copy;
   for (QudbCbNode const& watcher : PoolList<QudbCbNode>(pool, list)) {
      // Adding to an empty list gives a node whose `next` is 0, so the copy is a proper list after
      // each step and keeps the order. On failure AddWatcher leaves `end` untouched.
      if (!AddWatcher(tree, 0, watcher.registration, end)) {
         FreeWatchers(&tree->pool, *copy);
         return false;
      }
      end = &pool.At<QudbCbNode>(*end)->next;
   }
   return true;
}

int Register(QudbCtx* ctx, char const* givenPath, QudbCbEntry const& wanted) {
   QudbDb* const db = ctx->db;
   Pool const pool = PoolOf(db);
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   PathBuffer buffer;
   char const* const path = QudbGetAbsPath(ctx->data->currentPath, givenPath, buffer);
   if (!path) return QUDB_E_BAD_PATH;
   if (!FindSchema(db, path)) return QUDB_E_NO_SCHEMA;

   auto const registration = pool.HasRoomToStay() ? pool.New<QudbCbEntry>() : nullptr;
   if (!registration) return NoMemory(pool);
   *registration = wanted;
   registration->context = pool.OffsetOf(ctx->data);
   registration->process = Tavrik::Lib::ThisProcess();
   bool const wantsUpdates = wanted.flags & QUDB_CB_WANT_UPDATES;
   if (wantsUpdates) registration->changes = pool.OffsetOf(TreeLinks::Create(pool));
   HSTAA tree = CallbackTreeOf(db);
   // The path is stored before the insertion because QudbFreeCb finds the tree entry by it, also
   // when the insertion has failed.
   if ((wantsUpdates && !registration->changes) || !ReplaceText(pool, registration->path, path) ||
       !HSTAA_Insert(&tree, path, pool.OffsetOf(registration))) {
      QudbFreeCb(db, registration);
      return NoMemory(pool);
   }
   // Linked last, so the failures above needn't take it out of the context's list.
   registration->next = std::exchange(ctx->data->registrations, pool.OffsetOf(registration));
   return QUDB_S_OK;
}

// Register has released its lock by the time the failure is logged.
int QudbCtxRegisterCb(QudbCtx* ctx, char const* path, QudbCbEntry const& wanted) {
   int const result = Register(ctx, path, wanted);
   if (result < 0)
      Warning("Qudb_RegisterCallback failed: %s (%s)\n", *Logged(path), Qudb_GetErrorText(result));
   return result;
}

// Looks for the same path, clientData and kind; the flags don't count. Of two equal registrations
// one call removes the newer, since new ones go to the head of the list.
int QudbCtxUnregisterCb(QudbCtx* ctx, char const* givenPath, QudbCbEntry const& wanted) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   PathBuffer buffer;
   char const* const path = QudbGetAbsPath(ctx->data->currentPath, givenPath, buffer);
   if (!path) return QUDB_E_BAD_PATH;
   for (QudbCbEntry& registration : RegistrationsOf(ctx->db, *ctx->data)) {
      // One that is marked but still in the list is passed over, so a second call during a
      // delivery reaches the next equal one.
      if (registration.isRemoved || registration.clientData != wanted.clientData ||
          registration.isCompletion != wanted.isCompletion ||
          registration.isPeers != wanted.isPeers ||
          !QudbStrEqual(PoolOf(ctx->db).Text(registration.path), path))
         continue;
      registration.isRemoved = true;
      if (ctx->data->nesting == 0)
         RemoveRegistrations(ctx->db, *ctx->data,
                             [](QudbCbEntry const& each) { return each.isRemoved; });
      return QUDB_S_OK;
   }
   return QUDB_S_FALSE;
}

}

namespace Tavrik::Qudb {

int WatchForPeer(QudbCtx* ctx, char const* path) {
   return QudbCtxRegisterCb(ctx, path,
                            {.flags = QUDB_CB_SUBTREE | QUDB_CB_WANT_UPDATES, .isPeers = true});
}

void UnwatchForPeer(QudbCtx* ctx, char const* path) {
   QudbCtxUnregisterCb(ctx, path, {.isPeers = true});
}

// Built anew for each use: the data lie in the pool, which processes may share, but function
// addresses hold in this process alone.
HSTAA CallbackTreeOf(QudbDb* db) {
   return {{{db->pool, nullptr, FreeWatchers, false}, PoolOf(db).At<HSTData>(db->data->callbacks)},
           CloneWatchers,
           AddWatcher,
           RemoveWatcher};
}

bool QudbCbCreateCbTree(QudbDb* db) {
   HSTAA tree = CallbackTreeOf(db);
   if (!HST_CreateTreeData(&tree, '/', 0, 10, 10)) return false;
   db->data->callbacks = PoolOf(db).OffsetOf(tree.data);
   return true;
}

void QudbCbFreeCbTree(QudbDb* db) {
   HSTAA tree = CallbackTreeOf(db);
   HST_FreeTree(&tree);
}

// Also clears up after a Register that stopped halfway: without a path the tree was not reached
// yet, and with 0 in `changes` there is no map to destroy.
void QudbFreeCb(QudbDb* db, QudbCbEntry* registration) {
   Pool const pool = PoolOf(db);
   HSTAA tree = CallbackTreeOf(db);
   char const* const path = pool.Text(registration->path);
   if (path && !HSTAA_Remove(&tree, path, pool.OffsetOf(registration)))
      Warning("FAILED : cbtree remove failed for %s\n", *Logged(path));
   if (registration->changes) {
      EraseChanges(pool, registration->Changes(pool));
      registration->Changes(pool).Destroy();
   }
   pool.Free(path);
   pool.Free(registration);
}

}

int Qudb_RegisterCallback(QudbCtx* ctx, char const* path, uint32_t flags, uintptr_t clientData) {
   return QudbCtxRegisterCb(ctx, path, {.clientData = clientData, .flags = flags});
}

int Qudb_RegisterCompletionCallback(QudbCtx* ctx, char const* path, uint32_t flags,
                                    uintptr_t clientData) {
   return QudbCtxRegisterCb(
      ctx, path,
      {.clientData = clientData, .flags = flags | QUDB_CB_WANT_UPDATES, .isCompletion = true});
}

// A completion registration with the same path and clientData stays, as `isCompletion` is false
// here.
int Qudb_UnregisterCallback(QudbCtx* ctx, char const* path, uintptr_t clientData) {
   return QudbCtxUnregisterCb(ctx, path, {.clientData = clientData});
}

int Qudb_UnregisterCompletionCallback(QudbCtx* ctx, char const* path, uintptr_t clientData) {
   return QudbCtxUnregisterCb(ctx, path, {.clientData = clientData, .isCompletion = true});
}
