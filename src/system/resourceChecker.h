#pragma once

#include <string>

#include <tavrik/service/logger.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::System {

// Watches what the process uses of one resource, and limits it.
class ResourceChecker : public LockableObjectImpl {
public:
   explicit ResourceChecker(std::string const& name);

   // A system limit above 0 becomes the process's own at once. When the platform refuses it, that
   // is logged.
   void Configure(int checkInterval, int softLimit, int hardLimit, int systemLimit);

protected:
   virtual void SetSysLimit(int limit) = 0;

   Ref<Service::Logger> _logger;

private:
   int _checkInterval = 0;
   int _softLimit = 0;
   int _hardLimit = 0;
};

// Of open descriptors.
void CreateHandleChecker(Ref<ResourceChecker>& out);

}
