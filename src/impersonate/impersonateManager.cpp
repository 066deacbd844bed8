#include <tavrik/impersonate/impersonateManager.h>

#include <tavrik/session.h>
#include <tavrik/system/impersonator.h>
#include <tavrik/system/systemFactory.h>

#include "main/lib/sharedRef.h"
#include "main/logger/defaultLogger.h"

namespace Tavrik::Impersonate {

using Service::HoldDefaultLogger;

// The user that a session stands for.
class ImpersonateSessionObject : public ObjectImpl, public virtual SessionObject {
public:
   ImpersonateSessionObject(std::string const& userName, Ref<System::AuthTokenHelper> const& token)
      : _userName(userName), _authToken(token) {}
   void SessionClosed() override {}
   void GetStats(PerfCounter::LwStatsBuilder& builder) override {}

   std::string const _userName;
   Ref<System::AuthTokenHelper> const _authToken;  // may be empty
};

static constexpr char kContextKey[] = "ImpersonationContext";

static Ref<SessionObject> FindContext(Session* session) {
   Ref<SessionObject> context;
   session->LookupObject(kContextKey, context);
   return context;
}

class ImpersonateManagerImpl : public ObjectImpl, public virtual ImpersonateManager {
public:
   ImpersonateManagerImpl() { System::GetSystemFactory()->CreateImpersonator(_impersonator); }

   void StartSessionImpersonation(Session* session, std::string const& userName,
                                  Ref<System::AuthTokenHelper> token) override {
      GetImpersonateManager();  // throws after Shutdown
      session->SetObject(kContextKey, MakeRef<ImpersonateSessionObject>(userName, token).Get());
      TAVRIK_LOG(HoldDefaultLogger(), info, "Impersonating user %1 in session %2", userName,
                 session->GetId());
   }

   void StopSessionImpersonation(Session* session) override {
      session->SetObject(kContextKey, nullptr);
      TAVRIK_LOG(HoldDefaultLogger(), info, "Stopped impersonating in session %1",
                 session->GetId());
   }

   bool IsImpersonatingSession(Session* session) override { return bool(FindContext(session)); }

   bool Impersonate(Session* session) override {
      Ref<SessionObject> const found = FindContext(session);
      if (!found) return false;
      auto const& context = *NarrowToType<ImpersonateSessionObject>(found.Get());
      return _impersonator->Impersonate(context._userName, context._authToken.Get());
   }

   bool RevertToSelf(Session*) override { return _impersonator->RevertToSelf(); }
   std::string GetCurrentUserName() override { return _impersonator->GetCurrentUserName(); }

private:
   Ref<System::Impersonator> _impersonator;
};

static SharedRef<ImpersonateManager>& Manager() {
   static auto& manager = *new SharedRef<ImpersonateManager>;
   return manager;
}

void Init() {
   if (IsImpersonating()) throw AlreadyInitializedException();
   Manager().Set(MakeRef<ImpersonateManagerImpl>());
}

void Shutdown() {
   Manager().Set({});
}

bool IsImpersonating() {
   return Manager().Borrow() != nullptr;
}

ImpersonateManager* GetImpersonateManager() {
   if (ImpersonateManager* manager = Manager().Borrow()) return manager;
   TAVRIK_LOG(HoldDefaultLogger(), error, "Impersonation not initialized");
   throw NotInitializedException();
}

}
