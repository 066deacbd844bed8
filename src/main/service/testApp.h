#pragma once

#include <atomic>

#include <tavrik/service/app.h>

namespace Tavrik::Service {

// For tests: an application that has what the test gives it.
class TestApp : public ObjectImpl, public virtual App {
public:
   Logger* GetAppLogger() override { return logger.Get(); }
   Config* GetConfig() override { return config.Get(); }
   void Stop() override { stops++; }

   Ref<Logger> logger;
   Ref<Config> config;
   std::atomic<int> stops = 0;
};

}
