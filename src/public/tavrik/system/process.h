#pragma once

#include <string>

#include <tavrik/api.h>
#include <tavrik/service/config.h>

namespace Tavrik::System {

// The application calls this once as it starts. On Linux there is nothing to prepare.
TAVRIK_API void Init(Service::Config::View* view);

// The process's, not a thread's. Failures are SystemExceptions.
TAVRIK_API void SetCurrentWorkingDirectory(std::string const& path);
TAVRIK_API std::string GetCurrentWorkingDirectory();

}
