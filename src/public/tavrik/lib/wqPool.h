#pragma once

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/qudbPoll.h>

// Lets any process that maps a pool have a function run in the process that registered it. All
// registrations of one address space with one poll object share a descriptor: in a pool with a
// name, a FIFO in the directory of that name. A pool without one works within a process only.
// Any thread. Results are those of the database.

struct WQPoolData;
// Lies in the memory pool: other processes reach it by its offset.
struct WQPoolRegistration;

struct WQPool {
   MemPool pool;
   uint32_t ownsDescriptor;  // freeing the pool frees the descriptor too
   int32_t addrSpaceId;      // differs for each attachment; -1 until the owner sets it
   WQPoolData* data;
};

extern "C" {

// `name` may be null. QUDB_E_NO_MEMORY, or QUDB_E_BAD_ARG for a name above 200 characters.
TAVRIK_API int WQPool_AllocPool(MemPool* pool, char const* name, WQPool** wqp);
// The same for a descriptor of the caller's own.
TAVRIK_API int WQPool_CreatePoolData(WQPool* wqp, char const* name);
// While there are registrations the data stay: until a later call, or until the last registration
// ends during a callback. Null is allowed.
TAVRIK_API void WQPool_FreePool(WQPool* wqp);

// QUDB_E_BAD_POINTER without `poll` or `fn`; QUDB_E_NO_MEMORY; QUDB_E_FAIL without a descriptor;
// or the poll object's refusal.
TAVRIK_API int WQPool_Register(WQPool* wqp, IQudbPoll* poll, QudbPollFn fn, void* data,
                               WQPoolRegistration** registration);
// Doesn't wait: a call of `fn` that is under way or just about to begin still happens, so `data`
// should be a number that `fn` looks up. QUDB_E_WRONG_PROCESS in another address space.
TAVRIK_API int WQPool_Unregister(WQPool* wqp, WQPoolRegistration* registration);
// Has `fn` run soon, without any lock, once for all wake-ups until then. The caller sees to it that
// the registration doesn't end meanwhile. QUDB_E_FAIL when there is no descriptor to reach another
// process, and while the poll object refuses: a wake-up from its own process asks it again.
TAVRIK_API int WQPool_WakeUp(WQPool* wqp, WQPoolRegistration* registration);
// With a new reference. QUDB_E_WRONG_PROCESS in another address space.
TAVRIK_API int WQPool_GetPoll(WQPool* wqp, WQPoolRegistration* registration, IQudbPoll** poll);
}
