/*
 * Checks the default directories in three states: no application, one without settings, and one
 * whose settings move two of them.
 */
#include <tavrik/service/defaultDirectories.h>

#include <gtest/gtest.h>

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"

namespace Tavrik::Service {
namespace {

TEST(DefaultDirectories, SettingsMoveThemOnceThereAreAny) {
   EXPECT_EQ(GetDefaultLogPath("agent.log"), "/var/log/zarvel/agent.log");

   auto app = MakeRef<TestApp>();
   ASSERT_TRUE(InstallApp(app.Get()));
   EXPECT_EQ(GetDefaultConfigPath(""), "/etc/zarvel/");

   CreateScratchConfig(app->config);
   Ref<Config::View> settings;
   app->config->GetMainView(settings);
   settings->Set("defaultDataPath", "/srv/data");
   settings->Set("defaultLogPath", "/srv/log/");
   // Set without a final slash, unlike the log directory; both have to give exactly one.
   EXPECT_EQ(GetDefaultDataPath("x"), "/srv/data/x");
   EXPECT_EQ(GetDefaultLogPath("x"), "/srv/log/x");
   // This key was never set, so the built-in directory holds.
   EXPECT_EQ(GetDefaultInstallPath("x"), "/usr/lib/zarvel/x");
}

}
}
