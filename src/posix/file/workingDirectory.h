#pragma once

#include <string>

// The process's, not a thread's. Failures are SystemExceptions.
namespace Tavrik::System {

void SetCurrentWorkingDirectory(std::string const& path);
std::string GetCurrentWorkingDirectory();

}
