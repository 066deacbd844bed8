#include <dlfcn.h>

#include <filesystem>

#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/system/authToken.h>

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"
#include "posix/user/testPam.h"

namespace Tavrik::System {
namespace {

TestPam& LoadTestPam() {
   auto const programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
   void* const library = dlopen((programs / "libtest_pam.so").c_str(), RTLD_NOW);
   EXPECT_TRUE(library) << dlerror();
   return *static_cast<TestPam*>(dlsym(library, "testPam"));
}

TEST(AuthenticateUser, TakesOnlyWhomEveryStepAccepts) {
   Ref<AuthTokenHelper> token;
   EXPECT_THROW(AuthenticateUser("root", "secret", token), NotInitializedException);

   auto app = MakeRef<Service::TestApp>();
   Service::CreateScratchConfig(app->config);
   ASSERT_TRUE(Service::InstallApp(app.Get()));

   TestPam& pam = LoadTestPam();
   enum { Password = 1, Name = 2, Error = 3, Text = 4 };
   struct Case {
      char const* name;
      std::vector<int> questions;
      std::map<std::string, int> results;
      char const* user;
      bool isAccepted;
      char const* calls;
   };
   for (Case const& login :
        std::vector<Case>{{"right password",
                           {Text, Name, Password},
                           {},
                           "root",
                           true,
                           "authenticate(-rootsecret) account() credentials(2) end(0) "},
                          {"wrong password",
                           {Password},
                           {{"authenticate", 7}},
                           "root",
                           false,
                           "authenticate(secret) end(7) "},
                          {"expired account",
                           {},
                           {{"account", 13}},
                           "root",
                           false,
                           "authenticate() account() end(13) "},
                          {"no credentials",
                           {},
                           {{"credentials", 17}},
                           "root",
                           false,
                           "authenticate() account() credentials(2) end(17) "},
                          {"error message", {Password, Error}, {}, "root", false, "end(19) "},
                          {"user that the host doesn't know",
                           {},
                           {},
                           "no user",
                           false,
                           "authenticate() account() credentials(2) end(0) "}}) {
      SCOPED_TRACE(login.name);
      pam = {login.questions, login.results, ""};
      AuthenticateUser(login.user, "secret", token);
      EXPECT_EQ(pam.calls, "start(zarvel-authd," + std::string(login.user) + ") " + login.calls);
      EXPECT_EQ(token ? token->GetToken()->pw_name : "",
                login.isAccepted ? login.user : std::string());
   }

   Ref<Service::Config::View> settings;
   app->config->GetMainView(settings);
   settings->Set("tavrik/pamServiceName", "other");
   pam = {};
   AuthenticateUser("root", "secret", token);
   EXPECT_TRUE(pam.calls.starts_with("start(other,"));
   AuthenticateUser(std::string("root\0x", 6), "secret", token);
   EXPECT_EQ(token, nullptr);
}

}
}
