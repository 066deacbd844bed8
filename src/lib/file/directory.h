#pragma once

#include <string>
#include <vector>

#include "posix/descriptor.h"

namespace Tavrik::Lib {

// Not open, with errno set, on failure: also for a symbolic link.
System::Descriptor OpenDirectory(int parent, char const* name);

// The entries of an open directory without "." and "..". False, with errno set, on failure.
bool ReadDirectory(int directory, std::vector<std::string>* names);

}
