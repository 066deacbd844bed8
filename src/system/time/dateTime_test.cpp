/*
 * Checks how DateTime reads, prints and computes, against fixed texts and times. The local zone
 * test sets TZ for the whole process and leaves it set, which tests that run later must allow for.
 */
#include <tavrik/system/dateTime.h>

#include <cstdlib>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

using Tavrik::System::DateTime;

TEST(DateTime, IsoTextsReadAndPrintBack) {
   struct Case {
      char const* text;
      int64_t time;
      char const* printed;
   };
   // Printing normalizes: a missing zone becomes Z, trailing zeros of the fraction go, and so do
   // digits after the sixth. 13:05:09.5 at +01:00 lies 3600 seconds before the same clock time in
   // UTC. 2100 is no leap year, so its March 1 checks the century rule.
   for (Case const& c : std::initializer_list<Case>{
           {"2024-02-29T13:05:09", 1709211909000000, "2024-02-29T13:05:09Z"},
           {"2024-02-29T13:05:09Z", 1709211909000000, "2024-02-29T13:05:09Z"},
           {"2024-02-29T13:05:09.Z", 1709211909000000, "2024-02-29T13:05:09Z"},
           {"2024-02-29T13:05:09.1234567Z", 1709211909123456, "2024-02-29T13:05:09.123456Z"},
           {"2024-02-29T13:05:09.12345", 1709211909123450, "2024-02-29T13:05:09.12345Z"},
           {"2024-02-29T13:05:09.5+01:00", 1709208309500000, "2024-02-29T13:05:09.5+01:00"},
           {"2024-02-29T13:05:09.005-05:30", 1709231709005000, "2024-02-29T13:05:09.005-05:30"},
           {"2024-02-29T13:05:09.00025Z", 1709211909000250, "2024-02-29T13:05:09.00025Z"},
           {"2100-03-01T00:00:00Z", 4107542400000000, "2100-03-01T00:00:00Z"},
           {"1969-12-31T00:00:00Z", -86400000000, "1969-12-31T00:00:00Z"}}) {
      SCOPED_TRACE(c.text);
      DateTime date{std::string(c.text)};
      EXPECT_EQ(date.GetUtcTime(), c.time);
      EXPECT_EQ(date.ToString(), c.printed);
   }
}

TEST(DateTime, OtherTextsAreRefused) {
   // The text with the one-digit month has 21 characters, so it passes the length check and fails
   // at the missing digit.
   for (std::string text :
        {"", "2024-02-29", "2024-02-29 13:05:09Z", "2024-02-29T13:05:09Zx", "2024-02-29T13:05:09x",
         "2024-02-29T13:05:09+1:00", "2024-02-29T13:05:09+01:000", "2024-02-29T13:05:09+01:0",
         "2024-02-29T13:05:09.5 ", "2024-2-29T13:05:09.00", "2024-02-29T13:05: 9"}) {
      SCOPED_TRACE(text);
      EXPECT_THROW(DateTime{text}, Tavrik::DateTimeFormatException);
   }
}

// Log files, tickets and certificates outlive 2038, whatever the word size.
TEST(WordSizeDateTime, MicrosecondsBreakDownInTheLocalZone) {
   // Spells out the rules of the zone, so that no zone database is needed.
   setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
   tzset();
   DateTime summer(4086504000123456, true);
   EXPECT_EQ(summer.ToString(), "2099-06-30T14:00:00.123456+02:00");
   EXPECT_TRUE(summer.isDst);
   EXPECT_EQ(summer.dayOfWeek, DateTime::DayOfWeek(2099, 6, 30));
   EXPECT_EQ(summer.GetUtcTime(), 4086504000123456);

   DateTime utc(4086504000123456, false);
   EXPECT_EQ(utc.ToShortString(), "2099-06-30 12:00:00.123");
   EXPECT_FALSE(utc.isDst);

   DateTime early(-1, false);
   EXPECT_EQ(early.microsecond, -1);
   EXPECT_EQ(early.ToString(), "1970-01-01T00:00:00.000Z");
}

TEST(DateTime, FieldsMakeUtc) {
   DateTime date(2024, 2, 29, 13, 5, 9.0425);
   EXPECT_EQ(date.ToString(), "2024-02-29T13:05:09.0425Z");
   EXPECT_EQ(date.dayOfWeek, 4);
   EXPECT_EQ(DateTime::DayOfWeek(2000, 1, 1), 6);
   // Second -1 is the value that GetUtcTime takes for a failure of timegm.
   EXPECT_THROW(DateTime(1969, 12, 31, 23, 59, 59).GetUtcTime(), Tavrik::InvalidArgumentException);
}

TEST(DateTime, ShortFormsStayWithinTheirBuffers) {
   // Month, day, hour and minute are out of range and print as 12, 31, 23 and 59. The 62.5
   // milliseconds print as 062. Both arrays have the smallest size that is accepted.
   DateTime date(2024, 13, 40, 25, 61, 9.0625);
   char day[12];
   char time[13] = "untouched";
   EXPECT_STREQ(date.ToShortStringDate(day, sizeof day), "2024-12-31 ");
   EXPECT_STREQ(date.ToShortStringTime(time, 12), "untouched");
   EXPECT_STREQ(date.ToShortStringTime(time, 13), "23:59:09.062");
}
