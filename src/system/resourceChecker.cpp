#include "system/resourceChecker.h"

#include <sys/resource.h>

#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::System {

ResourceChecker::ResourceChecker(std::string const& name) {
   Ref<Service::Logger> root = Service::HoldDefaultLogger();
   if (!root) throw NotInitializedException();
   root->CreateLogger(name, _logger);
}

void ResourceChecker::Configure(int checkInterval, int softLimit, int hardLimit, int systemLimit) {
   Guard guard(*this);
   _checkInterval = checkInterval;
   _softLimit = softLimit;
   _hardLimit = hardLimit;
   if (systemLimit <= 0) return;
   TAVRIK_LOG(_logger, info, "Setting system limit of %1", systemLimit);
   SetSysLimit(systemLimit);
}

namespace {

class HandleChecker : public ResourceChecker {
public:
   HandleChecker() : ResourceChecker("Handle checker") {}

protected:
   void SetSysLimit(int limit) override {
      rlimit const both = {rlim_t(limit), rlim_t(limit)};
      if (setrlimit(RLIMIT_NOFILE, &both) == 0) {
         TAVRIK_LOG(_logger, info, "Set system limit to %1", limit);
      } else {
         SystemErrorCode const error;
         TAVRIK_LOG(_logger, error, "Failed to set system limit to %1, reason: %2", limit,
                    GetErrorMessage(error.GetCode()));
      }
   }
};

}

void CreateHandleChecker(Ref<ResourceChecker>& out) {
   out = MakeRef<HandleChecker>();
}

}
