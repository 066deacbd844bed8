#pragma once

#include <atomic>

#include <tavrik/service/app.h>

#include "posix/thread/testWait.h"

namespace Tavrik::Service {

// For tests: an application that has what the test gives it.
class TestApp : public ObjectImpl, public virtual App {
public:
   Logger* GetAppLogger() override { return logger.Get(); }
   LogManager* GetAppLogManager() override { return nullptr; }
   System::ThreadPool* GetThreadPool() override { return nullptr; }
   Config* GetConfig() override { return config.Get(); }
   SessionPool* GetSessionPool() override { return nullptr; }
   void LoadPlugin(std::string const&, std::string const&, Ref<Plugin>&) override {}
   void GetPlugins(PluginMap*) override {}
   void RegisterObject(std::string const&, Object*) override {}
   bool UnregisterObject(std::string const&) override { return false; }
   bool LookupObject(std::string const&, Ref<Object>&) override { return false; }
   void GetObjects(RefMap<std::string, Object>*) override {}
   void CreateChannelReader(std::string const&, Functor<void, ChannelReader*, Object*> const&, bool,
                            Ref<ChannelReader>&) override {}
   void CreateChannelWriter(std::string const&, Ref<ChannelWriter>&) override {}
   void Run() override {}
   void SetExitStatus(int) override {}
   int GetExitStatus() override { return 0; }
   void Stop() override { stops++; }
   void Exit() override {}

   Ref<Logger> logger;
   Ref<Config> config;
   std::atomic<int> stops = 0;
};

// For tests of the real one: on a busy machine work outlives its Exit(), and uses what the test has
// on its stack.
inline bool EndsWithAllWork(App* app) {
   return Eventually([&] {
      app->Exit();
      return !app->GetThreadPool();
   });
}

}
