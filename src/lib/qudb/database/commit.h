#pragma once

#include "lib/qudb/database/tuples.h"
#include "lib/qudb/database/updateList.h"

// The one way in which a database's values change. The caller holds `lock`; after a commit that
// went to a peer it is released, and stays so.
namespace Tavrik::Qudb {

struct Committer {
   QudbCtx* ctx = nullptr;
   QudbCnx* from = nullptr;
   bool async = false;
};

int Commit(QudbDb* db, DbLock& lock, UpdateList updates, Committer const& committer);
// For one update whose tuple and schema node are known.
int Commit(QudbDb* db, DbLock& lock, TupleWrite write, Committer const& committer);

}
