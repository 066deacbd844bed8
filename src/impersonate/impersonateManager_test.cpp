#include <tavrik/impersonate/impersonateManager.h>

#include <unistd.h>

#include <gtest/gtest.h>

#include "app/session/testSession.h"
#include "main/logger/capturedLog.h"
#include "posix/user/authTokenHelperPosix.h"

namespace Tavrik::Impersonate {
namespace {

class ImpersonateTest : public testing::Test {
protected:
   void SetUp() override { Service::SetDefaultLogger(log.logger.Get()); }
   void TearDown() override { Shutdown(); }

   Service::CapturedLog log;
   Ref<Session> session = MakeRef<TestSession>();
};

TEST_F(ImpersonateTest, MustBeEnabledOnce) {
   EXPECT_FALSE(IsImpersonating());
   EXPECT_THROW(GetImpersonateManager(), NotInitializedException);
   Init();
   EXPECT_THROW(Init(), AlreadyInitializedException);
   Ref<ImpersonateManager> const manager(GetImpersonateManager());
   Shutdown();
   EXPECT_THROW(manager->StartSessionImpersonation(session.Get(), "ann", {}),
                NotInitializedException);
   EXPECT_EQ(log.Lines(),
             "error 'Test'] Impersonation not initialized\n"
             "error 'Test'] Impersonation not initialized\n");
}

TEST_F(ImpersonateTest, ASessionHasOneUserUntilItIsStopped) {
   Init();
   ImpersonateManager* const manager = GetImpersonateManager();
   manager->StartSessionImpersonation(session.Get(), "ann", {});
   EXPECT_THROW(manager->StartSessionImpersonation(session.Get(), "bob", {}),
                AlreadyExistsException);
   EXPECT_TRUE(manager->IsImpersonatingSession(session.Get()));
   manager->StopSessionImpersonation(session.Get());
   manager->StopSessionImpersonation(session.Get());
   EXPECT_FALSE(manager->IsImpersonatingSession(session.Get()));
   std::string const id = session->GetId();
   EXPECT_EQ(log.Lines(), "info 'Test'] Impersonating user ann in session " + id + "\n" +
                             "info 'Test'] Stopped impersonating in session " + id + "\n" +
                             "info 'Test'] Stopped impersonating in session " + id + "\n");

   session->SetObject("ImpersonationContext", MakeRef<TestSessionObject>().Get());
   EXPECT_THROW(manager->Impersonate(session.Get()), TypeMismatchException);
}

// Work for a session must run as its user, and nothing after it.
TEST_F(ImpersonateTest, AScopeActsAsTheSessionsUser) {
   if (getuid() != 0) GTEST_SKIP() << "needs root";
   Init();
   ImpersonateManager* const manager = GetImpersonateManager();
   EXPECT_FALSE(manager->Impersonate(session.Get()));
   EXPECT_THROW(ActAsSessionUser{session.Get()}, InvalidStateException);

   using Token = System::AuthTokenHelperPosix;
   for (auto const& [name, token] : std::initializer_list<std::pair<char const*, Ref<Token>>>{
           {"nobody", {}}, {"the token says who", MakeRef<Token>("nobody")}}) {
      SCOPED_TRACE(name);
      manager->StartSessionImpersonation(session.Get(), name, token);
      try {
         ActAsSessionUser const acting(session.Get());
         EXPECT_EQ(manager->GetCurrentUserName(), "nobody");
         throw 1;
      } catch (int) {
         EXPECT_EQ(manager->GetCurrentUserName(), "root");
      }
      manager->StopSessionImpersonation(session.Get());
   }
}

}
}
