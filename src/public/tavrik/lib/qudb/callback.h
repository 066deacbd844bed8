#pragma once

#include <tavrik/lib/qudb/context.h>

// Hearing of changes. A commit only notes them and wakes the context; Qudb_ProcessCallbacks then
// calls the context's functions (QUDB_CTXPARAM_…_CB), with the database's lock free. The callbacks
// of one context never overlap. Unsets inside local arrays aren't reported.

struct IQudbPoll;

enum : uint32_t {
   // Also for changes below the path.
   QUDB_CB_SUBTREE = 1,
   // With the changed paths, each once with its latest state: one call for each instance of the
   // registered path. Else the list is null.
   QUDB_CB_WANT_UPDATES = 2,
   // Held back during Qudb_SuppressCallbacks.
   QUDB_CB_SUPPRESSIBLE = 4,
};

extern "C" {

// A placeholder in the path watches every element.
TAVRIK_API int Qudb_RegisterCallback(QudbCtx* ctx, char const* path, uint32_t flags,
                                     uintptr_t clientData);
// For the cookie and result of the commits that change the path, failed asynchronous ones too.
TAVRIK_API int Qudb_RegisterCompletionCallback(QudbCtx* ctx, char const* path, uint32_t flags,
                                               uintptr_t clientData);
// 1 when there is no such registration.
TAVRIK_API int Qudb_UnregisterCallback(QudbCtx* ctx, char const* path, uintptr_t clientData);
TAVRIK_API int Qudb_UnregisterCompletionCallback(QudbCtx* ctx, char const* path,
                                                 uintptr_t clientData);

// Calls with true and false nest.
TAVRIK_API void Qudb_SuppressCallbacks(QudbCtx* ctx, Bool on);

// Delivers what is pending and returns 1, or 0 when the context has been freed meanwhile. Callbacks
// may call it. While another thread is delivering, it leaves the work to that one.
TAVRIK_API int Qudb_ProcessCallbacks(QudbCtx* ctx);

// Has the poll object's threads call Qudb_ProcessCallbacks when something is pending. Replaces an
// earlier registration.
TAVRIK_API int Qudb_PollRegister(QudbCtx* ctx, IQudbPoll* poll);
// Has them call `fn` instead, and not again before Qudb_ProcessCallbacks has run. A call that is
// under way can come after the registration has ended: `data` should be an id, not an address.
TAVRIK_API int Qudb_PollRegisterEx(QudbCtx* ctx, IQudbPoll* poll, void (*fn)(void* data),
                                   void* data);
TAVRIK_API void Qudb_PollUnregister(QudbCtx* ctx);
// With a reference for the caller, or null.
TAVRIK_API IQudbPoll* Qudb_PollGetRegistered(QudbCtx* ctx);
}
