/*
 * Blocks a context until the value at a path equals a given one, or no longer does, by testing and
 * calling the context's wait function in turn. Waiting puts the context on the database's list of
 * waiters before the first test; otherwise a commit between test and wait could go unnoticed. For
 * a path under a connection, HasFailed ends the wait early.
 */
#include <cstdlib>

#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/database/tuples.h"

using namespace Tavrik::Qudb;

namespace {

// Has every commit wake the context.
class Waiting {
public:
   // Waits may nest: the count puts the context into the list at the first and takes it out after
   // the last.
   explicit Waiting(QudbCtx* ctx) : _ctx(ctx) {
      DbLock const lock(ctx);
      if (lock && ctx->data->waiting++ == 0)
         ctx->data->nextWaiter =
            std::exchange(ctx->db->data->waiters, PoolOf(ctx->db).OffsetOf(ctx->data));
   }
   ~Waiting() {
      DbLock const lock(_ctx);
      if (lock && --_ctx->data->waiting == 0) RemoveWaiter(_ctx->db, *_ctx->data);
   }
   Waiting(Waiting const&) = delete;

private:
   QudbCtx* const _ctx;
};

// Looks at the tuples themselves: neither a transaction nor a policy must hide a failure.
bool HasFailed(QudbCtx* ctx, char const* connectionPath) {
   DbLock const lock(ctx);
   auto const tuples = TuplesOf(ctx->db);
   if (!lock || !tuples.FirstWithin(connectionPath)) return true;
   PathBuffer path;
   Tuple const* const error =
      Join(path, connectionPath, "lastError/") ? tuples.Find(path) : nullptr;
   // The number is stored as text: "-5" is a failure, "0" is not.
   return error && error->isSet && error->value &&
          std::atoll(PoolOf(ctx->db).Text(error->value)) < 0;
}

}

// `waiter` must be in the list, as the search has no other end.
void Tavrik::Qudb::RemoveWaiter(QudbDb* db, QudbCtxData const& waiter) {
   PoolWord* link = &db->data->waiters;
   while (*link != PoolOf(db).OffsetOf(&waiter))
      link = &PoolOf(db).NonNullAt<QudbCtxData>(*link)->nextWaiter;
   *link = waiter.nextWaiter;
}

int Qudb_WaitForChange(QudbCtx* ctx, char const* givenPath, char const* value, Bool untilEqual,
                       uint32_t timeout) {
   QudbWaitFn const wait = ctx->waitFn;
   if (!wait) return QUDB_E_NO_CALLBACK;
   PathBuffer path, connection;
   if (int const result = Qudb_GetCurrentPath(ctx, path); result < 0) return result;
   if (QudbUtil_GetAbsPath(path, givenPath, path) < 0) return QUDB_E_BAD_PATH;
   bool const isMounted = Qudb_GetPubConnection(ctx->db, path, connection) == QUDB_S_OK;

   CurrentPathGuard const currentPath(ctx);
   Waiting const waiting(ctx);
   do {
      int const result = Qudb_TestEqual(ctx, path, value);
      if (result < 0) return result;
      // When waiting for a difference, an unequal value gives false == false and ends the wait.
      if ((result == QUDB_S_OK) == untilEqual) return QUDB_S_OK;
      // The loop goes by what this leaves in `timeout`. Even a timeout of 0 gets one test.
      wait(&timeout);
      if (isMounted && HasFailed(ctx, connection)) return QUDB_E_PIPE_BROKEN;
   } while (timeout > 0);
   return QUDB_S_FALSE;
}
