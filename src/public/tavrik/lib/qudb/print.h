#pragma once

#include <cstdio>

#include <tavrik/lib/hst.h>
#include <tavrik/lib/qudb/context.h>

// A database's state, for diagnosis. What has no stream is logged as warnings. Any thread.
extern "C" {

// The schema or the values as an indented listing on standard output. Makes "/" the current path.
TAVRIK_API void Qudb_Print(QudbCtx* ctx, char const* path, Bool schemaMode);

TAVRIK_API void Qudb_PrintTuples(QudbCtx* ctx, char const* path);
TAVRIK_API void Qudb_PrintDbTuples(FILE* stream, char const* path, QudbDb* db);
// Follows the list's offsets into `pool`.
TAVRIK_API void Qudb_PrintUpdates(FILE* stream, QudbUpdateInfo const* updates, MemPool* pool);
// The mount points and their connections.
TAVRIK_API void Qudb_PrintDbSubscriptions(FILE* stream, QudbDb* db);

TAVRIK_API void Qudb_PrintDbCallbacks(QudbDb* db);
TAVRIK_API int QudbGetNumCallbacksOnCtx(QudbDb* db, QudbCtxData* ctxData);
TAVRIK_API int QudbGetNumDbCallbacks(QudbDb* db);

// For callers that hold the lock: the tree in which commits look for registrations, a part of it,
// and the registrations in one node's value.
TAVRIK_API void QudbDbGetCbTree(QudbDb* db, HSTAA* tree);
TAVRIK_API void QudbCbPrintTree(HST* tree);
TAVRIK_API void QudbCbPrintSubtree(HST* tree, HSTNode* node, int level);
TAVRIK_API void QudbCbPrintCbNodeList(HST* tree, PoolWord list);

// Sizes, contexts and their registrations: all, or those with pending changes.
TAVRIK_API void Qudb_PrintDbStats(QudbDb* db, Bool all);
}
