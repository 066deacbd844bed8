/*
 * Keeps a context's current path and answers questions about paths relative to it, under the
 * database's lock wherever a context is involved. Where cross references matter, Place::Resolve
 * makes the path absolute and follows them, while Qudb_GetRelPath and Qudb_GetParent work on the
 * text alone. The current path is stored as resolved, so it goes on naming the same place when a
 * reference on the way gets another target.
 */
#include "lib/qudb/context/place.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

int SetCurrentPath(QudbCtx* ctx, char const* path) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Place place(ctx);
   if (int const result = place.Resolve(path); result < 0) return result;
   if (!place.Schema()) return QUDB_E_NO_SCHEMA;
   Join(ctx->data->currentPath, place.Path());
   return QUDB_S_OK;
}

}

// The warning waits until the helper has returned and its hold of the lock has ended.
int Qudb_SetCurrentPath(QudbCtx* ctx, char const* path) {
   int const result = SetCurrentPath(ctx, path);
   if (result < 0) {
      CallDebugFunction(ctx->db, 1);
      Warning("Qudb_SetCurrentPath Failed: %s (%s)\n", *Logged(path), Qudb_GetErrorText(result));
   }
   return result;
}

int Qudb_GetCurrentPath(QudbCtx* ctx, char* out) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Join(out, ctx->data->currentPath);
   return QUDB_S_OK;
}

int Qudb_GetAbsPath(QudbCtx* ctx, char const* path, char* out) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Place place(ctx);
   int const result = place.Resolve(path);
   if (result >= 0) Join(out, place.Path());
   return result;
}

int Qudb_GetRelPath(QudbCtx* ctx, char const* absPath, char* out) {
   DbLock const lock(ctx);
   return lock ? QudbUtil_GetRelPath(absPath, ctx->data->currentPath, out) : QUDB_E_BAD_STATE;
}

int Qudb_GetParent(QudbCtx* ctx, char const* path, char* out) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   char const* const current = ctx->data->currentPath;
   PathBuffer buffer;
   return QudbUtil_GetRelPath(QudbGetParentPath(QudbGetAbsPath(current, path, buffer), buffer),
                              current, out);
}

int Qudb_IsValidSchemaPath(QudbCtx* ctx, char const* path) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Place place(ctx);
   // An absolute path is looked up as it stands; only a relative one has its cross references
   // followed.
   int const result = QudbIsPrefix("/", path) ? place.Locate(path) : place.Resolve(path);
   return result < 0 ? result : place.Schema() ? QUDB_S_OK : QUDB_S_FALSE;
}

Bool Qudb_CheckPath(QudbCtx* ctx, char const* path, char const* schemaPath) {
   // With a context the empty path means the current one; otherwise a path must end in a slash.
   bool const isCurrent = ctx && path && !*path;
   if ((!isCurrent && !QudbIsSuffix("/", path)) || !QudbIsSuffix("/", schemaPath)) return false;
   PathBuffer buffer;
   if (ctx && Qudb_GetAbsPath(ctx, path, buffer) < 0) return false;
   // Elements compare by their place in the schema: /car/#7/x/ matches /car/#/x/.
   return QudbStrEqual(QudbGetSchemaPath(ctx ? buffer : path, buffer), schemaPath);
}

Bool Qudb_IsValidPath(QudbCtx* ctx, char const* path) {
   if (!path || (*path && !QudbIsSuffix("/", path))) return false;
   DbLock const lock(ctx);
   Place place(ctx);
   if (!lock || place.Resolve(path) < 0 || !place.Schema()) return false;
   // Resolve stops at a reference that ends the path, unless its target is static, so it is the
   // reference itself that must be set.
   return place.Schema()->type != QUDB_TYPE_XREF || Qudb_IsSet(ctx, place.Path()) == QUDB_S_OK;
}
