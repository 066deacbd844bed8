#pragma once

#include <string>

#include <tavrik/api.h>

namespace Tavrik::Service {

// Where the product keeps its files: `name`, which may be empty, below a directory that the
// application's settings "defaultDataPath", "defaultLogPath", "defaultInstallPath" and
// "defaultConfigPath" can move. Nothing says that it exists. Before there is an application the
// usual directories hold.
TAVRIK_API std::string GetDefaultDataPath(std::string const& name);
TAVRIK_API std::string GetDefaultLogPath(std::string const& name);
TAVRIK_API std::string GetDefaultInstallPath(std::string const& name);
TAVRIK_API std::string GetDefaultConfigPath(std::string const& name);

}
