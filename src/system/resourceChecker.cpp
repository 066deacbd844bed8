/*
 * Measures one resource of the process at intervals and compares it with two limits: above the
 * soft one it logs a warning, above the hard one it stops the application. Start sets the first
 * timer, each DoCheck sets the next, and Stop takes the timer away, which ends the chain.
 * `_checkItem`, guarded by the object's lock, is both the pending timer and the sign that checking
 * is to go on. Subclasses supply the measurement and the call that sets the platform's own limit.
 */
#include <tavrik/system/resourceChecker.h>

#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <memory>

#include <tavrik/service/app.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::System {

ResourceChecker::ResourceChecker(std::string const& name) {
   Ref<Service::Logger> root = Service::HoldDefaultLogger();
   if (!root) throw NotInitializedException();
   root->CreateLogger(name, _logger);
}

ResourceChecker::~ResourceChecker() {
   Stop();
}

void ResourceChecker::Configure(int checkInterval, int softLimit, int hardLimit, int systemLimit) {
   {
      // A chain that is already running takes up the new values at its next check.
      Guard guard(*this);
      _checkInterval = checkInterval;
      _softLimit = softLimit;
      _hardLimit = hardLimit;
   }
   if (systemLimit <= 0) return;
   TAVRIK_LOG(_logger, info, "Setting system limit of %1", systemLimit);
   SetSysLimit(systemLimit);
}

void ResourceChecker::Start() {
   // Moved out under the lock, cancelled after it: a second Start replaces the first one's timer.
   Ref<ScheduledItem> replaced;
   {
      Guard guard(*this);
      TAVRIK_LOG(_logger, info, "Check resources every %1 secs, soft limit %2, hard limit %3.",
                 _checkInterval, _softLimit, _hardLimit);
      // Without an interval or any limit this returns before `_checkItem` is touched, so an
      // earlier timer stays.
      if (_checkInterval <= 0 || (_softLimit < 1 && _hardLimit < 1)) return;
      replaced = std::move(_checkItem);
      ScheduleCheck();
   }
   if (replaced) replaced->Cancel();
}

void ResourceChecker::ScheduleCheck() {
   // Needs the lock, since it fills `_checkItem`. The interval is widened before it is multiplied:
   // 3000 seconds are 3,000,000,000 microseconds, too many for an int.
   GetThreadPool()->ScheduleTimer(MakeFunctor(this, &ResourceChecker::DoCheck),
                                  int64_t(_checkInterval) * 1'000'000, _checkItem);
}

void ResourceChecker::DoCheck() {
   // Measured before the lock is taken, so that reading a file holds up nobody.
   int const usage = GetCurrentUsage();
   bool isTooMuch;
   Ref<ScheduledItem> replaced;
   {
      Guard guard(*this);
      // A value equal to the limit is still allowed: with a limit of 20, 20 passes and 21 stops
      // the process. A limit below 1 is switched off.
      isTooMuch = _hardLimit >= 1 && usage > _hardLimit;
      if (isTooMuch) {
         TAVRIK_LOG(_logger, error,
                    "Current value %1 exceeds hard limit %2. Shutting down process.", usage,
                    _hardLimit);
      } else if (_softLimit >= 1 && usage > _softLimit) {
         TAVRIK_LOG(_logger, warning, "Current value %1 exceeds soft limit %2.", usage, _softLimit);
      } else {
         TAVRIK_LOG(_logger, trivia, "Current usage is %1.", usage);
      }
      replaced = std::move(_checkItem);
      // No item means that Stop came first or that DoCheck was called directly. Neither may begin
      // a new chain.
      if (replaced && _checkInterval > 0) ScheduleCheck();
   }
   // This check's own timer, or one that was started meanwhile: there is one at any time.
   if (replaced) replaced->Cancel();
   if (isTooMuch) Service::GetApp()->Stop();
}

void ResourceChecker::Stop() {
   Ref<ScheduledItem> stopped;
   {
      Guard guard(*this);
      // A check that is running now finds the item gone and sets no further timer.
      stopped = std::move(_checkItem);
      if (stopped) TAVRIK_LOG(_logger, info, "Resource checker stopped.");
   }
   // This may let go of the last reference to the checker.
   if (stopped) stopped->Cancel();
}

namespace {

void SetLimit(Service::Logger* logger, int resource, int limit, char const* lineEnd) {
   // The hard limit goes down with the soft one, and an unprivileged process can't raise it again.
   rlimit const both = {rlim_t(limit), rlim_t(limit)};
   if (setrlimit(resource, &both) == 0) {
      TAVRIK_LOG(logger, info, "Set system limit to %1%2", limit, lineEnd);
   } else {
      SystemErrorCode const error;
      TAVRIK_LOG(logger, error, "Failed to set system limit to %1, reason: %2%3", limit,
                 GetErrorMessage(error.GetCode()), lineEnd);
   }
}

class HandleChecker : public ResourceChecker {
public:
   HandleChecker() : ResourceChecker("Handle checker") {}

protected:
   void SetSysLimit(int limit) override { SetLimit(_logger.Get(), RLIMIT_NOFILE, limit, ""); }
   int GetCurrentUsage() override { return 0; }
};

class MemoryChecker : public ResourceChecker {
public:
   MemoryChecker() : ResourceChecker("Memory checker") {}

protected:
   void SetSysLimit(int limit) override { SetLimit(_logger.Get(), RLIMIT_AS, limit, "\n"); }

   // A size beyond int is above every limit.
   int GetCurrentUsage() override {
      // The "e" keeps the descriptor from programs started meanwhile. When the file can't be
      // opened, the loop is skipped and the usage counts as 0.
      std::unique_ptr<FILE, int (*)(FILE*)> const status(fopen("/proc/self/status", "re"), fclose);
      char line[4096];
      long long size;
      while (status && fgets(line, sizeof line, status.get())) {
         // The kernel states VmSize in kB, so the soft and hard limits are compared in kB too.
         if (sscanf(line, "VmSize: %lld", &size) == 1) {
            return int(std::min<long long>(size, std::numeric_limits<int>::max()));
         }
      }
      return 0;
   }
};

}

void CreateHandleChecker(Ref<ResourceChecker>& out) {
   out = MakeRef<HandleChecker>();
}

void CreateMemoryChecker(Ref<ResourceChecker>& out) {
   out = MakeRef<MemoryChecker>();
}

}
