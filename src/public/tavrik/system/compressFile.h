#pragma once

#include <string>

#include <tavrik/api.h>

namespace Tavrik::System {

// Turns a file into a gzip file and removes the original. Returns what happened, as a text for the
// log. Only a whole destination makes the source go; otherwise the destination is removed. Whatever
// has the destination's name is replaced. A link is removed, never the file that it leads to. The
// new file's owner, group and mode are the old one's, as far as the caller may give them.
TAVRIK_API std::string CompressFile(std::string const& source, std::string const& destination);

}
