#include "lib/qudb/callbacks/notices.h"

#include <algorithm>

namespace Tavrik::Qudb {

namespace {

// Whether the removal of an element above `path` is waiting to be told. Where the element is a
// third database's and mounted here, that is an unset with the number 0.
bool IsRemovalPendingAbove(PathMap<Change> pending, char const* path) {
   for (std::string_view above = Parent(path); !above.empty(); above = Parent(above)) {
      PathBuffer buffer;
      Change const* const change = Join(buffer, above) ? pending.Find(buffer) : nullptr;
      if (change && change->action == QUDB_OP_UNSET && (IsElement(above) || change->seq == 0))
         return true;
   }
   return false;
}

void Erase(Pool pool, PathMap<Change> pending, char const* path) {
   if (Change* const old = pending.Find(path)) {
      pending.Unlink(old);
      QudbFreeUpdate(pool, old);
   }
}

// A killed watcher would fill a map for good. Its context stays: others may point to that.
bool DropIfAbandoned(Pool pool, QudbCbEntry& registration, QudbUpdateInfo const& update) {
   constexpr uint32_t kBytesBetweenChecks = 8 << 10;
   if (!pool.IsShared() || !registration.changes || registration.process == Lib::ThisProcess())
      return false;
   registration.unclaimedBytes +=
      sizeof(Change) + std::strlen(update.path) + (update.value ? std::strlen(update.value) : 0);
   if (registration.unclaimedBytes < kBytesBetweenChecks) return false;
   registration.unclaimedBytes = 0;
   if (!Lib::HasEnded(registration.process)) return false;
   registration.isRemoved = true;
   EraseChanges(pool, registration.Changes(pool));
   return true;
}

}

Notices::~Notices() {
   for (Notice const& notice : _notices) {
      if (notice.change) QudbFreeUpdate(PoolOf(_db), notice.change);
   }
}

bool Notices::Add(QudbUpdateInfo const& update) {
   HSTAA tree = CallbackTreeOf(_db);
   if (update.action == QUDB_OP_GET || HST_GetRoot(&tree)->subtreeCount == 0) return true;
   Pool const pool = PoolOf(_db);
   Bool exact;
   for (HSTNode const* node = HSTAA_FindPrefix(&tree, update.path, &exact); node;
        node = pool.At<HSTNode>(node->parent), exact = false) {
      for (QudbCbNode const& watcher : PoolList<QudbCbNode>(pool, node->value)) {
         auto& registration = *pool.NonNullAt<QudbCbEntry>(watcher.registration);
         bool const matches = exact || registration.flags & QUDB_CB_SUBTREE;
         if (matches && !registration.isRemoved && !Offer(registration, update)) return false;
      }
   }
   return true;
}

bool Notices::Offer(QudbCbEntry& registration, QudbUpdateInfo const& update) {
   Pool const pool = PoolOf(_db);
   auto const& context = *pool.NonNullAt<QudbCtxData>(registration.context);
   if (registration.context == _committer && context.ignoreOwn) {
      if (!_isPeers || !registration.changes || registration.Changes(pool).Size() == 0) return true;
      _outdated.push_back({&registration, &update});
      // That removal will take the peer's own value along, so the value has to follow it.
      if (!IsRemovalPendingAbove(registration.Changes(pool), update.path)) return true;
   }
   if (update.action == QUDB_OP_UNSET && !LocalArrayComponent(update.path).empty()) return true;
   if (IsInForeignElement(update.path, pool.Text(context.tag))) return true;

   if (DropIfAbandoned(pool, registration, update)) return true;
   Notice& notice = _notices.emplace_back(Notice{&registration, nullptr});
   if (!registration.changes) return true;
   notice.change = QudbAllocUpdate(pool, update.action, update.path, update.seq, update.value);
   if (!notice.change) return false;
   notice.change->asyncCookie = update.asyncCookie;
   notice.change->asyncResult = update.asyncResult;
   return true;
}

void Notices::DropOutdated() {
   Pool const pool = PoolOf(_db);
   for (auto const& [registration, update] : _outdated) {
      if (update->action == QUDB_OP_UNSET && IsElement(update->path)) {
         EraseChanges(pool, registration->Changes(pool), update->path);
      } else {
         Erase(pool, registration->Changes(pool), update->path);
      }
   }
}

void Notices::Post() {
   DropOutdated();
   RepeatFailedWakeUps(_db);
   Pool const pool = PoolOf(_db);
   std::vector<PoolWord> contexts;
   for (auto& [registration, change] : _notices) {
      if (registration->isRemoved) continue;
      registration->isPending = true;
      if (contexts.empty() || contexts.back() != registration->context)
         contexts.push_back(registration->context);
      if (!change) continue;
      Erase(pool, registration->Changes(pool), pool.Text(change->key));
      registration->Changes(pool).Link(std::exchange(change, nullptr));
   }
   std::sort(contexts.begin(), contexts.end());
   contexts.erase(std::unique(contexts.begin(), contexts.end()), contexts.end());
   for (PoolWord context : contexts) Wake(_db, *pool.NonNullAt<QudbCtxData>(context));

   // A waiter's wake-up needn't lead to a delivery, which alone would allow the next one.
   for (PoolWord at = _db->data->waiters; auto const waiter = pool.At<QudbCtxData>(at);
        at = waiter->nextWaiter)
      QudbDbSignalCallbacks(_db, waiter);
}

}
