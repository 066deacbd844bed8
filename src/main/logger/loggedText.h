#pragma once

#include <string>

namespace Tavrik {

// What a peer has sent, for a log line: escaped, line breaks too, so that it can't forge lines.
std::string LoggedText(std::string const& text);

}
