/*
 * Logs the exception now being handled, with as much detail as its type offers.
 */
#include "main/logger/unhandledException.h"

#include <tavrik/exception.h>
#include <tavrik/system/backtrace.h>

namespace Tavrik::Service {

void LogUnhandledException(Ref<Logger> const& logger, std::string const& where) {
   try {
      // Rethrows the current exception to sort it by type. Outside a catch block this would end
      // the process.
      throw;
   } catch (Throwable const& error) {
      TAVRIK_LOG(logger, panic, "%1: Unhandled exception:\n%2", where, error.what());
      TAVRIK_LOG(logger, panic, "Backtrace: \n%1", error.GetBacktrace());
   } catch (std::exception const& error) {
      TAVRIK_LOG(logger, panic, "%1: Unhandled exception:\n%2", where, error.what());
   } catch (...) {
      TAVRIK_LOG(logger, panic, "%1: Unhandled exception of unknown type", where);
   }
}

}
