#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/authToken.h>

namespace Tavrik {
class Session;
}

// Lets a service act as the users of its clients' sessions.
namespace Tavrik::Impersonate {

// A session is told once whose user it stands for; each piece of work for it then runs in the scope
// of an ActAsSessionUser. Identities belong to the calling thread, as System::Impersonator says.
class TAVRIK_API ImpersonateManager : public virtual Object {
public:
   // Remembers the user in the session until it closes. Without a token the user database is asked
   // at each switch. AlreadyExistsException when the session has a user; InvalidStateException,
   // here and below, when it is closed.
   virtual void StartSessionImpersonation(Session* session, std::string const& userName,
                                          Ref<System::AuthTokenHelper> token) = 0;
   virtual void StopSessionImpersonation(Session* session) = 0;
   virtual bool IsImpersonatingSession(Session* session) = 0;

   // Turns the calling thread into the session's user. False when the session has none: the thread
   // then stays what it is. Failures throw SystemException.
   virtual bool Impersonate(Session* session) = 0;
   // Turns the calling thread into the superuser, whatever the session. True.
   virtual bool RevertToSelf(Session* session) = 0;
   virtual std::string GetCurrentUserName() = 0;
};

// For the application's start and end. Init throws AlreadyInitializedException the second time.
TAVRIK_API void Init();
TAVRIK_API void Shutdown();

// Borrowed. Throws NotInitializedException, and logs that, unless impersonation is enabled.
TAVRIK_API ImpersonateManager* GetImpersonateManager();
// Whether impersonation is enabled.
TAVRIK_API bool IsImpersonating();

// The calling thread acts as the session's user for a scope, and as the superuser after it. A
// session without a user is an InvalidStateException: its work must not run as the superuser. A
// thread that can't come back would do its next work as that user: the process ends instead.
class [[nodiscard]] ActAsSessionUser {
public:
   explicit ActAsSessionUser(Session* session)
      : _manager(GetImpersonateManager()), _session(session) {
      if (!_manager->Impersonate(session)) throw InvalidStateException();
   }
   ActAsSessionUser(ActAsSessionUser const&) = delete;
   ActAsSessionUser& operator=(ActAsSessionUser const&) = delete;
   ~ActAsSessionUser() noexcept { _manager->RevertToSelf(_session); }

private:
   Ref<ImpersonateManager> const _manager;
   Session* const _session;
};

}
