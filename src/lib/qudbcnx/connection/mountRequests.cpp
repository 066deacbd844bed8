// The connection's side of "mountState/".

#include <algorithm>
#include <cstdio>

#include <tavrik/lib/log.h>

#include "lib/qudb/database/tuples.h"
#include "lib/qudbcnx/connection/connection.h"

namespace Tavrik::Qudb {

std::string Connection::MountState(std::string_view below) const {
   return std::string(_role == QudbCnx::kPublisher ? "type/pub/" : "type/sub/")
      .append("mountState/")
      .append(below);
}

// Null when no local path matches exactly. The pointer goes into _subscriptions, so don't keep it
// across an addition or a removal.
Connection::Subscription* Connection::FindSubscription(std::string_view local) {
   auto const found = std::ranges::find(_subscriptions, local, &Subscription::local);
   return found == _subscriptions.end() ? nullptr : &*found;
}

// Erasing moves the later subscriptions down, so what is listed from the first gone one on no
// longer fits, and _unchanged drops to there. With four listed, removing the second makes it 1,
// and the next write sets #2 and #3 and unsets #4.
void Connection::QudbCnxRemoveSubscriptions(PathSet const& localPaths, bool doUnset) {
   auto const goes = [&](Subscription const& each) { return localPaths.contains(each.local); };
   size_t const firstGone = std::ranges::find_if(_subscriptions, goes) - _subscriptions.begin();
   _unchanged = std::min(_unchanged, firstGone);
   DbLock const lock(Db());
   // Withdraw reads the subscription, so it has to come before the erasing. Without the lock it is
   // skipped, but the subscriptions go all the same.
   for (Subscription const& each : _subscriptions) {
      if (lock && goes(each)) Withdraw(each, doUnset);
   }
   std::erase_if(_subscriptions, goes);
}

int Connection::WriteMountState() {
   QudbCtx* const ctx = _admin.get();
   int result = QUDB_S_OK;
   // The bound is the larger of the two counts: past the end of _subscriptions there may still be
   // elements listed earlier, which have to be unset.
   for (size_t i = _unchanged; result >= 0 && i < std::max(_listed, _subscriptions.size()); ++i) {
      char name[32];
      std::snprintf(name, sizeof name, "val/path/#%zx/", i + 1);
      std::string const entry = MountState(name);
      if (i >= _subscriptions.size()) {
         result = Qudb_Unset(ctx, entry.c_str());
         continue;
      }
      result = Qudb_Set(ctx, (entry + "local").c_str(), _subscriptions[i].local.c_str());
      if (result >= 0 && _role == QudbCnx::kSubscriber)
         result = Qudb_Set(ctx, (entry + "remote").c_str(), _subscriptions[i].remote.c_str());
   }
   return result;
}

void Connection::QudbCnxUpdateMountStateVal() {
   int const result = EditElement([&] { return WriteMountState(); });
   // The two counts move only on success, so after a failure the next call writes again from the
   // same place.
   if (result >= 0) {
      _listed = _unchanged = _subscriptions.size();
   } else if (result != QUDB_E_DISTRIBUTED_COMMIT) {
      Warning("QudbCnxUpdateMountStateVal failed: %s\n", Qudb_GetErrorText(result));
   }
}

void Connection::ServeMountRequest() {
   QudbCtx* const ctx = _admin.get();
   std::string const posted = MountState("new");
   PathBuffer path;
   std::vector<MountEntry> entries;
   DbLock lock(Db());
   if (Qudb_Get(ctx, posted.c_str(), path, sizeof path) != QUDB_S_OK || !*path) return;
   std::string const request = path;
   int outcome = ReadMountEntries(ctx, request + "val/", _role == QudbCnx::kSubscriber, entries);
   lock.Release();

   if (outcome >= 0) outcome = CarryOut(entries);

   // Meanwhile the caller may have given up, and another may have posted.
   if (!lock.Acquire()) return;
   QudbCnxUpdateMountStateVal();
   EditElement([&] {
      // The buffer still holds the path read at the start. If "new" names another request by now,
      // this one gets its status as long as it has tuples, but "new" is left to the other.
      bool const isPosted = Qudb_TestEqual(ctx, posted.c_str(), path) == QUDB_S_OK;
      if (!isPosted && !TuplesOf(Db()).FirstWithin(path)) return 0;
      int result = Qudb_Set(ctx, (request + "status").c_str(), outcome < 0 ? "error" : "done");
      if (result >= 0 && outcome < 0)
         result = Qudb_SetInt(ctx, (request + "status/error").c_str(), outcome);
      return result >= 0 && isPosted ? Qudb_Unset(ctx, posted.c_str()) : result;
   });
}

// Sorts all entries before it changes anything, and mounts before it removes, so after a conflict
// or a failed Mount no subscription is taken away here.
int Connection::CarryOut(std::vector<MountEntry> const& entries) {
   std::vector<MountEntry> additions;
   PathSet unset, kept;
   for (MountEntry const& entry : entries) {
      Subscription const* const existing = FindSubscription(entry.local);
      if (!entry.present) {
         if (existing) (entry.doUnset ? unset : kept).insert(entry.local);
      } else if (!existing) {
         // Of several additions with the same local path the first counts, whatever remote the
         // later ones name.
         if (std::ranges::find(additions, entry.local, &MountEntry::local) == additions.end())
            additions.push_back(entry);
      } else if (_role == QudbCnx::kSubscriber && existing->remote != entry.remote) {
         return QUDB_E_ALREADY_SUBSCRIBED;
      }
   }
   if (int const result = additions.empty() ? QUDB_S_OK : Mount(additions); result < 0)
      return result;

   std::vector<std::string> ended;
   for (PathSet const* paths : {&unset, &kept}) {
      for (std::string const& local : *paths) {
         if (Subscription const* const each = FindSubscription(local))
            ended.push_back(each->remote);
      }
   }
   // A failed send closes the connection, yet the removal below goes on and the request counts as
   // done.
   if (_pipe && !ended.empty()) {
      if (int const result = SendEnd(ended); result < 0) QudbCnxClose(result);
   }
   QudbCnxRemoveSubscriptions(unset, true);
   QudbCnxRemoveSubscriptions(kept, false);
   return QUDB_S_OK;
}

}
