#pragma once

#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// For a catch block of code that goes on after any exception of somebody else's: writes its message
// and, if there is one, its back trace. `where` says who was running. Never throws.
void LogUnhandledException(Ref<Logger> const& logger, std::string const& where);

}
