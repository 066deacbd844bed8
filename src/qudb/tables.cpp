/*
 * Turns the exception being handled into a log line and an error code, rethrowing it to learn its
 * type.
 */
#include "qudb/tables.h"

#include <tavrik/qudb/error.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::Qudb {

int LogUnexpected(char const* who) noexcept {
   Ref<Service::Logger> const log = Service::HoldDefaultLogger();
   try {
      // Needs an exception in flight: outside a catch block this would end the process.
      throw;
   } catch (std::exception const& thrown) {
      TAVRIK_LOG(log, error, "%1: Unexpected C++ exception: %2", who, thrown.what());
   } catch (QuRootError const& thrown) {
      TAVRIK_LOG(log, error, "%1: Unexpected C++ exception: %2", who, thrown.GetFullDescription());
   } catch (...) {
      TAVRIK_LOG(log, error, "%1: Unexpected C++ exception", who);
   }
   return QUDB_E_FAIL;
}

}
