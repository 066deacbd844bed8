#include "app/service/loggingSetup.h"

#include <typeinfo>
#include <vector>

#include <tavrik/exception.h>
#include <tavrik/service/logWriter.h>
#include <tavrik/service/syslog.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::Service {

namespace {

struct FileLog {
   std::string directory;
   std::string name;
   int maxFileSize = 5 * 1024 * 1024;
   int maxFileNum = 10;
   std::string level = "trivia";
};

// Collects the writers of a new logger, and what went wrong with them.
class LoggingSetup {
public:
   explicit LoggingSetup(Config::View& settings) : _settings(settings) {}

   RefVector<LogWriter> const& GetWriters() const { return _writers; }
   std::string const& GetErrors() const { return _errors; }

   // Completes `log` from the settings.
   void CreateDefaultFileLog(FileLog& log);
   void CreateConsoleLog();
   void CreateSyslogLog();
   // They stand beside the default log, with its name before theirs.
   void CreateAlternateLogs(FileLog const& defaultLog);

private:
   // Does what it can: an exception ends `step` and is noted.
   template <class F>
   void Try(F step) {
      try {
         step();
      } catch (Exception const& error) {
         _errors += std::string("\nException: ") + typeid(error).name() + error.what();
      }
   }

   void ReadFileLog(std::string const& path, FileLog& log);
   void CreateFileLog(FileLog const& log);
   void AddWriter(std::string const& level, Writer* writer, std::string const& failureAction);

   Config::View& _settings;
   RefVector<LogWriter> _writers;
   std::string _errors;
};

void LoggingSetup::AddWriter(std::string const& level, Writer* writer,
                             std::string const& failureAction) {
   Ref<LogWriter> logWriter;
   CreateLogWriter(level, writer, failureAction, logWriter);
   _writers.push_back(logWriter);
}

void LoggingSetup::ReadFileLog(std::string const& path, FileLog& log) {
   _settings.Get(path + "/directory", &log.directory);
   _settings.Get(path + "/maxFileSize", &log.maxFileSize);
   _settings.Get(path + "/maxFileNum", &log.maxFileNum);
   _settings.Get(path + "/fileLevel", &log.level);
}

void LoggingSetup::CreateFileLog(FileLog const& log) {
   if (log.directory.empty() || log.name.empty()) return;
   Ref<Writer> writer;
   Try([&] {
      System::SystemFactory* const factory = System::GetSystemFactory();
      Ref<System::File> directory;
      factory->GetFile(log.directory, directory);
      if (!directory->Exists() && !directory->CreateDirectory(true))
         throw Exception("Failed to create safe logging directory");
      bool compress = true;
      _settings.Get("log/compressOnRoll", &compress);
      // A relative path would lead the next files elsewhere once the working directory changes.
      factory->CreateRolloverLogWriter(directory->GetAbsolutePath(), log.name, log.maxFileSize,
                                       log.maxFileNum, compress, writer);
   });
   if (!writer) return;
   std::string failureAction = "continue";
   _settings.Get("log/rolloverFailureAction", &failureAction);
   AddWriter(log.level, writer.Get(), failureAction);
}

void LoggingSetup::CreateDefaultFileLog(FileLog& log) {
   Try([&] { ReadFileLog("log", log); });
   CreateFileLog(log);
}

void LoggingSetup::CreateConsoleLog() {
   bool enabled = true;
   std::string level = "trivia";
   Try([&] {
      _settings.Get("log/outputToConsole", &enabled);
      _settings.Get("log/consoleLevel", &level);
   });
   if (!enabled) return;
   Ref<Writer> console;
   try {
      System::GetSystemFactory()->CreateConsoleWriter(console);
   } catch (Exception const&) {
      return;
   }
   AddWriter(level, console.Get(), "continue");
}

void LoggingSetup::CreateSyslogLog() {
   bool enabled = false;
   std::string ident, facility, level = "trivia";
   Try([&] {
      _settings.Get("log/outputToSyslog", &enabled);
      _settings.Get("log/syslog/ident", &ident);
      _settings.Get("log/syslog/facility", &facility);
      _settings.Get("log/syslogLevel", &level);
   });
   if (!enabled) return;
   InitSyslog(ident, facility.empty() ? "user" : facility);
   Ref<SyslogWriter> writer;
   CreateSyslogWriter(writer);
   AddWriter(level, writer.Get(), "continue");
}

void LoggingSetup::CreateAlternateLogs(FileLog const& defaultLog) {
   std::vector<std::string> paths;
   _settings.GetChildren("", "alternateLog", &paths);
   for (std::string const& path : paths) {
      Try([&] {
         FileLog log{.directory = defaultLog.directory};
         ReadFileLog(path, log);
         std::string name = log.level;
         _settings.Get(path + "/name", &name);
         log.name = defaultLog.name + "-" + name;
         CreateFileLog(log);
      });
   }
}

void LoadLogLevels(Config::View& settings, LogManager& manager) {
   std::vector<std::string> paths;
   settings.GetChildren("", "level", &paths);
   for (std::string const& path : paths) {
      std::string logName, level;
      bool isPrefix = false;
      settings.Get(path + "/logName", &logName);
      settings.Get(path + "/logLevel", &level);
      settings.Get(path + "/prefix", &isPrefix);
      manager.SetLogLevel(logName, level, isPrefix);
   }
}

}

void InitializeLogging(Config::View& settings, std::string const& logDir,
                       std::string const& logName, Ref<LogManager>& manager, Ref<Logger>& logger) {
   std::string level = "info";
   FileLog defaultLog{.directory = logDir, .name = logName};
   settings.Get("log/level", &level);
   settings.Get("log/name", &defaultLog.name);

   CreateLogManager(manager);
   LoggingSetup setup(settings);
   setup.CreateDefaultFileLog(defaultLog);
   setup.CreateConsoleLog();
   setup.CreateSyslogLog();
   setup.CreateAlternateLogs(defaultLog);
   CreateLogger(setup.GetWriters(), "App", manager.Get(), logger);

   if (!logger->SetLevelByName(level)) {
      logger->SetLevel(Logger::info);
      TAVRIK_LOG(logger, warning, "Unrecognized Log Level '%1' in _configuration file", level);
   }
   if (!setup.GetErrors().empty()) {
      TAVRIK_LOG(logger, warning, "Failed to read log parameters from _configuration: %1",
                 setup.GetErrors());
   }
   LoadLogLevels(settings, *manager);
}

}
