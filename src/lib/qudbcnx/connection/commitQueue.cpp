/*
 * Keeps commits in the order of their arrival and predicts the sequence number that each path will
 * have once they are accepted. Push numbers a blind write from the prediction of an older commit,
 * or else from the database. Pop hands out the oldest commit and drops the predictions that no
 * later one has renewed.
 */
#include "lib/qudbcnx/connection/commitQueue.h"

#include "lib/qudb/database/tuples.h"

namespace Tavrik::Qudb {

void CommitQueue::Push(QudbDb* db, RemoteCommit commit) {
   for (QudbUpdateInfo* update = commit.updates.First(); update; update = update->next) {
      if (update->action == QUDB_OP_GET || update->testAndSet) continue;
      auto const earlier = _predictions.find(update->path);
      update->seq = earlier != _predictions.end() ? earlier->second.seq + 1
                                                  : NextSeq(TuplesOf(db).Find(update->path));
   }

   // Commits count from 0: with 3 popped and 2 waiting this is number 5, which Pop recognizes when
   // `_popped` has reached 5.
   uint64_t const number = _popped + _commits.size();
   for (QudbUpdateInfo const* update = commit.updates.First(); update; update = update->next) {
      if (update->action == QUDB_OP_GET) continue;
      auto at = _predictions.insert_or_assign(update->path, Prediction{update->seq, number}).first;
      if (update->action != QUDB_OP_UNSET || !IsElement(update->path)) continue;
      // An element goes with all its numbers.
      for (; at != _predictions.end() && at->first.starts_with(update->path); ++at)
         at->second.seq = 0;
   }
   _commits.push_back(std::move(commit));
}

RemoteCommit CommitQueue::Pop() {
   RemoteCommit commit = std::move(_commits.front());
   _commits.pop_front();
   for (QudbUpdateInfo const* update = commit.updates.First(); update; update = update->next) {
      auto const found = _predictions.find(update->path);
      if (found != _predictions.end() && found->second.commit == _popped) _predictions.erase(found);
   }
   ++_popped;
   return commit;
}

}
