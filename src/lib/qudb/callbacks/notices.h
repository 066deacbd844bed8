#pragma once

#include <vector>

#include "lib/qudb/callbacks/registration.h"

namespace Tavrik::Qudb {

// What one commit has to tell the watchers: made ready while it can still fail, and posted once it
// is applied. All within one hold of the lock.
class Notices {
public:
   // `ctxOffset` is the committing context, or 0.
   Notices(QudbDb* db, PoolWord ctxOffset) : _db(db), _committer(ctxOffset) {}
   ~Notices();
   Notices(Notices const&) = delete;
   Notices& operator=(Notices const&) = delete;

   // False when the pool is full. The update lives until Post.
   [[nodiscard]] bool Add(QudbUpdateInfo const& update);
   // For what changes nothing here, such as a write that a peer has refused.
   [[nodiscard]] bool AddExceptForPeers(QudbUpdateInfo const& update);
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
   bool Note(QudbCbEntry& registration, QudbUpdateInfo const& update);
   // For peers, an unset with the number 0 changes each tuple at and below its path.
   bool NoteLostNumbers(char const* root);
   void DropOutdated();

   QudbDb* const _db;
   PoolWord const _committer;
   std::vector<Notice> _notices;
   std::vector<Outdated> _outdated;
};

}
