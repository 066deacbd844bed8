/*
 * Keeps two path maps in the shared pool, one from connection paths and one from mount points, and
 * passes work to connections through a process-wide table of functions, which must be set before
 * such a call. A connection enters with QudbDbAddCnx and may then own mounts; its removal takes
 * these along and hands a reference back, whose release may call the table's Remove. Adding and
 * removing connections takes the database's lock here, while the mount functions and
 * AnnounceSchema rely on a caller that holds it.
 */
#include "lib/qudb/database/connection.h"

#include <atomic>
#include <string>
#include <vector>

using namespace Tavrik::Qudb;

namespace {

std::atomic<ConnectionOps const*> connectionOps = nullptr;

int Add(QudbDb* db, PathMap<ConnectionEntry> map, char const* path, QudbCnx* connection) {
   ConnectionEntry* const entry = map.New(PoolOf(db), path);
   if (!entry) return NoMemory(PoolOf(db));
   entry->connection = PoolOf(db).OffsetOf(connection);
   map.Link(entry);
   return QUDB_S_OK;
}

void Erase(QudbDb* db, PathMap<ConnectionEntry> map, ConnectionEntry* entry) {
   map.Unlink(entry);
   map.Delete(PoolOf(db), entry);
}

}

namespace Tavrik::Qudb {

ConnectionOps const* SetConnectionOps(ConnectionOps const* ops) {
   return connectionOps.exchange(ops);
}

void QudbCnxSafeRelease(QudbCnx* connection, QudbDb* db) {
   // Add gives the count from before the change: at 2 one reference remains and nothing happens,
   // at 1 this was the last and the connection is removed.
   if (connection->refCount.Add(-1) == 1) connectionOps.load()->Remove(db, connection);
}

int QudbCnxSafeCommitUpdates(QudbCnx* connection, QudbDb* db, uint64_t mount, UpdateList updates,
                             PoolWord ctxOffset, bool async) {
   return connectionOps.load()->Commit(db, connection, mount, std::move(updates), ctxOffset, async);
}

int QudbDbAddCnx(QudbDb* db, char const* path, QudbCnx* connection) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   int const result = Add(db, ConnectionsOf(db), path, connection);
   // A failed add leaves the flag false, so AddMount then refuses the connection.
   connection->isInDatabase = result == QUDB_S_OK;
   return result;
}

QudbCnx* QudbDbRemoveCnx(QudbDb* db, char const* path) {
   DbLock const lock(db);
   ConnectionEntry* const entry = lock ? ConnectionsOf(db).Find(path) : nullptr;
   if (!entry) return nullptr;
   // The mounts go under the same hold of the lock as the connection, so no lookup finds a mount
   // whose connection has left.
   for (ConnectionEntry* mount : MountsOf(db).All()) {
      if (mount->connection == entry->connection) Erase(db, MountsOf(db), mount);
   }
   // Read first, because the offset lies in the entry that is deleted below.
   QudbCnx* const connection = ConnectionOf(db, entry);
   connection->isInDatabase = false;
   Erase(db, ConnectionsOf(db), entry);
   return connection;
}

int AddMount(QudbDb* db, char const* mountPoint, QudbCnx* connection) {
   if (!connection->isInDatabase) return QUDB_E_PIPE_BROKEN;
   // With a mount at "/a/b/", FindMount refuses "/a/b/" and "/a/b/c/", and FirstWithin refuses
   // "/a/".
   if (FindMount(db, mountPoint) || MountsOf(db).FirstWithin(mountPoint))
      return QUDB_E_ALREADY_SUBSCRIBED;
   return Add(db, MountsOf(db), mountPoint, connection);
}

void RemoveMount(QudbDb* db, char const* mountPoint, QudbCnx const* connection) {
   ConnectionEntry* const mount = MountsOf(db).Find(mountPoint);
   // The path may by now belong to another connection's mount, which has to stay.
   if (mount && ConnectionOf(db, mount) == connection) Erase(db, MountsOf(db), mount);
}

// Mounts don't nest, so nothing sorts between one and the paths below it.
ConnectionEntry* FindMount(QudbDb* db, char const* path) {
   auto const mounts = MountsOf(db);
   // With mounts "/a/" and "/c/", the path "/b/x/" yields "/a/", which isn't its prefix, so the
   // result is null.
   ConnectionEntry* const mount = mounts.AtOrBefore(path);
   return mount && StartsWith(path, mounts.PathOf(mount)) ? mount : nullptr;
}

void AnnounceSchema(QudbDb* db, char const* path) {
   for (ConnectionEntry* entry : ConnectionsOf(db).All()) {
      QudbCnx* const connection = ConnectionOf(db, entry);
      if (connection->role == QudbCnx::kPublisher)
         connectionOps.load()->SchemaAdded(db, connection, path);
   }
}

}

int Qudb_RemoveConnection(QudbDb* db, char const* connectionPath) {
   if (!connectionPath) return Qudb_Shutdown(db);
   PathBuffer buffer;
   char const* const path = QudbGetAbsPath("/", connectionPath, buffer);
   // QudbDbRemoveCnx has let go of the lock by now, as the table's Remove requires. A path that
   // isn't found is no error.
   if (QudbCnx* const connection = path ? QudbDbRemoveCnx(db, path) : nullptr)
      QudbCnxSafeRelease(connection, db);
   return PoolOf(db).IsBroken() ? QUDB_E_BAD_STATE : QUDB_S_OK;
}

int Qudb_Shutdown(QudbDb* db) {
   // The paths are copied because each removal takes the lock itself and deletes an entry. A
   // connection that leaves in the meantime is just not found.
   std::vector<std::string> paths;
   {
      DbLock const lock(db);
      if (!lock) return QUDB_E_BAD_STATE;
      auto const connections = ConnectionsOf(db);
      for (ConnectionEntry* entry : connections.All()) paths.push_back(connections.PathOf(entry));
   }
   for (std::string const& path : paths) {
      if (int const result = Qudb_RemoveConnection(db, path.c_str()); result < 0) return result;
   }
   return QUDB_S_OK;
}

int Qudb_GetPubConnection(QudbDb* db, char const* path, char* connectionPath) {
   DbLock const lock(db);
   // The connection's path is read under the lock, which keeps the connection in the database.
   // Null means either no lock or no mount, and the return value tells which.
   QudbCnx const* const connection = lock ? ConnectionOf(db, FindMount(db, path)) : nullptr;
   Join(connectionPath, connection ? connection->path : "");
   return !lock ? QUDB_E_BAD_STATE : connection ? QUDB_S_OK : QUDB_S_FALSE;
}
