#pragma once

#include <string>

#include <tavrik/service/config.h>
#include <tavrik/service/logManager.h>
#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// Makes the logger "App" from the settings: with rolled log files, the console, the system log and
// further log files. `logDir` and `logName` say where the files go unless the settings do; without
// both there are none.
//
// What can't be read or prepared is left out, and the new logger tells of it. A wrong level or
// failure action throws InvalidArgumentException.
void InitializeLogging(Config::View& settings, std::string const& logDir,
                       std::string const& logName, Ref<LogManager>& manager, Ref<Logger>& logger);

}
