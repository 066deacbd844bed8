#pragma once

#include <string>

#include <tavrik/api.h>

namespace Tavrik::System {

// Turns a file into a gzip file and removes the original. Returns what happened, as a text for the
// log. Only a whole destination makes the source go; otherwise the destination is removed.
TAVRIK_API std::string CompressFile(std::string const& source, std::string const& destination);

}
