/*
 * Runs each text through both the signed and the unsigned ParseNumber32 and compares the results
 * with one table, mostly of values at the limits and one past them.
 */
#include "lib/string/number32.h"

#include <gtest/gtest.h>

using Tavrik::Lib::ParseNumber32;

// Files and peers give the same numbers to 32-bit and 64-bit programs.
TEST(WordSizeNumber32, LimitsAreThoseOf32Bits) {
   struct Case {
      char const* text;
      // With 0 the prefix decides: "0x10" is 16 and "010" is 8.
      int base;
      int32_t signedValue;
      bool signedInRange;
      uint32_t unsignedValue;
      bool unsignedInRange;
      // What is left after the number, checked for the signed parse only.
      char const* rest;
   };
   // A negative unsigned number wraps while its magnitude fits: -2147483649 gives 4294967296 -
   // 2147483649 = 2147483647, but -4294967296 is one too far and gives the highest value.
   for (Case const& c : std::initializer_list<Case>{
           {"2147483647", 10, 2147483647, true, 2147483647, true, ""},
           {"2147483648", 10, 2147483647, false, 2147483648, true, ""},
           {"-2147483648", 10, INT32_MIN, true, 2147483648, true, ""},
           {"-2147483649", 10, INT32_MIN, false, 2147483647, true, ""},
           {"4294967295", 10, 2147483647, false, 4294967295, true, ""},
           {"4294967296", 10, 2147483647, false, 4294967295, false, ""},
           {"-1", 10, -1, true, 4294967295, true, ""},
           {"-4294967296", 10, INT32_MIN, false, 4294967295, false, ""},
           {"99999999999999999999", 10, 2147483647, false, 4294967295, false, ""},
           {" +0x10z", 0, 16, true, 16, true, "z"},
           {"010", 0, 8, true, 8, true, ""},
           {"ff", 16, 255, true, 255, true, ""},
           {"x", 10, 0, true, 0, true, "x"}}) {
      SCOPED_TRACE(c.text);
      auto number = ParseNumber32<int32_t>(c.text, c.base);
      EXPECT_EQ(number.value, c.signedValue);
      EXPECT_EQ(number.inRange, c.signedInRange);
      EXPECT_STREQ(number.end, c.rest);
      auto positive = ParseNumber32<uint32_t>(c.text, c.base);
      EXPECT_EQ(positive.value, c.unsignedValue);
      EXPECT_EQ(positive.inRange, c.unsignedInRange);
   }
}
