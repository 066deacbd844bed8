#pragma once

#include <tavrik/lib/hst.h>
#include <tavrik/lib/qudb/callback.h>

#include "lib/qudb/context/context.h"
#include "lib/sync/holder.h"

// Who watches what. All under the database's lock.
namespace Tavrik::Qudb {

struct QudbCbEntry {
   PoolWord next;  // of the same context
   PoolWord context;
   PoolWord path;
   uintptr_t clientData;
   uint32_t flags;
   PoolWord changes;          // the pending ones; only with QUDB_CB_WANT_UPDATES
   PoolWord delivered;        // the list that its callback has, should the process end there
   Lib::ProcessMark process;  // who made it, or has asked for its changes since
   uint32_t unclaimedBytes;   // of the changes since then, or since the process was known to live
   bool isCompletion;
   bool isPeers;  // see WatchForPeer
   bool isPending;
   bool isRemoved;  // goes at the end of a delivery, or with the context

   PathMap<Change> Changes(Pool pool) const { return {pool, changes}; }
};

// A node of the callback tree has a list of these: the registrations that hold for its path.
struct QudbCbNode {
   PoolWord next;
   PoolWord registration;
};

// A loop over the records of a list in the pool, which are linked by their `next`.
template <class T>
class PoolList {
public:
   PoolList(Pool pool, PoolWord first) : _pool(pool), _at(first) {}
   PoolList begin() const { return *this; }
   std::nullptr_t end() const { return nullptr; }
   bool operator==(std::nullptr_t) const { return !_at; }
   T& operator*() const { return *_pool.NonNullAt<T>(_at); }
   void operator++() { _at = (**this).next; }

private:
   Pool _pool;
   PoolWord _at;
};

inline PoolList<QudbCbEntry> RegistrationsOf(QudbDb* db, QudbCtxData const& data) {
   return {PoolOf(db), data.registrations};
}

// Notes for a peer what changes at and below `path`. Nothing is delivered: the connection takes the
// changes when it can send them. Outside local arrays they only say where something has changed,
// each as an unset with the path's last number.
int WatchForPeer(QudbCtx* ctx, char const* path);
void UnwatchForPeer(QudbCtx* ctx, char const* path);

HSTAA CallbackTreeOf(QudbDb* db);
bool QudbCbCreateCbTree(QudbDb* db);
void QudbCbFreeCbTree(QudbDb* db);

// Takes it out of the tree and frees it, once it has left its context's list.
void QudbFreeCb(QudbDb* db, QudbCbEntry* registration);

template <class Predicate>
void RemoveRegistrations(QudbDb* db, QudbCtxData& data, Predicate shallGo) {
   for (PoolWord* link = &data.registrations; *link;) {
      auto const registration = PoolOf(db).NonNullAt<QudbCbEntry>(*link);
      if (shallGo(*registration)) {
         *link = registration->next;
         QudbFreeCb(db, registration);
      } else {
         link = &registration->next;
      }
   }
}

// Tells the context that there is something to deliver; one wake-up is outstanding at a time.
void Wake(QudbDb* db, QudbCtxData& data);
// Each commit tries again what has failed, such as for want of a descriptor.
void RepeatFailedWakeUps(QudbDb* db);

// From the list of those that every commit wakes.
void RemoveWaiter(QudbDb* db, QudbCtxData const& waiter);

// Also where the lock is broken.
void DropPollRegistration(QudbCtx* ctx);

}
