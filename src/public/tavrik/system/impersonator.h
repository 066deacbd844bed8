#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/authToken.h>

namespace Tavrik::System {

// Lets single threads of a process that runs as the superuser act as other users of the host, with
// their groups. Work items and threads that such a thread starts act as the superuser. USER, HOME
// and SHELL are the whole process's: they name the user of the last call. Failures throw
// SystemException; so does a lack of descriptors, since some of the groups might be missing.
class TAVRIK_API Impersonator : public virtual Object {
public:
   // Becomes the token's user or, without a token, the named one. True. A failure leaves the thread
   // the user that it was.
   virtual bool Impersonate(std::string const& userName, AuthTokenHelper* token) = 0;
   // Becomes the superuser. True.
   virtual bool RevertToSelf() = 0;
   virtual std::string GetCurrentUserName() = 0;
};

// The calling thread acts as a user for a scope, and as the superuser after it. A thread that can't
// come back would do its next work as that user: the process ends instead.
class [[nodiscard]] ActAsUser {
public:
   ActAsUser(Ref<Impersonator> const& impersonator, std::string const& userName,
             AuthTokenHelper* token = nullptr)
      : _impersonator(impersonator) {
      _impersonator->Impersonate(userName, token);
   }
   ActAsUser(ActAsUser const&) = delete;
   ActAsUser& operator=(ActAsUser const&) = delete;
   ~ActAsUser() noexcept { _impersonator->RevertToSelf(); }

private:
   Ref<Impersonator> const _impersonator;
};

}
