/*
 * Wraps a database context for direct reads, where converting a value to int performs the read.
 */
#include <tavrik/qudb/context.h>

#include "lib/qudb/context/context.h"

QudbContext::QudbContext(QudbDb* db) {
   CheckQudbResult(Qudb_AllocCtxEx(db, 0, nullptr, &_ctx));
   // Owns the context while the name is set: if that throws, ~QudbContext doesn't run.
   Tavrik::Qudb::OwnedContext unnamed(_ctx);
   CheckQudbResult(
      Qudb_SetCtxParam(_ctx, QUDB_CTXPARAM_NAME, reinterpret_cast<uintptr_t>("(QudbContext)")));
   _ctx = unnamed.release();
}

QudbContext::~QudbContext() {
   Qudb_FreeCtx(_ctx);
}

QudbContext::ConstValue::ConstValue(QudbCtx* ctx, std::string path)
   : _ctx(ctx), _path(std::move(path)) {}

QudbContext::ConstValue::operator int() const {
   int value;
   if (int const result = Qudb_GetInt(_ctx, _path.c_str(), &value); result < 0)
      throw QudbGetError(result, _path);
   return value;
}
