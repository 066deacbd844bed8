#pragma once

#include <string>

namespace Tavrik::System {

// Throws what the file layer reports for an error number: an exception that names the path where
// there is one of its own, and otherwise SystemException.
[[noreturn]] void ThrowFileErrnoException(std::string const& path, int error);

// For who is about to put a new file in the place of what this path names. Throws unless that is a
// file, a link or nothing: the file would replace a device, for instance, for the whole host.
void CheckReplaceable(std::string const& path);

}
