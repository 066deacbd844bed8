#include <string>
#include <vector>

#include <tavrik/lib/qudb/navigate.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/place.h"
#include "lib/qudb/database/commit.h"

using namespace Tavrik::Qudb;

namespace {

// From the paths below one root to those below another.
struct Mapping {
   int Resolve(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath, char const* dstPath) {
      int const result = Qudb_GetAbsPath(srcCtx, srcPath, srcRoot);
      return result < 0 ? result : Qudb_GetAbsPath(dstCtx, dstPath, dstRoot);
   }
   char const* Map(char const* path, char* out) const {
      return Join(out, dstRoot, path + std::strlen(srcRoot));
   }

   PathBuffer srcRoot;
   PathBuffer dstRoot;
};

// Hands what each node of the source reads as to a function of the destination.
class Mirror {
public:
   using Action = int (*)(QudbCtx* ctx, char const* path, char const* value);

   Mirror(QudbCtx* dstCtx, Action action) : _dstCtx(dstCtx), _action(action) {}

   // 1 as soon as the action gives that.
   int Run(QudbCtx* srcCtx, char const* srcPath, char const* dstPath) {
      if (int const result = _mapping.Resolve(srcCtx, _dstCtx, srcPath, dstPath); result < 0)
         return result;
      auto const visit = [](QudbCtx* ctx, char const* path, void* self) {
         return static_cast<Mirror*>(self)->Visit(ctx, path);
      };
      int const result = Qudb_Traverse(srcCtx, _mapping.srcRoot, visit, this, false);
      return _isEnded ? QUDB_S_FALSE : result;
   }

private:
   static uint32_t TypeOf(QudbCtx* ctx, char const* path) {
      DbLock const lock(ctx);
      SchemaNode const* const node = lock ? FindSchema(ctx->db, path) : nullptr;
      return node ? node->type : QUDB_TYPE_NODE;
   }

   int Visit(QudbCtx* srcCtx, char const* path) {
      uint32_t const type = TypeOf(srcCtx, path);
      if (type == QUDB_TYPE_NODE) return QUDB_S_OK;
      PathBuffer target;
      if (!_mapping.Map(path, target)) return QUDB_E_BAD_PATH;
      char* value;
      if (int const result = Qudb_AllocGet(srcCtx, nullptr, path, &value); result < 0)
         return result;
      Tavrik::Lib::HeapText const owner(value);
      int const result = _action(_dstCtx, target, !value && type == QUDB_TYPE_BINARY ? "" : value);
      _isEnded = result == QUDB_S_FALSE;
      return _isEnded ? QUDB_E_FAIL : result;  // only a failure ends the walk
   }

   QudbCtx* const _dstCtx;
   Action const _action;
   Mapping _mapping;
   bool _isEnded = false;
};

}

int Qudb_CopyTree(QudbCtx* ctx, char const* srcPath, char const* dstPath) {
   QudbDb* const db = ctx->db;
   DbLock lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   if (ctx->data->txnOpen) return QUDB_E_IN_TRANSACTION;
   Mapping mapping;
   if (QudbUtil_GetAbsPath("/", srcPath, mapping.srcRoot) < 0 ||
       QudbUtil_GetAbsPath("/", dstPath, mapping.dstRoot) < 0)
      return QUDB_E_BAD_PATH;

   auto const tuples = TuplesOf(db);
   UpdateList updates(PoolOf(db));
   for (Tuple const* tuple : tuples.Within(mapping.srcRoot)) {
      PathBuffer target;
      if (!mapping.Map(tuples.PathOf(tuple), target)) return QUDB_E_BAD_PATH;
      if (!updates.Append(tuple->isSet ? QUDB_OP_SET : QUDB_OP_UNSET, target,
                          NextSeq(tuples.Find(target)), PoolOf(db).Text(tuple->value)))
         return NoMemory(PoolOf(db));
   }
   return Commit(db, lock, std::move(updates), {.ctx = ctx});
}

int QudbUtil_CopyTree(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath, char const* dstPath) {
   auto const set = [](QudbCtx* ctx, char const* path, char const* value) {
      return Qudb_SetIfModified(ctx, path, value, nullptr);
   };
   return Mirror(dstCtx, set).Run(srcCtx, srcPath, dstPath);
}

int QudbUtil_ForceCopyTree(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                           char const* dstPath) {
   return Mirror(dstCtx, Qudb_Set).Run(srcCtx, srcPath, dstPath);
}

int QudbUtil_IsCongruentSubset(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                               char const* dstPath) {
   return Mirror(dstCtx, Qudb_TestEqual).Run(srcCtx, srcPath, dstPath);
}

// One lock after the other: two copies in opposite directions must not wait for each other.
int QudbUtil_CopyTuples(QudbCtx* srcCtx, QudbCtx* dstCtx, char const* srcPath,
                        char const* dstPath) {
   Mapping mapping;
   if (int const result = mapping.Resolve(srcCtx, dstCtx, srcPath, dstPath); result < 0)
      return result;
   std::vector<std::pair<std::string, std::string>> copies;
   {
      DbLock const lock(srcCtx);
      if (!lock) return QUDB_E_BAD_STATE;
      auto const tuples = TuplesOf(srcCtx->db);
      for (Tuple const* tuple : tuples.Within(mapping.srcRoot)) {
         if (!tuple->isSet) continue;
         PathBuffer target;
         if (!mapping.Map(tuples.PathOf(tuple), target)) return QUDB_E_BAD_PATH;
         copies.emplace_back(target, tuple->value ? PoolOf(srcCtx->db).Text(tuple->value) : "");
      }
   }
   DbLock const lock(dstCtx);
   if (!lock) return QUDB_E_BAD_STATE;
   if (!dstCtx->data->txnOpen) return QUDB_E_NOT_IN_TRANSACTION;
   for (auto const& [path, value] : copies) {
      Place place(dstCtx);
      place.MoveTo(path);
      if (int const result = place.SetAsNew(value.empty() ? nullptr : value.c_str()); result < 0)
         return result;
   }
   return QUDB_S_OK;
}
