/*
 * Checks that repeated calls walk through a text token by token, and that numbers are accepted
 * only when they fill the token and fit the type.
 */
#include <tavrik/lib/strUtil.h>

#include <gtest/gtest.h>

#include "lib/misc/heapText.h"

using Tavrik::Lib::HeapText;

TEST(StrUtil, IndexStandsOnTheByteThatEndedTheToken) {
   unsigned index = 0;
   auto next = [&] { return HeapText(StrUtil_GetNextToken(&index, "  a,b", " ,")); };
   EXPECT_STREQ(next().get(), "a");
   // The token "a" lies at 2, so the index stops at 3, on the comma, which the next call skips.
   EXPECT_EQ(index, 3u);
   EXPECT_STREQ(next().get(), "b");
   EXPECT_EQ(index, 5u);
   EXPECT_EQ(next(), nullptr);
   EXPECT_EQ(next(), nullptr);
}

TEST(WordSizeStrUtil, WholeTextMustBeANumberInRange) {
   // The values are expected even where ok is false: 12345678901 is held at INT32_MAX by the
   // 32-bit reader, while the 64-bit one takes it whole.
   struct Case {
      char const* text;
      int32_t value;
      bool ok;
      int64_t value64;
      bool ok64;
   };
   for (Case const& c :
        std::initializer_list<Case>{{"12x", 12, false, 12, false},
                                    {"0x10", 16, true, 16, true},
                                    {"12345678901", INT32_MAX, false, 12345678901, true},
                                    {"-9223372036854775808", INT32_MIN, false, INT64_MIN, true},
                                    {"9223372036854775808", INT32_MAX, false, INT64_MAX, false}}) {
      SCOPED_TRACE(c.text);
      // Starts as the opposite of what is expected, so a call that leaves it unset fails.
      bool ok = !c.ok;
      EXPECT_EQ(StrUtil_StrToInt(&ok, c.text), c.value);
      EXPECT_EQ(ok, c.ok);
      int64_t value = 0;
      EXPECT_EQ(StrUtil_StrToInt64(&value, c.text), c.ok64);
      EXPECT_EQ(value, c.value64);
   }
}

TEST(StrUtil, MissingNumberIsNoNumber) {
   unsigned index = 0;
   bool ok = true;
   EXPECT_EQ(StrUtil_GetNextIntToken(&ok, &index, "7, ", ", "), 7);
   EXPECT_TRUE(ok);
   EXPECT_EQ(StrUtil_GetNextIntToken(&ok, &index, "7, ", ", "), 0);
   EXPECT_FALSE(ok);
   int64_t value;
   EXPECT_FALSE(StrUtil_GetNextInt64Token(&value, &index, "7, ", ", "));
}
