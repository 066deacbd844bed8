/*
 * Checks the log manager with real loggers that write into memory: which rule wins, how a level
 * that does not exist is treated, and how loggers enter and leave the registry. The fixture's own
 * root logger has no manager, so Make registers its loggers by hand; the last test uses a root
 * that has one.
 */
#include <tavrik/service/logManager.h>

#include <gtest/gtest.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::Service {
namespace {

using Levels = std::vector<std::pair<std::string, std::string>>;

class LogManagerTest : public testing::Test {
protected:
   LogManagerTest() { CreateLogManager(manager); }

   // The list comes sorted by name, then level, and expected values must follow that order.
   Levels Loggers(std::string const& prefix = "") {
      Levels levels;
      manager->GetLoggers(prefix, levels);
      return levels;
   }
   Ref<Logger> Make(std::string const& name) {
      Ref<Logger> logger;
      log.logger->CreateLogger(name, logger);
      manager->RegisterLogger(logger.Get(), name);
      return logger;
   }

   Ref<LogManager> manager;
   CapturedLog log;
};

// The last matching rule counts, and a prefix rule replaces all that it covers.
TEST_F(LogManagerTest, RulesReachLoggersBeforeAndAfterThem) {
   struct Rule {
      char const* name;
      char const* level;
      bool isPrefix;
   };
   Rule const prefix = {"Http", "verbose", true}, exact = {"HttpConnection", "error", false};
   // In the first case the exact rule is newer and wins for one logger; in the second the newer
   // prefix rule removes it. In the last, no rule covers HttpSvc, which keeps "info".
   struct {
      std::vector<Rule> rules;
      Levels levels;
   } const cases[] = {
      {{prefix, exact}, {{"HttpConnection", "error"}, {"HttpSvc", "verbose"}}},
      {{exact, prefix}, {{"HttpConnection", "verbose"}, {"HttpSvc", "verbose"}}},
      {{prefix, exact, {"", "quiet", true}}, {{"HttpConnection", "quiet"}, {"HttpSvc", "quiet"}}},
      {{exact, {"HttpConnection", "trivia", false}},
       {{"HttpConnection", "trivia"}, {"HttpSvc", "info"}}},
   };
   for (auto const& [rules, levels] : cases) {
      // A new manager for each case, so that no rules carry over.
      CreateLogManager(manager);
      // Registered before the rules, so SetLogLevel must reach it; the late one gets its level on
      // registration.
      Ref<Logger> const early = Make("HttpConnection");
      for (Rule const& rule : rules) manager->SetLogLevel(rule.name, rule.level, rule.isPrefix);
      Ref<Logger> const late = Make("HttpSvc");
      EXPECT_EQ(Loggers(), levels);
      // "HttpConnection" sorts before "HttpSvc", so the early logger is the first entry.
      EXPECT_EQ(early->GetLevelByName(), levels[0].second);
      EXPECT_EQ(late->GetLevelByName(), levels[1].second);
   }
}

TEST_F(LogManagerTest, UnknownLevelIsListedButNotSet) {
   Ref<Logger> const logger = Make("TCP"), other = Make("Tcp");
   manager->SetLogLevel("TCP", "loud", false);
   // "Tcp" is missing because the prefix is compared with case.
   EXPECT_EQ(Loggers("TC"), (Levels{{"TCP", "loud"}}));
   EXPECT_EQ(logger->GetLevel(), Logger::info);
}

TEST_F(LogManagerTest, LoggersComeAndGoByThemselves) {
   CapturedLog managed("Root", manager.Get());
   {
      Ref<Logger> first, second;
      managed.logger->CreateLogger("Sub", first);
      managed.logger->CreateLogger("Sub", Logger::error, second);
      EXPECT_EQ(Loggers(), (Levels{{"Root", "info"}, {"Sub", "error"}, {"Sub", "info"}}));
      EXPECT_TRUE(manager->UnregisterLogger(second.Get(), "Sub"));
      EXPECT_FALSE(manager->UnregisterLogger(second.Get(), "Sub"));
   }
   // The first logger must have left the registry when its last reference went. The second was
   // taken out by hand before that.
   EXPECT_EQ(Loggers(), (Levels{{"Root", "info"}}));
}

}
}
