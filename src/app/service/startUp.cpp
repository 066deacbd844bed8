#include <sys/auxv.h>

#include <ctime>

#include <tavrik/assert.h>
#include <tavrik/atomic.h>
#include <tavrik/exception.h>
#include <tavrik/impersonate/impersonateManager.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/productState.h>
#include <tavrik/scoreboard.h>
#include <tavrik/service/stackTracer.h>
#include <tavrik/system/file.h>
#include <tavrik/system/process.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/xml/parser.h>

#include "app/service/appImpl.h"
#include "app/service/loadFence.h"
#include "app/service/loggingSetup.h"
#include "lib/misc/heapText.h"
#include "lib/uuid/hostUuid.h"
#include "main/lib/installedApp.h"
#include "posix/descriptor.h"
#include "posix/process/ReaperMgr.h"

namespace Tavrik::Service {

static Ref<AppImpl> InstallNewApp() {
   System::CoverStandardStreams();  // again: a daemon may have closed them
   auto app = MakeRef<AppImpl>();
   if (!InstallApp(app.Get())) throw AlreadyInitializedException();
   return app;
}

template <class... Arguments>
static void Start(Arguments const&... arguments) {
   Ref<AppImpl> const app = InstallNewApp();
   app->Init(arguments...);
   app->LoadPlugins(false);
}

void InitApp(int argc, char** argv, Ref<AppInfo> const& info) {
   Ref<AppImpl> const app = InstallNewApp();
   app->Init(argc, argv, info.Get());
   app->LoadPlugins(true);
   // Starts nothing when a plug-in has already stopped the application.
   if (app->Read("tavrik/sysCommand/enable", true)) System::ReaperMgr::InitializeReaper();
}

void InitApp(std::string const& configFile, std::string const& logDir, std::string const& logName,
             Ref<AppInfo> const& info) {
   Start(configFile, logDir, logName, nullptr, info.Get());
}

void InitApp(std::string const& configFile, Logger* logger, Ref<AppInfo> const& info) {
   Start(configFile, "", "", logger, info.Get());
}

void InitApp(Ref<Config>& config, Logger* logger, Ref<AppInfo> const& info) {
   Start(config, logger, info.Get());
}

void InitApp() {
   Ref<AppImpl> const app = InstallNewApp();
   Ref<Config> config;
   CreateScratchConfig(config);
   app->Init(config, nullptr, nullptr);
}

void SetAppInfo(AppInfo* info) {
   TAVRIK_ASSERT(info);
   ProductState_Set(0, info->name.c_str(), info->version.c_str(), info->buildNumber, 0);
}

// The exceptions leave open which file it was, and where in it.
static void Load(Config& config, std::string const& path) {
   try {
      config.Load();
   } catch (Xml::XMLParseException const& error) {
      Warning("Configuration file %s, line %d: %s", path.c_str(), error.GetLineNumber(),
              error.what());
      throw;
   } catch (Exception const& error) {
      Warning("Configuration file %s: %s", path.c_str(), error.what());
      throw;
   }
}

// A name without a slash has been found through PATH: it says nothing of the directory.
static std::string GetProgramPath(std::string const& startedAs) {
   if (startedAs.find('/') != startedAs.npos) return startedAs;
   Lib::HeapText const path(Hostinfo_GetModulePath());
   // Without /proc the kernel's word must do: the path that it was given.
   return path ? path.get() : reinterpret_cast<char const*>(getauxval(AT_EXECFN));
}

void AppImpl::Init(int argc, char** argv, AppInfo* info) {
   if (argc != 2) throw Exception(std::string("Usage: ") + argv[0] + " <configFile>");
   System::GetSystemFactory()->GetFile(GetProgramPath(argv[0]), _exeFile);
   CreateXmlFileConfig(argv[1], _config);
   Load(*_config, argv[1]);
   Ref<System::File> file;
   System::GetSystemFactory()->GetFile(argv[1], file);
   if (!file->Exists()) Warning("There is no configuration file %s", argv[1]);
   CommonInit("", "", nullptr, info);
}

void AppImpl::Init(std::string const& configFile, std::string const& logDir,
                   std::string const& logName, Logger* logger, AppInfo* info) {
   auto start = [&] { CommonInit(logDir, logName, logger, info); };
   CreateXmlFileConfig(configFile, _config);
   try {
      Load(*_config, configFile);
   } catch (Xml::XMLParseException const&) {
      start();
      throw;
   } catch (FileFormatException const&) {
      start();
      throw;
   }
   start();
}

void AppImpl::Init(Ref<Config> const& config, Logger* logger, AppInfo* info) {
   _config = config;
   CommonInit("", "", logger, info);
}

// What the first use finds is kept for good, and without a free descriptor it finds nothing.
static void LearnAboutHost() {
   tzset();
   Lib::LearnHostUuid();
}

void AppImpl::CommonInit(std::string const& logDir, std::string const& logName, Logger* logger,
                         AppInfo* info) {
   _config->GetMainView(_mainView);
   if (info) SetAppInfo(info);
   _channelManager = MakeRef<ChannelManager>();
   TrackReferences();

   _appLogger.Reset(logger);
   if (!logger) InitializeLogging(*_mainView, logDir, logName, _logManager, _appLogger);
   SetDefaultLogger(_appLogger.Get());
   EnterWorkingDirectory();
   LearnAboutHost();

   HostinfoCpuIdInfo processor;
   AtomicUseFence = Hostinfo_GetCpuid(&processor) && NeedsLoadFence(processor);
   Ref<Config::View> poolSettings;
   _config->GetView("tavrik/threadPool", poolSettings);
   Ref<System::ThreadPool> pool;
   System::GetSystemFactory()->CreateThreadPool(poolSettings.Get(), pool);
   pool->EnlistThisThread();
   Replace(_threadPool, pool);
   System::Init(_mainView.Get());
   CreateSessionPool(_sessionPool);

   if (Read("tavrik/useStackTracer", false)) EnableStackTracing();
   if (Read("tavrik/impersonate", false)) {
      Impersonate::Init();
      _impersonationStarted = true;
   }
}

void AppImpl::TrackReferences() {
   std::vector<std::string> entries;
   if (!_mainView->GetChildren("refTracker", "e", &entries)) return;
   std::unordered_set<std::string> classNames;
   for (std::string const& entry : entries)
      classNames.insert(Read("refTracker/" + entry + "/className", std::string()));
   CreateRefTracker(classNames);
}

void AppImpl::EnterWorkingDirectory() {
   std::string directory;
   if (_mainView->Get("workingDir", &directory)) {
      try {
         System::SetCurrentWorkingDirectory(directory);
      } catch (Exception const& error) {
         TAVRIK_LOG(_appLogger, error, "Failed to set the current working directory: %1, %2",
                    directory, error.what());
      }
   }
   try {
      TAVRIK_LOG(_appLogger, info, "Current working directory: %1",
                 System::GetCurrentWorkingDirectory());
   } catch (Exception const&) {
      // Somebody has removed it.
   }
}

}
