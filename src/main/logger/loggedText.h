#pragma once

#include <string>

namespace Tavrik::Http {

// What a client has sent, for a log line: escaped, line breaks too, so that it can't forge lines.
std::string LoggedText(std::string const& text);

}
