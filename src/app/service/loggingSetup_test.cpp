#include "app/service/loggingSetup.h"

#include <filesystem>

#include <gmock/gmock.h>

#include <tavrik/exception.h>

#include "posix/pool/testPool.h"
#include "system/log/testLogDirectory.h"

namespace Tavrik::Service {
namespace {

using System::LogDirectory;
using System::Settings;
using System::TestConfig;
using testing::HasSubstr;

struct Logging {
   Logging(Settings const& settings, std::string const& directory) {
      InitializeLogging(*TestConfig(settings).view, directory, "agent", manager, logger);
   }
   Ref<LogManager> manager;
   Ref<Logger> logger;
};

TEST(LoggingSetup, LeavesOutWhatIsWrongAndTellsOfIt) {
   LogDirectory const directory;
   Logging const logging({{"log/level", "LOUD"},
                          {"log/maxFileSize", "5 MB"},
                          {"log/maxFileNum", "1"},  // not read any more
                          {"log/outputToConsole", "false"},
                          {"alternateLog[0]/fileLevel", "loud"},
                          {"alternateLog[1]/fileLevel", "warning"},
                          {"alternateLog[2]/maxFileNum", "1"}},
                         directory.Path());
   EXPECT_EQ(logging.logger->GetLevel(), Logger::info);
   TAVRIK_LOG(logging.logger, info, "for the main log");

   std::string const problems = directory.Read("agent-warning.log");
   for (char const* expected :
        {"] Unrecognized Log Level 'LOUD' in _configuration file\n",
         "] Failed to read log parameters from _configuration: \n"
         "Exception: N6Tavrik21NumberFormatExceptionEConfig Value not an integer\n"
         "Exception: N6Tavrik24InvalidArgumentExceptionEInvalid argument : Bad log level in "
         "configuration.\n"
         "Exception: N6Tavrik24InvalidArgumentExceptionEInvalid argument : At least two log files "
         "required. 1 specified\n"}) {
      EXPECT_THAT(problems, HasSubstr(expected));
   }
   EXPECT_THAT(problems, testing::Not(HasSubstr("for the main log")));
   EXPECT_THAT(directory.Read("agent.log"), HasSubstr("for the main log"));
}

// The application enters its "workingDir" after that.
TEST(LoggingSetup, RelativeDirectoryStaysWhereItWas) {
   LogDirectory const directory;
   std::filesystem::current_path(directory.Path());
   Logging const logging({{"log/maxFileSize", "300"},
                          {"log/compressOnRoll", "false"},
                          {"log/outputToConsole", "false"}},
                         "logs");
   std::filesystem::current_path("/");
   TAVRIK_LOG(logging.logger, info, std::string(300, 'x').c_str());
   EXPECT_TRUE(std::filesystem::exists(directory.Path() + "/logs/agent-2.log"));
}

TEST(LoggingSetup, WrongLevelOfTheMainLogsIsAnError) {
   LogDirectory const directory;
   for (char const* key : {"log/fileLevel", "log/consoleLevel", "log/rolloverFailureAction"}) {
      EXPECT_THROW(Logging({{key, "loud"}}, directory.Path()), InvalidArgumentException) << key;
   }
}

TEST(LoggingSetup, LevelsReachLoggersThatComeLater) {
   Logging const logging({{"log/outputToConsole", "false"},
                          {"level[0]/logName", "Http"},
                          {"level[0]/logLevel", "trivia"},
                          {"level[0]/prefix", "true"},
                          {"level[1]/logName", "App"},
                          {"level[1]/logLevel", "error"}},
                         "");
   Ref<Logger> http, other;
   logging.logger->CreateLogger("HttpServer", http);
   logging.logger->CreateLogger("Other", other);
   EXPECT_EQ(http->GetLevel(), Logger::trivia);
   EXPECT_EQ(other->GetLevel(), Logger::error);
   EXPECT_EQ(logging.logger->GetLevel(), Logger::error);
}

}
}
