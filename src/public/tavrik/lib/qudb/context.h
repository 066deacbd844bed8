#pragma once

#include <tavrik/lib/qudb/db.h>

// A context is one client's way into a database: it has a current path, to which all paths are
// relative, a user, callbacks (callback.h) and at most one transaction. One thread at a time uses
// it. Paths are followed through cross references. Failures are logged as warnings.

// The context's user holds the database's lock already; reads aren't authorized.
enum : uint32_t { QUDB_CTX_NOLOCK = 1 };

enum : int {
   QUDB_CTXPARAM_UPDATE_CB = 1,      // a QudbUpdateFn
   QUDB_CTXPARAM_CLIENT_DATA = 2,    // the first argument of both callbacks
   QUDB_CTXPARAM_IGNORE_OWN = 3,     // 1: the context doesn't hear of its own commits
   QUDB_CTXPARAM_WAIT_FN = 4,        // a QudbWaitFn
   QUDB_CTXPARAM_NAME = 5,           // a text, which is copied
   QUDB_CTXPARAM_NO_AUTH = 6,        // 1: the security policy isn't asked
   QUDB_CTXPARAM_COMPLETION_CB = 7,  // a QudbCompletionFn; can't be read back
};

// What Qudb_CloneCtx copies besides the flags.
enum : uint32_t {
   QUDB_CLONE_USER = 1,
   QUDB_CLONE_PARAMS = 2,  // 1, 2, 3, 4 and 6
   QUDB_CLONE_PATH = 4,
   QUDB_CLONE_POLL = 8,  // the wait function, and a registration with the same poll object
};

// `updates` is the engine's, and lives until the function returns. Neither function may throw.
typedef void (*QudbUpdateFn)(uintptr_t clientData, uintptr_t callbackData, QudbUpdateInfo* updates);
typedef void (*QudbCompletionFn)(uintptr_t clientData, uintptr_t callbackData, uint32_t cookie,
                                 int result);
// Blocks until the context is woken or the time is up, and lowers `remaining` by what has passed.
typedef int (*QudbWaitFn)(uint32_t* remaining);

// What belongs to one process.
struct QudbCtx {
   QudbDb* db;
   QudbUpdateFn updateFn;
   QudbCompletionFn completionFn;
   uintptr_t clientData;
   QudbWaitFn waitFn;
   Bool ownsHandle;  // it came from the database's pool and goes with the context
   QudbCtxData* data;
};

extern "C" {

// A context holds a reference to its database. `user` may be null.
TAVRIK_API int Qudb_AllocCtxEx(QudbDb* db, uint32_t flags, char const* user, QudbCtx** ctx);
TAVRIK_API int Qudb_AllocCtx(QudbDb* db, QudbCtx** ctx);
TAVRIK_API int Qudb_AllocCtx_Secure(QudbDb* db, char const* user, QudbCtx** ctx);
TAVRIK_API int Qudb_CloneCtx(QudbCtx* ctx, uint32_t what, QudbCtx** copy);
// Any thread, also from a callback. Doesn't wait: a callback that is running runs to its end, no
// other follows, and the context goes then. Null is allowed.
TAVRIK_API void Qudb_FreeCtx(QudbCtx* ctx);

// Fills a handle for the data at the offset; with 0 Qudb_CreateCtxData comes next. Of several
// handles for one context only one is freed.
TAVRIK_API void Qudb_InitCtxInterface(QudbCtx* ctx, QudbDb* db, PoolWord dataOffset,
                                      QudbUpdateFn updateFn, uintptr_t clientData, Bool ownsHandle);
TAVRIK_API int Qudb_CreateCtxData(QudbCtx* ctx, uint32_t flags, char const* user);
// In a map, the context stays from then on until it is freed, also when its process has ended.
TAVRIK_API PoolWord Qudb_GetCtxDataHandle(QudbCtx* ctx);

TAVRIK_API QudbDb* Qudb_GetDb(QudbCtx* ctx);
TAVRIK_API int Qudb_SetCtxParam(QudbCtx* ctx, int id, uintptr_t value);
TAVRIK_API int Qudb_GetCtxParam(QudbCtx* ctx, int id, uintptr_t* value);
// A copy from `pool`, or with null a new text. Without a user `copy` isn't written.
TAVRIK_API int Qudb_GetUser(QudbCtx* ctx, MemPool* pool, char** copy);
TAVRIK_API void Qudb_SetDebugLevel(QudbCtx* ctx, int level);
TAVRIK_API void Qudb_SetDebugFunction(QudbCtx* ctx, void (*fn)());

// Paths. Every `out` has room for QUDB_MAX_PATH bytes.

// The path needs a schema node; a context starts at "/".
TAVRIK_API int Qudb_SetCurrentPath(QudbCtx* ctx, char const* path);
TAVRIK_API int Qudb_GetCurrentPath(QudbCtx* ctx, char* out);
TAVRIK_API int Qudb_GetAbsPath(QudbCtx* ctx, char const* path, char* out);
// Both results are relative to the current path.
TAVRIK_API int Qudb_GetRelPath(QudbCtx* ctx, char const* absPath, char* out);
TAVRIK_API int Qudb_GetParent(QudbCtx* ctx, char const* path, char* out);
// 0 when the path has a schema node, else 1.
TAVRIK_API int Qudb_IsValidSchemaPath(QudbCtx* ctx, char const* path);
// True when `path` ends in '/' and is an instance of `schemaPath`. `ctx` may be null.
TAVRIK_API Bool Qudb_CheckPath(QudbCtx* ctx, char const* path, char const* schemaPath);
// True when `path` is empty or ends in '/', has a schema node and, as a cross reference, is set.
TAVRIK_API Bool Qudb_IsValidPath(QudbCtx* ctx, char const* path);

// Transactions. They block nobody: a commit gives QUDB_E_STALE when another has changed a path that
// this one read or wrote, and the caller starts again. One that only reads is never checked. Any
// end closes the transaction; a call that fails inside it doesn't.
//
// Of mounted paths one change can escape that: an element that is removed at its owner and made
// anew while the commit is on its way. Where this matters, name elements with Qudb_NewArrayIndex,
// which gives no name twice. The same goes for a database in the middle of a chain that meanwhile
// mounts something else at the path.

TAVRIK_API int Qudb_BeginTransaction(QudbCtx* ctx);
// Without a transaction: QUDB_E_NOT_IN_TRANSACTION for a commit, 1 for an abort.
TAVRIK_API int Qudb_EndTransaction(QudbCtx* ctx, Bool commit);
// Doesn't wait for a peer; completion callbacks get the cookie and the result. Commits that are
// unanswered when their connection fails get none: watch its "lastError".
TAVRIK_API int Qudb_EndTransactionAsync(QudbCtx* ctx, Bool commit, uint32_t cookie);
// 0 while one is open, else 1.
TAVRIK_API int Qudb_InTransaction(QudbCtx* ctx);

// Reading: 0 for a value that is set, 1 for a default.

// With the size 0 nothing is copied.
TAVRIK_API int Qudb_Get(QudbCtx* ctx, char const* path, char* buffer, int size);
// A copy from `pool`, or with null a new text; null when there is no value.
TAVRIK_API int Qudb_AllocGet(QudbCtx* ctx, MemPool* pool, char const* path, char** copy);

// These give 0 for a default too. An int takes -2^31 to 2^32-1.
TAVRIK_API int Qudb_GetInt64(QudbCtx* ctx, char const* path, int64_t* value);
TAVRIK_API int Qudb_GetInt(QudbCtx* ctx, char const* path, int* value);
TAVRIK_API int Qudb_GetBool(QudbCtx* ctx, char const* path, Bool* value);
// `size` is the buffer's, then the value's, also with QUDB_E_BUFFER_TOO_SMALL.
TAVRIK_API int Qudb_GetBinary(QudbCtx* ctx, char const* path, void* buffer, int* size);

// 0 when set, else 1. An element is set when anything at or below it is known.
TAVRIK_API int Qudb_IsSet(QudbCtx* ctx, char const* path);
// 0 when the path reads as `value`, else 1.
TAVRIK_API int Qudb_TestEqual(QudbCtx* ctx, char const* path, char const* value);

// Writing. Outside a transaction each call commits by itself, and then a path that isn't mounted is
// never stale. All that one commit has read and written must have one owner, else it gives
// QUDB_E_DISTRIBUTED_COMMIT: resolve a local cross reference into a mount first, with
// Qudb_GetAbsPath.

// Another value for a ONEOF node unsets the old branch.
TAVRIK_API int Qudb_Set(QudbCtx* ctx, char const* path, char const* value);
TAVRIK_API int Qudb_SetAsync(QudbCtx* ctx, char const* path, char const* value);
TAVRIK_API int Qudb_SetInt(QudbCtx* ctx, char const* path, int value);
TAVRIK_API int Qudb_SetInt64(QudbCtx* ctx, char const* path, int64_t value);
TAVRIK_API int Qudb_SetBool(QudbCtx* ctx, char const* path, Bool value);
TAVRIK_API int Qudb_SetBinary(QudbCtx* ctx, char const* path, void const* bytes, int length);
// Only when the path reads as something else. `modified` may be null.
TAVRIK_API int Qudb_SetIfModified(QudbCtx* ctx, char const* path, char const* value,
                                  Bool* modified);
TAVRIK_API int Qudb_SetIntIfModified(QudbCtx* ctx, char const* path, int value, Bool* modified);
TAVRIK_API int Qudb_SetBoolIfModified(QudbCtx* ctx, char const* path, Bool value, Bool* modified);

// The path and all below it.
TAVRIK_API int Qudb_Unset(QudbCtx* ctx, char const* path);
// Removes an element of a local array from this database only, and without `force` only one that
// belongs to a connection.
TAVRIK_API int Qudb_LocalArrayUnset(QudbCtx* ctx, char const* path, Bool force);

// Calls the context's wait function until the path reads as `value` (without `untilEqual`: as
// something else) and gives 0, or until the time is up and gives 1. QUDB_E_PIPE_BROKEN when the
// path is mounted and its connection fails.
TAVRIK_API int Qudb_WaitForChange(QudbCtx* ctx, char const* path, char const* value,
                                  Bool untilEqual, uint32_t timeout);

// The security policy's answer; 0 when it needn't be asked. `tuple` may be null.
TAVRIK_API int QudbAuthorize(QudbCtx* ctx, QudbTuple* tuple, char const* path, int op,
                             char const* value);
TAVRIK_API int QudbAuthorizeTrans(QudbCtx* ctx, QudbUpdateInfo* updates);
// Whether the context may do `op` with the value that the path has now.
TAVRIK_API int Qudb_CheckAccess(QudbCtx* ctx, char const* path, int op);
}
