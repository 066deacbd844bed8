#pragma once

#include "lib/qudb/database/database.h"
#include "lib/qudb/database/updateList.h"

// All that the engine knows of a connection to a peer; the connection's own record derives from it.
// It lies in the database's pool, and other processes than its owner read it too.
struct QudbCnx {
   enum Role : uint32_t { kSubscriber = 0, kPublisher = 1 };
   // The peer's schema is compared with ours, not added. Updates of paths that we lack are skipped.
   static constexpr uint32_t kValidatesSchema = 1;

   // Fixed before the connection is added to the database.
   Role role = kSubscriber;
   uint32_t flags = 0;
   char path[QUDB_MAX_PATH] = {};  // "/db/connection/#1f/"
   PoolWord ctxData = 0;           // its context's data handle

   // Under the database's lock.
   PoolWord user = 0;  // a text in the pool, or 0; Qudb_SetCmdAuthInfo replaces it
   bool isInDatabase = false;

   Tavrik::Atomic<uint32_t> isOpen = 0;  // else its commits give QUDB_E_PIPE_BROKEN
   // One for being in the database, and one for each commit that is being handed over.
   Tavrik::Atomic<uint32_t> refCount = 0;
};

namespace Tavrik::Qudb {

// All that the engine asks of connections. `db` is the caller's attachment, which may be in another
// process than the connection's owner.
struct ConnectionOps {
   // A schema node is new. For publishers only; under the lock.
   void (*SchemaAdded)(QudbDb* db, QudbCnx* connection, char const* path);
   // Takes a checked commit of paths below the connection's `mount`, a ConnectionEntry::mountId.
   // The lock is free, so the mount may have ended by now. The connection applies what its peer
   // accepts with QudbDbCommitUpdatesLocally, and reports what fails later with
   // QudbDbQueueCallbacks.
   int (*Commit)(QudbDb* db, QudbCnx* connection, uint64_t mount, UpdateList updates,
                 PoolWord ctxOffset, bool async);
   // The last reference is gone: close and free it. Not under a lock of the engine's.
   void (*Remove)(QudbDb* db, QudbCnx* connection);
};

// Replaces the process's table, for tests; returns the previous one.
ConnectionOps const* SetConnectionOps(ConnectionOps const* ops);

inline void QudbCnxSafeAddRef(QudbCnx* connection) {
   connection->refCount.Add(1);
}
void QudbCnxSafeRelease(QudbCnx* connection, QudbDb* db);
int QudbCnxSafeCommitUpdates(QudbCnx* connection, QudbDb* db, uint64_t mount, UpdateList updates,
                             PoolWord ctxOffset, bool async);

// These two take the lock and change no reference count: the caller hands over one reference, and
// gets it back. Removing takes the connection's mounts along; null when there is no such path.
int QudbDbAddCnx(QudbDb* db, char const* path, QudbCnx* connection);
QudbCnx* QudbDbRemoveCnx(QudbDb* db, char const* path);

// The rest is for callers that hold the lock.

// An entry of the maps from connection paths, and from mount points, to connections.
struct ConnectionEntry : Keyed {
   PoolWord connection;
   // Of a mount, and set by its connection:
   uint64_t mountId;       // a stamp of its own, lower than those of the mount's tuples
   bool isElementAtOwner;  // whether the publisher's path is an array's element
};

inline PathMap<ConnectionEntry> ConnectionsOf(QudbDb* db) {
   return {PoolOf(db), db->data->connections};
}
inline PathMap<ConnectionEntry> MountsOf(QudbDb* db) {
   return {PoolOf(db), db->data->mounts};
}
inline QudbCnx* ConnectionOf(QudbDb* db, ConnectionEntry const* entry) {
   return entry ? PoolOf(db).At<QudbCnx>(entry->connection) : nullptr;
}

// From now on commits below the canonical `mountPoint` go to the connection.
// QUDB_E_ALREADY_SUBSCRIBED at, above or below another mount; QUDB_E_PIPE_BROKEN when the
// connection has left the database.
int AddMount(QudbDb* db, char const* mountPoint, QudbCnx* connection);
// Only the connection's own mount at exactly that path.
void RemoveMount(QudbDb* db, char const* mountPoint, QudbCnx const* connection);
// The mount at or above `path`, or null.
ConnectionEntry* FindMount(QudbDb* db, char const* path);

void AnnounceSchema(QudbDb* db, char const* path);

}
