#pragma once

#include <string>

#include <tavrik/functor.h>
#include <tavrik/lib/qudb/callback.h>
#include <tavrik/object.h>
#include <tavrik/qudb/error.h>
#include <tavrik/ref.h>

namespace Tavrik::Qudb {

// Calls functors when values change. Any thread that doesn't hold the database's lock.
//
// The functors of one context run one at a time, as work items and with no lock held: they may use
// the context in every way, and let go of it. What they throw is logged.
class TAVRIK_API CallbackCtx : public virtual Object {
public:
   // The list is borrowed for the call, and null without QUDB_CB_WANT_UPDATES.
   using UpdateFunctor = Functor<void, QudbUpdateInfo*>;

   // `flags` are the QUDB_CB_ ones. AlreadyExistsException when this text is registered already;
   // QudbError when the database refuses.
   virtual void RegisterCallback(std::string const& path, int flags,
                                 UpdateFunctor const& functor) = 0;
   // Doesn't wait for a call that is under way. An unknown path is ignored.
   virtual void UnregisterCallback(std::string const& path) = 0;
   // For a path through a local array, the connection that its element belongs to, or else the
   // empty string. QudbError for other paths.
   virtual std::string GetConnectionPath(std::string const& path) = 0;
};

// Keeps references to the database and the poll object. Throws QudbError.
TAVRIK_API void CreateCallbackCtxInt(QudbDb* db, IQudbPoll* poll, Ref<CallbackCtx>& out);

}
