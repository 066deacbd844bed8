#pragma once

#include <tavrik/service/app.h>

namespace Tavrik::Service {

// For tests: an application that has what the test gives it.
class TestApp : public ObjectImpl, public virtual App {
public:
   Logger* GetAppLogger() override { return logger.Get(); }
   Config* GetConfig() override { return config.Get(); }

   Ref<Logger> logger;
   Ref<Config> config;
};

}
