#pragma once

#include <string>

#include <tavrik/service/logger.h>

namespace Tavrik::Service {

char const* GetLevelName(Logger::LogLevel level);
// False, with `level` untouched, when there is no such level. Case matters.
bool FindLevel(std::string const& name, Logger::LogLevel& level);

}
