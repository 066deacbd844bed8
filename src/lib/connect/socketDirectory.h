#pragma once

#include <string>

namespace Tavrik::Connect {

// Removes a directory of the run directory and the files in it. True also when there is none.
bool CnxRemoveDirectory(std::string const& path);

}
