/*
 * Keeps the default logger of the process in one shared reference that is made on first use.
 */
#include "main/logger/defaultLogger.h"

#include <tavrik/exception.h>

#include "main/lib/sharedRef.h"

namespace Tavrik::Service {

static SharedRef<Logger>& DefaultLogger() {
   static auto& logger = *new SharedRef<Logger>;
   return logger;
}

Ref<Logger> HoldDefaultLogger() noexcept {
   return DefaultLogger().Get();
}

// Returns a plain pointer without a reference; HoldDefaultLogger keeps the logger alive.
Logger* GetDefaultLogger() {
   if (Logger* logger = DefaultLogger().Borrow()) return logger;
   throw NotInitializedException();
}

void SetDefaultLogger(Logger* logger) {
   DefaultLogger().Set(logger);
}

}
