#pragma once

#include <tavrik/lib/qudb/context.h>

// The database as a tree. A node's children are those of the schema; an array's elements are those
// with a tuple at or below them, as the context's transaction sees it. 0 is "found", 1 "none".
// Every `out` has room for QUDB_MAX_PATH bytes, and paths in it are relative to the current path.

// Who issued a command.
struct QudbCmdAuthInfo {
   char* authInfo;  // its connection's
   char* user;      // from the command's "user"
};

extern "C" {

// For a node with an array this is the placeholder, whose next sibling is the first element.
TAVRIK_API int Qudb_GetFirstChild(QudbCtx* ctx, char const* path, char* out);
// After an array's last element comes the parent's next child that has a tuple at or below it.
TAVRIK_API int Qudb_GetNextSibling(QudbCtx* ctx, char const* path, char* out);

// `arrayPath` ends in the placeholder, or in an element: then only those behind it count.
TAVRIK_API int Qudb_GetArraySize(QudbCtx* ctx, char const* arrayPath, int* count);
TAVRIK_API int Qudb_IsEmptyArray(QudbCtx* ctx, char const* arrayPath, Bool* empty);
// The path of an element that doesn't exist and that nobody else is given.
TAVRIK_API int Qudb_NewArrayIndex(QudbCtx* ctx, char const* arrayPath, char* out);

// Calls `fn` with the absolute path of every node at and below `path`, depth first, with the lock
// free. Placeholders and the branches that a ONEOF node doesn't select are left out. A negative
// result ends the walk and is returned.
typedef int (*QudbTraverseFn)(QudbCtx* ctx, char const* path, void* data);
TAVRIK_API int Qudb_Traverse(QudbCtx* ctx, char const* path, QudbTraverseFn fn, void* data,
                             Bool postOrder);

// Copies the tuples as they are, in one commit. Canonical paths; no transaction may be open.
TAVRIK_API int Qudb_CopyTree(QudbCtx* ctx, char const* srcPath, char const* dstPath);
// Write what the source reads as, defaults too: where the destination differs, or everywhere.
TAVRIK_API int QudbUtil_CopyTree(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                                 char const* dstPath);
TAVRIK_API int QudbUtil_ForceCopyTree(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                                      char const* dstPath);
// 0 when QudbUtil_CopyTree would have nothing to write, else 1.
TAVRIK_API int QudbUtil_IsCongruentSubset(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                                          char const* dstPath);
// Adds the set tuples to the open transaction of `dstCtx`, whose commit expects them to be new.
TAVRIK_API int QudbUtil_CopyTuples(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                                   char const* dstPath);

// For the message at the current path: the label of the chosen answer as a new text, or null.
TAVRIK_API int QudbUtil_GetMsgChoiceText(QudbCtx* ctx, char** text);

// "12" for a path through "##12_3". 1 for an element of no connection, QUDB_E_BAD_ARG for a path
// outside local arrays.
TAVRIK_API int Qudb_GetConnectionID(char const* path, char* out);
TAVRIK_API int Qudb_HasConnection(char const* path);
// The "tag" of that connection; read as a new text.
TAVRIK_API int Qudb_GetConnectionTag(QudbCtx* ctx, char const* path, char** tag);
TAVRIK_API int Qudb_SetConnectionTag(QudbCtx* ctx, char const* path, char const* tag);

// Copies from `pool`, or with null new texts. QUDB_S_NO_SCHEMA when the connection is gone.
TAVRIK_API int Qudb_GetCmdAuthInfo(QudbCtx* ctx, MemPool* pool, char const* cmdPath,
                                   QudbCmdAuthInfo* info);
// Makes `authInfo` the user of the command's connection.
TAVRIK_API int Qudb_SetCmdAuthInfo(QudbCtx* ctx, char const* cmdPath, QudbCmdAuthInfo const* info);
// 1 for a path through an array that has no tuples, or only some in local arrays; else 0.
TAVRIK_API int Qudb_IsValidCommandEntity(QudbCtx* ctx, char const* path);
}
