/*
 * Converts between microseconds since 1970, calendar fields and text. The constructors fill the
 * same fields from numbers, an ISO text or a time; GetUtcTime and the printing methods read them
 * back. utcOffset holds the minutes to add to the fields to get UTC, so its sign is the opposite
 * of the printed one: "+01:00" is stored as -60. Reading is strict about the form but does not
 * check ranges, whereas printing clamps the fields.
 */
#include <tavrik/system/dateTime.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>

#include <tavrik/assert.h>
#include <tavrik/exception.h>

#include "system/time/timeOfDay.h"

namespace Tavrik::System {

namespace {

// Clamping keeps the output at exactly two digits whatever the value: 13 with a highest of 12
// prints as "12", -1 as "00". The buffer sizes below rest on this.
char* PutTwoDigits(char* out, int value, int highest) {
   value = std::clamp(value, 0, highest);
   *out++ = char('0' + value / 10);
   *out++ = char('0' + value % 10);
   return out;
}

char* PutThreeDigits(char* out, int value) {
   value = std::clamp(value, 0, 999);
   *out++ = char('0' + value / 100);
   return PutTwoDigits(out, value % 100, 99);
}

// 120 becomes "12", 5 "005" and 0 nothing.
char* PutFraction(char* out, int value) {
   char* end = PutThreeDigits(out, value);
   while (end != out && end[-1] == '0') --end;
   return end;
}

// Reads a text from its start; whatever is missing or wrong throws.
class IsoReader {
public:
   // Keeps a reference, so the text must outlive the reader.
   explicit IsoReader(std::string const& text) : _text(text) {}

   void Require(bool condition) const {
      if (!condition) throw DateTimeFormatException();
   }
   size_t Left() const { return _text.size() - _position; }
   char Next() {
      Require(Left() > 0);
      return _text[_position++];
   }
   void Expect(char c) { Require(Next() == c); }

   int Digit() {
      Require(AtDigit());
      return _text[_position++] - '0';
   }
   int TwoDigits() {
      int tens = Digit();
      return tens * 10 + Digit();
   }
   // Missing digits count as 0.
   int ThreeFractionDigits() {
      int value = 0;
      // ".5" reads as 500. For ".12345" the first call gives 123, and the second goes on from
      // there and gives 450.
      for (int i = 0; i < 3; ++i) value = value * 10 + (AtDigit() ? Digit() : 0);
      return value;
   }
   void SkipDigits() {
      while (AtDigit()) ++_position;
   }

private:
   bool AtDigit() const { return Left() > 0 && '0' <= _text[_position] && _text[_position] <= '9'; }

   std::string const& _text;
   size_t _position = 0;
};

}

DateTime::DateTime(int year, int month, int day, int hour, int minute, double second)
   : century(year / 100),
     year(year % 100),
     month(month),
     day(day),
     dayOfWeek(DayOfWeek(year, month, day)),
     hour(hour),
     minute(minute),
     second(int32_t(std::floor(second))) {
   // 9.0425 gives second 9 and 42.5 milliseconds, hence millisecond 42 and microsecond 500. Only
   // the last step rounds, which evens out what binary fractions lose.
   double milliseconds = (second - this->second) * 1000;
   millisecond = int32_t(std::floor(milliseconds));
   microsecond = int32_t(std::round((milliseconds - millisecond) * 1000));
}

DateTime::DateTime(std::string const& text) {
   size_t constexpr kShortest = 19;
   IsoReader in(text);
   in.Require(text.size() >= kShortest);
   century = in.TwoDigits();
   year = in.TwoDigits();
   in.Expect('-');
   month = in.TwoDigits();
   in.Expect('-');
   day = in.TwoDigits();
   in.Expect('T');
   hour = in.TwoDigits();
   in.Expect(':');
   minute = in.TwoDigits();
   in.Expect(':');
   second = in.TwoDigits();
   dayOfWeek = DayOfWeek(century * 100 + year, month, day);
   if (in.Left() == 0) return;

   char next = in.Next();
   if (next == '.') {
      millisecond = in.ThreeFractionDigits();
      microsecond = in.ThreeFractionDigits();
      // Digits after the sixth are dropped, not rounded.
      in.SkipDigits();
      if (in.Left() == 0) return;
      next = in.Next();
   }
   if (next != 'Z') {
      in.Require(next == '+' || next == '-');
      int hours = in.TwoDigits();
      in.Expect(':');
      int minutes = in.TwoDigits();
      // A clock ahead of UTC has to lose time: 13:05 at +01:00 gives -60 and thus 12:05 UTC.
      utcOffset = (hours * 60 + minutes) * (next == '-' ? 1 : -1);
   }
   in.Require(in.Left() == 0);
}

DateTime::DateTime(int64_t microseconds, bool local) {
   time_t seconds = microseconds / 1'000'000;
   tm fields = {};
   if (local) {
      localtime_r(&seconds, &fields);
      isDst = fields.tm_isdst != 0;
      // tm_gmtoff counts seconds east of UTC, so 7200 becomes -120.
      utcOffset = int32_t(-fields.tm_gmtoff / 60);
   } else {
      gmtime_r(&seconds, &fields);
   }
   // tm_year counts from 1900: 124 for 2024 gives century 1 + 19 = 20 and year 24.
   century = fields.tm_year / 100 + 19;
   year = fields.tm_year % 100;
   month = fields.tm_mon + 1;
   day = fields.tm_mday;
   dayOfWeek = fields.tm_wday;
   hour = fields.tm_hour;
   minute = fields.tm_min;
   second = fields.tm_sec;
   // A rest of 123456 microseconds splits into 123 and 456.
   millisecond = microseconds % 1'000'000 / 1000;
   microsecond = microseconds % 1000;
}

int DateTime::DayOfWeek(int year, int month, int day) {
   // January and February take their leap days from the year before, since this year's comes after
   // them. For 2024-02-29, day becomes 2053 and year 2023; the sum is 5 + 2053 + 4 + 505 - 20 + 5
   // = 2552, and its remainder by 7 is 4, a Thursday. Sunday is 0.
   if (month < 3) {
      day += year;
      --year;
   } else {
      day += year - 2;
   }
   return (23 * month / 9 + day + 4 + year / 4 - year / 100 + year / 400) % 7;
}

int64_t DateTime::GetUtcTime() const {
   tm fields = {};
   fields.tm_sec = second;
   // May fall outside 0 to 59; timegm carries it into hours and days. Minute 5 with offset -60 at
   // 13 hours becomes 12:05.
   fields.tm_min = minute + utcOffset;
   fields.tm_hour = hour;
   fields.tm_mday = day;
   fields.tm_mon = month - 1;
   fields.tm_year = century * 100 + year - 1900;
   time_t seconds = timegm(&fields);
   if (seconds == -1) throw InvalidArgumentException();
   return int64_t(seconds) * 1'000'000 + millisecond * 1000 + microsecond;
}

std::string DateTime::ToString() const {
   char buffer[40];
   char* end = PutShortDateTime(buffer, 'T');
   if (microsecond != 0) {
      *end++ = '.';
      // The milliseconds keep their zeros when microseconds follow: 0 and 250 give "000" and "25",
      // so ".00025".
      end = PutFraction(PutThreeDigits(end, millisecond), microsecond);
   } else if (millisecond != 0) {
      *end++ = '.';
      end = PutFraction(end, millisecond);
   }
   if (utcOffset == 0) {
      *end++ = 'Z';
   } else {
      *end++ = utcOffset > 0 ? '-' : '+';
      end = PutTwoDigits(end, std::abs(utcOffset) / 60, 14);
      *end++ = ':';
      end = PutTwoDigits(end, std::abs(utcOffset) % 60, 59);
   }
   return {buffer, end};
}

std::string DateTime::ToShortString() const {
   char buffer[24];
   // The point overwrites the end mark written by PutShortTime; the string is built from two
   // pointers and needs none.
   char* end = PutShortDateTime(buffer, ' ');
   *end++ = '.';
   return {buffer, PutThreeDigits(end, millisecond)};
}

char* DateTime::ToShortStringDate(char* buffer, unsigned int size) const {
   TAVRIK_ASSERT_TEXT(buffer, "charBuffer");
   // Ten characters of date, the separator and the end mark make 12.
   TAVRIK_ASSERT_TEXT(size >= 12, "bufSize >= (sizeof(dateFmt)/sizeof(dateFmt[0]))");
   PutShortDate(buffer, ' ');
   return buffer;
}

char* DateTime::ToShortStringTime(char* buffer, unsigned int size) const {
   // Twelve characters and the end mark make 13. Here a null or short buffer is returned
   // untouched, where the date form asserts.
   if (!buffer || size < 13) return buffer;
   char* end = PutShortTime(buffer);
   *end++ = '.';
   *PutThreeDigits(end, millisecond) = '\0';
   return buffer;
}

// Terminates the text but returns the position of the end mark, so that the next piece overwrites
// it.
char* DateTime::PutShortDate(char* buffer, char separator) const {
   buffer = PutTwoDigits(buffer, century, 99);
   buffer = PutTwoDigits(buffer, year, 99);
   *buffer++ = '-';
   buffer = PutTwoDigits(buffer, month, 12);
   *buffer++ = '-';
   buffer = PutTwoDigits(buffer, day, 31);
   *buffer++ = separator;
   *buffer = '\0';
   return buffer;
}

char* DateTime::PutShortTime(char* buffer) const {
   buffer = PutTwoDigits(buffer, hour, 23);
   *buffer++ = ':';
   buffer = PutTwoDigits(buffer, minute, 59);
   *buffer++ = ':';
   buffer = PutTwoDigits(buffer, second, 59);
   *buffer = '\0';
   return buffer;
}

char* DateTime::PutShortDateTime(char* buffer, char separator) const {
   return PutShortTime(PutShortDate(buffer, separator));
}

DateTime DateTimeFromUtc(int64_t microseconds, bool local) {
   return DateTime(microseconds, local);
}

DateTime GetUtcDateTime() {
   return DateTime(GetTimeOfDay(), false);
}

DateTime GetLocalDateTime() {
   return DateTime(GetTimeOfDay(), true);
}

}
