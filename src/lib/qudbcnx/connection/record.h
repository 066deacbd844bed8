#pragma once

#include <memory>

#include "lib/qudb/database/connection.h"
#include "lib/sync/holder.h"

namespace Tavrik::Qudb {

enum class Operation : uint32_t { kCommit = 1, kRemove = 2, kFlush = 3, kCommitAsync = 4 };

// What is asked of a connection. One from another process lies in the pool, and is the caller's.
struct Call {
   Operation operation;
   PoolWord updates = 0;  // whoever takes the list out frees it
   PoolWord ctxOffset = 0;
   uint64_t mount = 0;  // its id
   PoolWord next = 0;
   int32_t result = QUDB_E_FAIL;
   std::atomic<uint32_t> isDone = 0;  // a futex
};

struct NewSchemaPath : Keyed {};

// The part of a connection that every process of the database can reach.
struct ConnectionRecord : QudbCnx {
   static ConnectionRecord& Of(QudbCnx* connection) {
      return *static_cast<ConnectionRecord*>(connection);
   }

   // Fixed before the connection is added to the database.
   uint32_t id = 0;  // in its owner's table
   int32_t addrSpaceId = 0;
   Lib::ProcessMark owner = 0;
   PoolWord callServer = 0;  // a WQPoolRegistration

   // Under the database's lock.
   PoolWord calls = 0;        // oldest first
   PoolWord newSchema = 0;    // a publisher's NewSchemaPaths, none below another
   bool hasLostNews = false;  // there was no room to note what its peer must hear of

   // Removing must work in a pool that is full.
   Call removal{Operation::kRemove};
   std::atomic<bool> isRemovalRequested = false;
};

void FreeRecord(QudbDb* db, ConnectionRecord* record);

// One reference to a connection, which keeps it and its element. Not to be dropped under the lock.
struct ReleaseConnection {
   QudbDb* db;
   void operator()(QudbCnx* connection) const { QudbCnxSafeRelease(connection, db); }
};
using ConnectionRef = std::unique_ptr<QudbCnx, ReleaseConnection>;

// Null when the database has none at that path.
ConnectionRef FindConnection(QudbDb* db, char const* path);

// Has the connection's owner run the call, and waits for that. The caller has a reference.
int QudbCnxCall(QudbCnx* connection, QudbDb* db, Call& call);
// What the owner's poll object runs for calls from elsewhere, and for changes that the connection
// watches; `id` is the connection's.
void QudbCnxServeCall(void* id);
// False when that fails.
bool WakeCallServer(QudbDb* db, ConnectionRecord const& record);

// See ConnectionOps::SchemaAdded.
void NoteNewSchema(QudbDb* db, QudbCnx* connection, char const* path);

// Closes, with QUDB_E_NO_MEMORY, the connections that publish anything at, above or below `path`:
// what has changed there can't be told. Under the lock; each connection does so on its own thread.
void GiveUpPublishing(QudbDb* db, std::string_view path);

}
