#pragma once

#include <deque>
#include <map>
#include <string>

#include "lib/qudb/database/database.h"
#include "lib/qudb/database/updateList.h"

namespace Tavrik::Qudb {

// A commit of mounted paths, on its way to their owner.
struct RemoteCommit {
   std::string mountPoint;
   std::string remotePath;  // what was mounted there when the connection took the commit
   PoolWord ctxOffset;
   UpdateList updates;
};

// The commits that nobody waits for, until the publisher has answered them.
class CommitQueue {
public:
   size_t Size() const { return _commits.size(); }
   RemoteCommit const& Oldest() const { return _commits.front(); }

   // Gives each blind write the number that it needs once the older commits have been accepted.
   // Under the database's lock.
   void Push(QudbDb* db, RemoteCommit commit);
   RemoteCommit Pop();

private:
   struct Prediction {
      uint64_t seq;
      uint64_t commit;  // the last that changes the path
   };

   std::deque<RemoteCommit> _commits;
   uint64_t _popped = 0;
   std::map<std::string, Prediction, std::less<>> _predictions;
};

}
