/*
 * Finds the default logger without letting an exception out, and writes collected failures as
 * warnings when a FailureLog is destroyed.
 */
#include "perfCounter/failureLog.h"

namespace Tavrik::PerfCounter {

Ref<Service::Logger> GetLogger() noexcept {
   try {
      return Service::GetDefaultLogger();
   } catch (std::exception const&) {
      return nullptr;
   }
}

FailureLog::~FailureLog() {
   if (_failures.empty()) return;
   Ref<Service::Logger> logger = GetLogger();
   for (auto const& [error, key] : _failures) TAVRIK_LOG(logger, warning, _format, error.get(), key);
}

}
