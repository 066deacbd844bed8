#pragma once

#include <string>

namespace Tavrik::System {

// Throws what the file layer reports for an error number: an exception that names the path where
// there is one of its own, and otherwise SystemException.
[[noreturn]] void ThrowFileErrnoException(std::string const& path, int error);

}
