#pragma once

#include <string_view>

namespace Tavrik::Lib {

// Whether printf can be given the translation in place of the original: it is well-formed, writes
// to no argument, and each time it uses one, it reads it as the original does.
bool TakesSameArguments(std::string_view translation, std::string_view original);

}
