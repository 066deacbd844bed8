#pragma once

#include <vector>

#include "lib/qudb/callbacks/registration.h"

namespace Tavrik::Qudb {

// What one commit has to tell the watchers: made ready while it can still fail, and posted once it
// is applied. All within one hold of the lock.
class Notices {
public:
   // `ctxOffset` is the committing context, or 0. With `isPeers` that context serves the subscriber
   // whose commit this is: what is still pending for the same paths is older than what that one has
   // now, and is dropped.
   Notices(QudbDb* db, PoolWord ctxOffset, bool isPeers)
      : _db(db), _committer(ctxOffset), _isPeers(isPeers) {}
   ~Notices();
   Notices(Notices const&) = delete;
   Notices& operator=(Notices const&) = delete;

   // False when the pool is full. The update lives until Post.
   [[nodiscard]] bool Add(QudbUpdateInfo const& update);
   // Also wakes the contexts concerned, and those that wait for any change.
   void Post();

private:
   struct Notice {
      QudbCbEntry* registration;
      Change* change;  // null when the registration doesn't want it
   };
   struct Outdated {
      QudbCbEntry* registration;
      QudbUpdateInfo const* by;
   };

   bool Offer(QudbCbEntry& registration, QudbUpdateInfo const& update);
   void DropOutdated();

   QudbDb* const _db;
   PoolWord const _committer;
   bool const _isPeers;
   std::vector<Notice> _notices;
   std::vector<Outdated> _outdated;
};

}
