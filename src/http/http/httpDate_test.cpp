/*
 * Checks the date text by formatting known UTC times through MessageFormatter, which exercises
 * both overloads of Format, and checks which quotes StripQuotes removes.
 */
#include <tavrik/http/httpDate.h>

#include <gtest/gtest.h>

#include <tavrik/system/dateTime.h>

using namespace Tavrik;
using namespace Tavrik::Http;

TEST(HttpDate, Text) {
   struct {
      System::DateTime date;
      char const* text;
   } const cases[] = {
      {{1994, 11, 6, 8, 49, 37}, "Sun, 6 Nov 1994 08:49:37 GMT"},
      {{1999, 12, 31, 23, 59, 59}, "Fri, 31 Dec 1999 23:59:59 GMT"},
      {{2010, 3, 1, 0, 0, 0}, "Mon, 1 Mar 2010 00:00:00 GMT"},
   };
   for (auto const& [date, text] : cases) {
      EXPECT_EQ(MessageFormatter::ASPrint("%1", HttpDateFormatter(date.GetUtcTime())), text);
   }
}

// Blanks around a quoted text go with the quotes, while those inside stay. Without a pair the text
// is kept whole, but a lone quote gives an empty text.
TEST(StripQuotes, OnlyPairsGo) {
   struct {
      char const *text, *stripped;
   } const cases[] = {
      {"\"abc\"", "abc"}, {" \"a \" ", "a "}, {" abc ", " abc "}, {" \"abc ", " \"abc "},
      {"\"", ""},         {"\"\"", ""},       {"", ""},           {"  ", "  "},
   };
   for (auto const& [text, stripped] : cases) EXPECT_EQ(StripQuotes(text), stripped) << text;
}
