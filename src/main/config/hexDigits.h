#pragma once

#include <charconv>
#include <optional>
#include <string_view>

namespace Tavrik::Service {

// The number at the start of a text, if `count` hexadecimal digits stand there.
inline std::optional<unsigned> ReadHexDigits(std::string_view text, size_t count) {
   if (text.size() < count) return {};
   unsigned value = 0;
   char const* const end = text.data() + count;
   if (std::from_chars(text.data(), end, value, 16).ptr != end) return {};
   return value;
}

}
