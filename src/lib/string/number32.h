#pragma once

#include <cstdint>
#include <cstdlib>
#include <limits>
#include <type_traits>

namespace Tavrik::Lib {

template <typename Int>
struct Number32 {
   Int value;  // the nearest limit when the number is out of range
   bool inRange;
   char const* end;  // the first byte after the number; the text itself when there is none
};

// Reads int32_t or uint32_t as strtol() and strtoul() do where `long` has 32 bits. Files and peers
// rely on these limits whatever the word size: a negative uint32_t wraps around, so "-1" is
// 4294967295.
template <typename Int>
Number32<Int> ParseNumber32(char const* text, int base) {
   static_assert(std::is_same_v<Int, int32_t> || std::is_same_v<Int, uint32_t>);
   using Limits = std::numeric_limits<Int>;
   int64_t constexpr kHighest = Limits::max();
   int64_t constexpr kLowest = std::is_signed_v<Int> ? Limits::min() : -kHighest;

   char* end;
   int64_t number = std::strtoll(text, &end, base);
   if (kLowest <= number && number <= kHighest) return {static_cast<Int>(number), true, end};
   return {std::is_signed_v<Int> && number < 0 ? Limits::min() : Limits::max(), false, end};
}

}
