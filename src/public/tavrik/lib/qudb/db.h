#pragma once

#include <tavrik/lib/qudb/schema.h>

// A hierarchical database: typed values under paths, on the heap or in memory that processes share.
// Values are read and written through contexts (context.h). docs/database.md has the whole picture.
//
// Any thread. Once a process has died with a shared database's lock, every call on that database
// gives QUDB_E_BAD_STATE; contexts and handles can still be freed.

struct QudbCnx;
struct QudbCtx;
struct QudbCtxData;
struct QudbDbData;

enum : int { QUDB_OP_GET = 0, QUDB_OP_SET = 1, QUDB_OP_UNSET = 2 };

// What the database knows of one path. It stays, not set, when a plain path is unset.
struct QudbTuple {
   PoolWord value;  // 0 for none and for the empty text
   uint64_t seq;    // counts the changes
   Bool isSet;
   uint16_t stampHigh;        // the engine's own, like stampLow
   uint32_t securitySlot[2];  // the security policy's; zero at first
   uint32_t stampLow;
};

// One update in the list of a commit or a callback. The offsets are the links; the engine fills the
// pointers for whoever receives a list from it. In a list that it is given, an update without a
// pathOffset is taken by its pointers.
struct QudbUpdateInfo {
   QudbUpdateInfo* next;
   int32_t action;   // QUDB_OP_…
   Bool isLocal;     // an unset that never goes to a peer
   Bool testAndSet;  // the transaction read the path before it changed it
   char const* path;
   char const* value;
   PoolWord nextOffset;
   PoolWord pathOffset;
   PoolWord valueOffset;
   uint64_t seq;  // what the tuple will carry
   int8_t skip;   // not applied to this database's values
   int32_t asyncResult;
   uint32_t asyncCookie;
};

// The application's judge of who may read and write what. Its answers: 0 allows, a negative code
// refuses with that code. Both questions are asked under the database's lock. `user` is the
// context's, or null; `authSlot` and `tupleSlot` are two words that the policy may keep with the
// context and with the tuple, the latter null for a path without tuple.
struct QudbSecPolicy {
   void (*AddRef)(QudbSecPolicy* policy);
   void (*Release)(QudbSecPolicy* policy);
   // With true before the lock is taken, with false after it was released.
   void (*LockNotify)(QudbSecPolicy* policy, Bool locking);
   int (*Authorize)(QudbSecPolicy* policy, char const* user, char const* path, int op,
                    char const* value, uint32_t* authSlot, uint32_t* tupleSlot);
   // Once for a commit. The answer 1, or a null here, leaves it to Authorize, update by update.
   int (*AuthorizeTrans)(QudbSecPolicy* policy, char const* user, uint32_t* authSlot,
                         QudbUpdateInfo* updates);
};

// One attachment to a database, in one process. It must outlive its contexts and their deliveries:
// before a handle of the caller's own or its map goes, the poll objects' calls must have returned.
struct QudbDb {
   MemPool pool;
   QudbSecPolicy* secPolicy;
   Bool
      ownsHandle;  // it came from the pool, and goes when the last reference is dropped through it
   int32_t addrSpaceId;  // differs for each attachment
   QudbDbData* data;
   void (*debugFn)();
};

extern "C" {

// A new database with one reference. With a name, which is a directory, it can be shared.
TAVRIK_API int Qudb_AllocDb(QudbDb** db);
TAVRIK_API int Qudb_AllocDbEx(MemPool* pool, char const* name, QudbDb** db);

// Both return the new count. The last reference takes the database along.
TAVRIK_API int Qudb_AddRefDb(QudbDb* db);
TAVRIK_API int Qudb_ReleaseDb(QudbDb* db);

// Fills a handle. With the offset of existing data it takes a reference; with 0 Qudb_CreateDbData
// comes next, which takes none.
TAVRIK_API void Qudb_InitDbInterface(QudbDb* db, MemPool* pool, QudbSecPolicy* policy,
                                     PoolWord dataOffset, Bool ownsHandle);
TAVRIK_API int Qudb_CreateDbData(QudbDb* db, char const* name);
TAVRIK_API PoolWord Qudb_GetDbDataHandle(QudbDb* db);
TAVRIK_API void Qudb_SetNewAddrSpaceId(QudbDb* db);
// Drops the handle's policy and one reference.
TAVRIK_API void Qudb_DestroyDbInterface(QudbDb* db);

// Removes one connection, or with null all. 0 also when there is none. Not under the lock.
TAVRIK_API int Qudb_RemoveConnection(QudbDb* db, char const* connectionPath);
// Removes all connections; the database stays.
TAVRIK_API int Qudb_Shutdown(QudbDb* db);
// The path of the connection through which `path` is mounted; else 1 and the empty text.
TAVRIK_API int Qudb_GetPubConnection(QudbDb* db, char const* path, char* connectionPath);

// Once for a handle; a second policy, or a null one, ends the process.
TAVRIK_API int Qudb_SetSecPolicy(QudbDb* db, QudbSecPolicy* policy);
TAVRIK_API QudbSecPolicy* Qudb_GetSecPolicy(QudbDb* db);

// With 1, as at first, a commit of mounted paths waits for the peer's answer; else it doesn't.
TAVRIK_API void Qudb_SetSynchronicity(QudbDb* db, int value);
TAVRIK_API int Qudb_GetSynchronicity(QudbDb* db);

// The handle's function is called before a failure is logged: from level 1 on that of
// Qudb_SetCurrentPath, from level 2 on those of reads and writes too.
TAVRIK_API void QudbDbSetDebugLevel(QudbDb* db, int level);
TAVRIK_API void QudbDbSetDebugFunction(QudbDb* db, void (*fn)());

// Recursive. Unlock only after a result of 0. Who holds the lock can't commit mounted paths
// (QUDB_E_NOT_LOCAL).
TAVRIK_API int QudbDbLock(QudbDb* db);
TAVRIK_API void QudbDbUnlock(QudbDb* db);

// How many tuples, or schema nodes, there are at and below `path`.
TAVRIK_API int Qudb_GetDbNodeCount(QudbDb* db, char const* path, Bool schemaTree);

// The gate of every change: checks the list against sequence numbers, schema and policy, then
// applies all of it or nothing, here or at the peer whose paths these are. `ctx` commits, `from` is
// the connection on which the list arrived; both may be null, and so may `committedLocally`. The
// list stays the caller's.
TAVRIK_API int QudbDbCommitUpdates(QudbDb* db, QudbUpdateInfo* updates, QudbCtx* ctx, QudbCnx* from,
                                   Bool async, Bool* committedLocally);
// Applies all or nothing, unchecked, and queues the callbacks. `ctxOffset` is the data handle of
// the context whose changes these are, or 0.
TAVRIK_API int QudbDbCommitUpdatesLocally(QudbDb* db, QudbUpdateInfo* updates, PoolWord ctxOffset);
// Only queues the callbacks.
TAVRIK_API int QudbDbQueueCallbacks(QudbDb* db, QudbUpdateInfo* updates, PoolWord ctxOffset);

// For callers that hold the lock; no checks and no callbacks.
// One update; 1 for a GET. Unsetting an element removes its subtree. An unset with the number 0
// gives the subtree's set tuples that number and removes the others.
TAVRIK_API int QudbDbExec(QudbDb* db, int op, char const* path, uint64_t seq, char const* value);
TAVRIK_API void QudbDbRemoveSubtree(QudbDb* db, char const* path);
// Wakes the context, if it has a poll registration.
TAVRIK_API void QudbDbSignalCallbacks(QudbDb* db, QudbCtxData* ctxData);
}
