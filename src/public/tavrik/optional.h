#pragma once

#include <optional>

namespace Tavrik {

template <class T>
using Optional = std::optional<T>;

}
