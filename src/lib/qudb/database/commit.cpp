/*
 * Checks a list of updates against the stored tuples, then applies it here as a whole or hands it
 * to the peer that owns the paths. LookUp pairs each update with its tuple and schema node; Run
 * takes these writes through Check, which also picks the mount, and on to Apply or HandOver. Apply
 * reserves memory and notices before the first value changes, so that a shortage leaves the tuples
 * as they were. The lock must be held from LookUp to the end of Apply, since the writes point into
 * the database.
 */
#include "lib/qudb/database/commit.h"

#include <algorithm>
#include <set>
#include <span>
#include <vector>

#include "lib/misc/fatal.h"
#include "lib/qudb/callbacks/notices.h"
#include "lib/qudb/context/context.h"
#include "lib/qudb/database/connection.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

using Writes = std::span<TupleWrite>;

std::vector<TupleWrite> LookUp(QudbDb* db, QudbUpdateInfo* updates) {
   // A mount brings all its values in one list: growing would touch twice the memory.
   size_t count = 0;
   for (QudbUpdateInfo* update = updates; update; update = update->next) ++count;
   std::vector<TupleWrite> writes;
   writes.reserve(count);
   for (QudbUpdateInfo* update = updates; update; update = update->next) {
      Tuple* const tuple = TuplesOf(db).Find(update->path);
      writes.push_back({update, tuple, FindSchema(db, update->path, tuple)});
      if (update->action != QUDB_OP_UNSET) continue;
      // Only an unset takes over the mount's flag; for other actions the write keeps its default.
      if (ConnectionEntry const* const mount = MountsOf(db).Find(update->path))
         writes.back().isElementAtOwner = mount->isElementAtOwner;
   }
   return writes;
}

// `role` says what this side is on the connection: where we are the publisher, the peer is the
// subscriber.
bool IsFromSubscriber(Committer const& committer) {
   return committer.from && committer.from->role == QudbCnx::kPublisher;
}

// An action out of range is logged as a read: CheckSequenceNumbers can come here before
// CheckSchema has tested the action.
int RefuseUnknown(QudbUpdateInfo const& update) {
   Logged const path(update.path);
   if (update.action == QUDB_OP_SET) {
      Warning("[Qudb_Set] Setting unknown path: %s to %s\n", *path, *Logged(update.value));
   } else if (update.action == QUDB_OP_UNSET) {
      Warning("[Qudb_Unset] Unsetting unknown path: %s\n", *path);
   } else {
      Warning("[Qudb_Get] Reading unknown path: %s\n", *path);
   }
   return QUDB_E_NO_SCHEMA;
}

void WarnOfChangedTuple(Pool pool, TupleWrite const& write) {
   Tuple const& tuple = *write.tuple;
   Logged const path(write.update->path), value(write.update->value, write.schema);
   // A tuple can be there without a value, and is then shown as _UNSET_.
   Logged const current =
      tuple.isSet ? Logged(pool.Text(tuple.value), write.schema) : Logged("_UNSET_");
   int const from = int(tuple.seq), to = int(write.update->seq);
   if (write.update->action == QUDB_OP_SET) {
      Warning(
         "[Qudb_Set] Stale data for path: %s (current value '%s' -> new value '%s') [%d->%d]\n",
         *path, *current, *value, from, to);
   } else if (write.update->action == QUDB_OP_UNSET) {
      Warning("[Qudb_Unset] Stale data for path: %s (current value '%s') [%d->%d]\n", *path,
              *current, from, to);
   } else {
      Warning(
         "[Qudb_Get] Stale data for path: %s (current value '%s' -> new value '%s') [%d->%d]\n",
         *path, *current, *value, from, to);
   }
}

void WarnOfMissingTuple(Writes writes, TupleWrite const& write) {
   // A peer's one message can hold millions, and everybody waits for the lock.
   constexpr size_t kMaxListed = 100;
   // These lines show what else the refused commit held. The stale write itself is named after
   // them, so it appears even when it lies beyond the first hundred.
   for (TupleWrite const& each : writes.first(std::min(writes.size(), kMaxListed))) {
      Warning("%d %s = %s [%d]\n", each.update->action, *Logged(each.update->path),
              *Logged(each.update->value, each.schema), int(each.update->seq));
   }
   Logged const path(write.update->path), value(write.update->value, write.schema);
   // A missing tuple counts as number 0: an update that came with 5 logs [0->5], where 1 would
   // have fitted.
   int const to = int(write.update->seq);
   // clang-format off
   if (write.update->action == QUDB_OP_SET) {
      Warning("[Qudb_Set] Stale data for path: %s (current value is unset -> new value '%s') [0->%d]\n",
              *path, *value, to);
   } else if (write.update->action == QUDB_OP_UNSET) {
      Warning("[Qudb_Unset] Stale data for path: %s (current value unset) [0->%d]\n", *path, to);
   } else {
      Warning("[Qudb_Get] Stale data for path: %s (current value is unset -> new value '%s') [0->%d]\n",
              *path, *value, to);
   }
   // clang-format on
}

// Finds the one mount that all the paths lie in, or that none does.
int Route(QudbDb* db, Writes writes, ConnectionEntry*& mount) {
   mount = nullptr;
   // Without mounts all paths are local, which saves a search for each of them.
   if (MountsOf(db).Size() == 0 || writes.empty()) return QUDB_S_OK;
   char const* const first = writes.front().update->path;
   mount = FindMount(db, first);
   for (TupleWrite const& write : writes.subspan(1)) {
      // No mount counts as a place of its own: /car/#1/x/ under a mount of /car/ and /a/x/ outside
      // it can't be committed together, in whichever order they come.
      if (FindMount(db, write.update->path) == mount) continue;
      Warning("Distributed commit between %s and %s\n", *Logged(first),
              *Logged(write.update->path));
      return QUDB_E_DISTRIBUTED_COMMIT;
   }
   return QUDB_S_OK;
}

// An element that was removed and made anew since counts from 1 again, so that its numbers may fit.
// Where they don't, the owner of the paths finds that out, unless the mount has begun since: then
// the reads were of other paths.
int CheckReads(QudbDb* db, Writes writes) {
   for (TupleWrite const& write : writes) {
      uint64_t const stamp = static_cast<Change const*>(write.update)->readStamp;
      // A stamp of 0 means that there is no read to compare with.
      if (stamp == 0) continue;
      ConnectionEntry const* const mount = FindMount(db, write.update->path);
      // Say the transaction read a value at number 1, then the element was removed and set again,
      // once more at 1. The update carries 2 and NextSeq gives 2 as well, so the numbers agree and
      // only the stamp gives the change away.
      bool const isMadeAnew =
         write.tuple && write.tuple->Stamp() != stamp && write.update->seq == NextSeq(write.tuple);
      if (!isMadeAnew && (!mount || mount->mountId < stamp)) continue;
      write.tuple ? WarnOfChangedTuple(PoolOf(db), write) : WarnOfMissingTuple(writes, write);
      return QUDB_E_STALE;
   }
   return QUDB_S_OK;
}

int CheckSequenceNumbers(QudbDb* db, Writes writes) {
   for (TupleWrite const& write : writes) {
      // Two writers that started from the same value can't both succeed: with the tuple at 4 both
      // bring 5, the first commit raises it to 5, and the second would now need 6.
      if (write.update->seq != NextSeq(write.tuple)) {
         write.tuple ? WarnOfChangedTuple(PoolOf(db), write) : WarnOfMissingTuple(writes, write);
         return QUDB_E_STALE;
      }
      // The number is judged first, so an unknown path gets QUDB_E_NO_SCHEMA only if it came with
      // 1, and QUDB_E_STALE otherwise.
      if (!write.tuple && !write.schema) return RefuseUnknown(*write.update);
   }
   return QUDB_S_OK;
}

// Tuples and peers can't tell the empty text from none: it counts as the one that the type takes.
char const* ValueToCheck(TupleWrite const& write) {
   // Needs a schema node; CheckSchema has returned by then for paths without one. A null for a
   // binary is checked as the empty text, an empty text for a type other than binary and enum as
   // null.
   char const* const value = write.update->value;
   if (value && *value) return value;
   return write.schema->type == QUDB_TYPE_BINARY || write.schema->type == QUDB_TYPE_ENUM ? ""
                                                                                         : nullptr;
}

int CheckSchema(QudbDb* db, TupleWrite const& write, Committer const& committer) {
   QudbUpdateInfo& update = *write.update;
   // This must come before kPermissions is indexed with the action.
   if (update.action < QUDB_OP_GET || update.action > QUDB_OP_UNSET) return QUDB_E_BAD_ARG;
   if (!write.schema) {
      if (!committer.from || !(committer.from->flags & QudbCnx::kValidatesSchema))
         return RefuseUnknown(update);
      // A connection with kValidatesSchema may bring paths that are unknown here: they are marked,
      // and the rest of its commit goes on.
      update.skip = true;
      return QUDB_S_OK;
   }
   // The entries stand in the order of the actions get, set and unset. They bind only a
   // subscriber's commit, not one made here or sent by a publisher.
   uint32_t constexpr kPermissions[] = {QUDB_PERM_READ, QUDB_PERM_SET, QUDB_PERM_UNSET};
   if (IsFromSubscriber(committer) && !(write.schema->flags & kPermissions[update.action])) {
      Warning("Attempt to violate field protection bit: %s\n", *Logged(update.path));
      return QUDB_E_ACCESS_DENIED;
   }
   if (update.action != QUDB_OP_SET) return QUDB_S_OK;
   return QudbDbCheckDataType(db, write.schema, update.path, ValueToCheck(write));
}

int Authorize(QudbCtx* ctx, Writes writes) {
   if (!ctx || writes.empty()) return QUDB_S_OK;
   // A negative answer refuses the whole commit, 0 grants it without a look at the paths, and
   // QUDB_S_FALSE has each update asked about in turn. The first update stands for the list.
   int const answer = QudbAuthorizeTrans(ctx, writes.front().update);
   if (answer <= 0) return answer;
   if (answer != QUDB_S_FALSE) Tavrik::Lib::NotReached();
   for (TupleWrite const& write : writes) {
      QudbUpdateInfo const& update = *write.update;
      int const result = QudbAuthorize(ctx, write.tuple, update.path, update.action, update.value);
      if (result < 0) return result;
   }
   return QUDB_S_OK;
}

// `mount` is null afterwards unless the commit is for a peer.
int Check(QudbDb* db, Writes writes, Committer const& committer, ConnectionEntry*& mount) {
   if (committer.from && !committer.from->isOpen.Read()) return QUDB_E_PIPE_BROKEN;
   if (int const result = Route(db, writes, mount); result < 0) return result;
   // What a publisher sends about paths mounted from it is applied here; otherwise it would go
   // straight back to it.
   if (ConnectionOf(db, mount) == committer.from) mount = nullptr;

   // Only the owner of the paths judges what is stale.
   if (!mount && (!committer.from || IsFromSubscriber(committer))) {
      // News from a publisher skips this, so its number may jump, say from 1 to 9.
      if (int const result = CheckSequenceNumbers(db, writes); result < 0) return result;
   }
   for (TupleWrite const& write : writes) {
      if (int const result = CheckSchema(db, write, committer); result < 0) return result;
   }
   // Comes after the numbers were judged, so a commit whose first update is marked isLocal is
   // applied here without that test.
   if (mount && writes.front().update->isLocal) mount = nullptr;
   return Authorize(committer.ctx, writes);
}

// An element also takes along what the committer didn't know of: another may have added it since,
// and a peer may not see it. The watchers must hear of that too.
bool ListUnnamedLosses(QudbDb* db, Writes writes, UpdateList& losses) {
   auto const takesAlong = [](TupleWrite const& write) {
      // Unsets with number 0 and those inside a local array element are left out.
      return write.IsChange() && write.Removes() && write.update->seq != 0 &&
             LocalArrayComponent(write.update->path).empty();
   };
   if (std::ranges::none_of(writes, takesAlong)) return true;

   std::vector<Tuple const*> named;
   for (TupleWrite const& write : writes) {
      if (write.update->action == QUDB_OP_UNSET) named.push_back(write.tuple);
   }
   // Sorted for the binary search below. An unset without a tuple adds a null, which matches no
   // stored tuple.
   std::ranges::sort(named);
   auto const tuples = TuplesOf(db);
   std::set<std::string_view> elements;
   for (TupleWrite const& write : writes) {
      if (takesAlong(write)) elements.insert(write.update->path);
   }
   std::string_view outer;
   for (std::string_view const element : elements) {
      // In text order an element comes before all that lies in it: after /car/#1/ the tuples of
      // /car/#1/x/#2/ have been listed already. The closing slash keeps /car/#12/ from being taken
      // for a part of /car/#1/.
      if (!outer.empty() && element.starts_with(outer)) continue;
      outer = element;
      for (Tuple const* tuple : tuples.Within(element.data())) {
         if (std::ranges::binary_search(named, tuple)) continue;
         if (!losses.Append(QUDB_OP_UNSET, tuples.PathOf(tuple), NextSeq(tuple), nullptr))
            return false;
      }
   }
   return true;
}

// A full map must still learn that a connection has failed, and take requests to unmount.
bool HelpsToMakeRoom(std::string_view path) {
   constexpr std::string_view kConnections = "/db/connection/#";
   if (!path.starts_with(kConnections)) return false;
   // What is left is the part behind the element's index: lastError/ for
   // /db/connection/#1/lastError/.
   std::string_view const below = path.substr(CutBehind(path, kConnections.size()).size());
   return below == "lastError/" || below.starts_with("type/sub/mountState/");
}

bool TakesRoom(TupleWrite const& write) {
   return write.update->action == QUDB_OP_SET && write.IsChange() &&
          !HelpsToMakeRoom(write.update->path);
}

bool Reserve(Pool pool, Writes writes, UpdateList const& losses, Notices& notices) {
   uint32_t const overdrafts = pool.Overdrafts();
   for (QudbUpdateInfo* loss = losses.First(); loss; loss = loss->next) {
      // `writes` can't be empty here, as each loss stems from an unset among them.
      loss->asyncCookie = writes.front().update->asyncCookie;
      if (!notices.Add(*loss)) return false;
   }
   bool removed = false;
   for (TupleWrite& write : writes) {
      if (!notices.Add(*write.update)) return false;
      if (!write.IsChange()) continue;
      // A write behind a removal is told so, because the tuple that LookUp found may be gone by
      // its turn, as with a set of /car/#1/x/ after an unset of /car/#1/.
      if (!write.Reserve(pool, removed)) return false;
      removed = removed || write.Removes();
   }
   // A pool that went into overdraft during this call, or is nearly full, refuses a commit with at
   // least one set that takes room. Unsets still pass, for they are the way out.
   bool const isFull = pool.Overdrafts() != overdrafts || pool.IsNearlyFull();
   return !isFull || std::ranges::none_of(writes, TakesRoom);
}

int Apply(QudbDb* db, Writes writes, Notices notices) {
   UpdateList losses(PoolOf(db));
   bool const reserved =
      ListUnnamedLosses(db, writes, losses) && Reserve(PoolOf(db), writes, losses, notices);
   // Release runs whether or not the write was applied, so a reservation that failed halfway gives
   // back what the earlier writes had got. Only the first write can rely on finding the tuples as
   // LookUp saw them.
   for (TupleWrite& write : writes) {
      if (reserved && write.IsChange()) write.Apply(db, &write != writes.data());
      write.Release(PoolOf(db));
   }
   if (!reserved) return NoMemory(PoolOf(db));
   // Posted after the last value is in place, so that nobody is told of half a commit.
   notices.Post();
   return QUDB_S_OK;
}

// The peer's answer needs the lock, and so may the connection's end.
int HandOver(QudbDb* db, DbLock& lock, ConnectionEntry const* mount, UpdateList updates,
             PoolWord ctxOffset, bool async) {
   // Read while the lock is held: afterwards the mount may be gone. The added reference keeps the
   // connection alive in the meantime.
   uint64_t const mountId = mount->mountId;
   QudbCnx* const connection = ConnectionOf(db, mount);
   QudbCnxSafeAddRef(connection);
   lock.Release();
   int const result =
      QudbCnxSafeCommitUpdates(connection, db, mountId, std::move(updates), ctxOffset, async);
   QudbCnxSafeRelease(connection, db);
   // To the caller a subscription that the peer no longer accepts looks like any lost race.
   return result == QUDB_E_BAD_SUBSCRIPTION ? QUDB_E_STALE : result;
}

// `owned` holds the updates, or is empty: then a peer gets copies.
int Run(QudbDb* db, DbLock& lock, Writes writes, UpdateList owned, Committer const& committer,
        Bool* committedLocally = nullptr) {
   // Check may return before it sets this, so the result must be tested first.
   ConnectionEntry* mount;
   if (int const result = Check(db, writes, committer, mount); result < 0) return result;
   PoolWord const ctxOffset = committer.ctx ? PoolOf(db).OffsetOf(committer.ctx->data) : 0;
   if (!mount) {
      // Tells where the commit went, not that it succeeded: Apply can still run out of memory.
      if (committedLocally) *committedLocally = true;
      return Apply(db, writes, Notices(db, ctxOffset));
   }

   // HandOver's release wouldn't free an outer hold, and the peer's answer couldn't get in.
   if (!lock.IsOutermost() || (committer.ctx && HoldsLock(committer.ctx))) return QUDB_E_NOT_LOCAL;
   if (!owned.First()) {
      for (TupleWrite const& write : writes) {
         Change* const copy = CopyUpdate(PoolOf(db), *write.update);
         if (!copy) return NoMemory(PoolOf(db));
         owned.Append(copy);
      }
   }
   return HandOver(db, lock, mount, std::move(owned), ctxOffset, committer.async);
}

}

namespace Tavrik::Qudb {

int Commit(QudbDb* db, DbLock& lock, UpdateList updates, Committer const& committer) {
   // `writes` points at the entries of `updates`, so the list has to live on: Run keeps it until
   // it passes it to the peer.
   std::vector<TupleWrite> writes = LookUp(db, updates.First());
   // CheckReads treats each update as a Change. It may therefore run only here, not on the plain
   // QudbUpdateInfo that the other ways in accept.
   int const result = CheckReads(db, writes);
   return result < 0 ? result : Run(db, lock, writes, std::move(updates), committer);
}

int Commit(QudbDb* db, DbLock& lock, TupleWrite write, Committer const& committer) {
   return Run(db, lock, {&write, 1}, UpdateList(PoolOf(db)), committer);
}

}

int QudbDbCommitUpdates(QudbDb* db, QudbUpdateInfo* updates, QudbCtx* ctx, QudbCnx* from,
                        Bool async, Bool* committedLocally) {
   // Cleared first, so that it is false after each early return.
   if (committedLocally) *committedLocally = false;
   DbLock lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   BindUpdates(PoolOf(db), updates);
   std::vector<TupleWrite> writes = LookUp(db, updates);
   return Run(db, lock, writes, UpdateList(PoolOf(db)), {ctx, from, async}, committedLocally);
}

// Applies without Check: numbers, schema and policy aren't asked, as for updates that the owner of
// the paths has already accepted.
int QudbDbCommitUpdatesLocally(QudbDb* db, QudbUpdateInfo* updates, PoolWord ctxOffset) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   BindUpdates(PoolOf(db), updates);
   std::vector<TupleWrite> writes = LookUp(db, updates);
   return Apply(db, writes, Notices(db, ctxOffset));
}

// Tells the watchers without touching a tuple. If one notice can't be added, none is posted.
int QudbDbQueueCallbacks(QudbDb* db, QudbUpdateInfo* updates, PoolWord ctxOffset) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   BindUpdates(PoolOf(db), updates);
   Notices notices(db, ctxOffset);
   for (QudbUpdateInfo const* update = updates; update; update = update->next) {
      if (!notices.AddExceptForPeers(*update)) return NoMemory(PoolOf(db));
   }
   notices.Post();
   return QUDB_S_OK;
}
