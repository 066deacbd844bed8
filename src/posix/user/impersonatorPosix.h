#pragma once

#include <tavrik/service/logger.h>
#include <tavrik/system/impersonator.h>

namespace Tavrik::System {

class ImpersonatorPosix : public ObjectImpl, public virtual Impersonator {
public:
   bool Impersonate(std::string const& userName, AuthTokenHelper* token) override;
   bool RevertToSelf() override;
   std::string GetCurrentUserName() override;

   // Whether the calling thread has become a user and not come back.
   static bool IsImpersonating();
   // RevertToSelf without a change to the process's variables.
   static void LeaveUser();
   // After somebody's work has ended as a user: it would hand that user on to the work that the
   // thread does next. Comes back and logs it.
   static void LeaveForgottenUser(Ref<Service::Logger> const& logger,
                                  std::string const& work) noexcept;

   // To be called before there are threads. Gives the superuser's process the variables that name
   // its user, where they are missing: a new name can move the environment while others read it, a
   // new value can't.
   static void PrepareEnvironment();
};

}
