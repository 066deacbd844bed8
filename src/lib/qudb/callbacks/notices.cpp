/*
 * Turns the updates of one commit into change records for the registrations that watch their
 * paths, then hands these over and wakes the contexts. Add and AddExceptForPeers climb the
 * callback tree in ForEachWatching and end in Note, which allocates the records while the commit
 * can still fail. Post links them into the registrations' pending maps. `_notices` and `_outdated`
 * carry raw pointers from the first step to the second.
 */
#include "lib/qudb/callbacks/notices.h"

#include <algorithm>

#include "lib/qudb/database/tuples.h"

namespace Tavrik::Qudb {

namespace {

// Offers the update to the registrations that hold for its path, until one fails.
bool ForEachWatching(QudbDb* db, QudbUpdateInfo const& update, auto const& offer) {
   HSTAA tree = CallbackTreeOf(db);
   if (update.action == QUDB_OP_GET || HST_GetRoot(&tree)->subtreeCount == 0) return true;
   Pool const pool = PoolOf(db);
   Bool exact;
   // `exact` can hold for the first node alone; from its parents on, a registration needs
   // QUDB_CB_SUBTREE. With nodes for /a/ and /a/b/, an update of /a/b/c/ starts inexactly at /a/b/
   // and then climbs to /a/.
   for (HSTNode const* node = HSTAA_FindPrefix(&tree, update.path, &exact); node;
        node = pool.At<HSTNode>(node->parent), exact = false) {
      for (QudbCbNode const& watcher : PoolList<QudbCbNode>(pool, node->value)) {
         auto& registration = *pool.NonNullAt<QudbCbEntry>(watcher.registration);
         bool const matches = exact || registration.flags & QUDB_CB_SUBTREE;
         if (matches && !registration.isRemoved && !offer(registration)) return false;
      }
   }
   return true;
}

void Erase(Pool pool, PathMap<Change> pending, char const* path) {
   if (Change* const old = pending.Find(path)) {
      pending.Unlink(old);
      QudbFreeUpdate(pool, old);
   }
}

// A killed watcher would fill a map until the next process clears up. Its context stays until then:
// others may point to that.
bool DropIfAbandoned(Pool pool, QudbCbEntry& registration, QudbUpdateInfo const& update) {
   // The question whether the process lives waits until enough bytes have gathered: at 100 bytes a
   // change, the 82nd is the first to ask.
   constexpr uint32_t kBytesBetweenChecks = 8 << 10;
   if (!pool.IsShared() || !registration.changes || registration.process == Lib::ThisProcess())
      return false;
   registration.unclaimedBytes +=
      sizeof(Change) + std::strlen(update.path) + (update.value ? std::strlen(update.value) : 0);
   if (registration.unclaimedBytes < kBytesBetweenChecks) return false;
   registration.unclaimedBytes = 0;
   if (!Lib::HasEnded(registration.process)) return false;
   // From here ForEachWatching passes it over, and Post skips a notice that this commit has
   // already made for it.
   registration.isRemoved = true;
   EraseChanges(pool, registration.Changes(pool));
   return true;
}

}

// Frees the records that Post hasn't linked, as after a failed commit. Post nulls `change` on
// linking, so nothing is freed twice.
Notices::~Notices() {
   for (Notice const& notice : _notices) {
      if (notice.change) QudbFreeUpdate(PoolOf(_db), notice.change);
   }
}

bool Notices::Add(QudbUpdateInfo const& update) {
   if (update.action == QUDB_OP_UNSET && update.seq == 0)
      return AddExceptForPeers(update) && NoteLostNumbers(update.path);
   return ForEachWatching(_db, update, [&](QudbCbEntry& each) { return Offer(each, update); });
}

bool Notices::AddExceptForPeers(QudbUpdateInfo const& update) {
   return ForEachWatching(_db, update,
                          [&](QudbCbEntry& each) { return each.isPeers || Offer(each, update); });
}

bool Notices::NoteLostNumbers(char const* root) {
   auto const tuples = TuplesOf(_db);
   for (Tuple const* tuple : tuples.Within(root)) {
      QudbUpdateInfo const change = {
         .action = QUDB_OP_UNSET, .path = tuples.PathOf(tuple), .seq = NextSeq(tuple)};
      // Note rather than Offer: Offer may keep a pointer to the update until Post, but `change`
      // ends with each turn of the loop.
      if (!ForEachWatching(_db, change,
                           [&](QudbCbEntry& each) { return !each.isPeers || Note(each, change); }))
         return false;
   }
   return true;
}

// False means that memory ran out. Erasing what is outdated is left to Post, since the commit can
// still fail and the pending changes must then stay.
bool Notices::Offer(QudbCbEntry& registration, QudbUpdateInfo const& update) {
   Pool const pool = PoolOf(_db);
   if (registration.context != _committer || !pool.NonNullAt<QudbCtxData>(_committer)->ignoreOwn)
      return Note(registration, update);
   // The peer whose commit this is has it already. What is pending for the same paths is older.
   if (registration.isPeers && registration.Changes(pool).Size() > 0)
      _outdated.push_back({&registration, &update});
   return true;
}

bool Notices::Note(QudbCbEntry& registration, QudbUpdateInfo const& update) {
   Pool const pool = PoolOf(_db);
   if (update.action == QUDB_OP_UNSET && !LocalArrayComponent(update.path).empty()) return true;
   auto const& context = *pool.NonNullAt<QudbCtxData>(registration.context);
   if (IsInForeignElement(update.path, pool.Text(context.tag))) return true;

   if (DropIfAbandoned(pool, registration, update)) return true;
   // Entered before the allocation: a failure leaves a null `change`, which the destructor passes
   // over. Registrations without a map keep the null too, and Post still marks them pending.
   Notice& notice = _notices.emplace_back(Notice{&registration, nullptr});
   if (!registration.changes) return true;
   // Peers get the state that there is later. But the answers to their commands, in local arrays,
   // may be gone by then.
   bool const isMark = registration.isPeers && LocalArrayComponent(update.path).empty();
   // A mark keeps the number but not the value: setting a path to 5 with number 9 becomes an unset
   // numbered 9.
   notice.change = QudbAllocUpdate(pool, isMark ? int{QUDB_OP_UNSET} : update.action, update.path,
                                   update.seq, isMark ? nullptr : update.value);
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
   // Has to come before the linking below: NoteLostNumbers may have noted new changes for the
   // committing peer too, and those must stay.
   DropOutdated();
   RepeatFailedWakeUps(_db);
   Pool const pool = PoolOf(_db);
   std::vector<PoolWord> contexts;
   for (auto& [registration, change] : _notices) {
      if (registration->isRemoved) continue;
      registration->isPending = true;
      // Drops repeats in a row; the sort below brings the others together. Contexts 8, 8, 5, 8
      // give 8, 5, 8 here and 5, 8 in the end.
      if (contexts.empty() || contexts.back() != registration->context)
         contexts.push_back(registration->context);
      if (!change) continue;
      // Of two notices for the same path in one commit, the later one stays.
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
