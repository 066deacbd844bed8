#pragma once

#include <string>

#include <tavrik/service/logger.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/scheduledItem.h>

namespace Tavrik::System {

// Watches what the process uses of one resource: a warning goes to the log when that is above the
// soft limit, and the application is asked to stop when it is above the hard one. Any thread.
class TAVRIK_API ResourceChecker : public LockableObjectImpl {
public:
   // Its log lines carry the name. Throws NotInitializedException without a default logger.
   explicit ResourceChecker(std::string const& name);
   ~ResourceChecker() override;

   // The interval is in seconds; a limit below 1 is none. Running checks go by the new values from
   // the next one on. A system limit above 0 becomes the process's own at once; when the platform
   // refuses it, that is logged.
   void Configure(int checkInterval, int softLimit, int hardLimit, int systemLimit);

   // Checks on the calling thread's pool, one interval from now and so on. The checks keep this
   // object until Stop. Starting again begins a new interval.
   void Start();
   void Stop();
   void DoCheck();

protected:
   virtual void SetSysLimit(int limit) = 0;
   virtual int GetCurrentUsage() = 0;

   Ref<Service::Logger> _logger;

private:
   void ScheduleCheck();

   int _checkInterval = 0;
   int _softLimit = 0;
   int _hardLimit = 0;
   Ref<ScheduledItem> _checkItem;
};

// Of open descriptors: sets the system limit, measures nothing.
TAVRIK_API void CreateHandleChecker(Ref<ResourceChecker>& out);
// Of the address space: measured in kilobytes, but the system limit is in bytes.
TAVRIK_API void CreateMemoryChecker(Ref<ResourceChecker>& out);

}
