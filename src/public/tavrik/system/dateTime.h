#pragma once

#include <cstdint>
#include <string>

#include <tavrik/api.h>

namespace Tavrik::System {

// Calendar time, held by value. Fields are not validated; the text forms clamp each to its range.
class TAVRIK_API DateTime {
public:
   DateTime() = default;
   // UTC.
   DateTime(int year, int month, int day, int hour, int minute, double second);
   // ISO 8601: 2024-02-29T13:05:09.5+01:00. Anything else throws DateTimeFormatException.
   explicit DateTime(std::string const& text);
   // Microseconds since 1970, broken down as UTC or as the process's local time.
   DateTime(int64_t microseconds, bool local);

   static int DayOfWeek(int year, int month, int day);

   // Microseconds since 1970. Throws InvalidArgumentException for fields that do not convert.
   int64_t GetUtcTime() const;

   std::string ToString() const;       // 2024-02-29T13:05:09.5+01:00
   std::string ToShortString() const;  // 2024-02-29 13:05:09.500
   // "2024-02-29 ", into at least 12 bytes. Returns the buffer.
   char* ToShortStringDate(char* buffer, unsigned int size) const;
   // "13:05:09.500", into at least 13 bytes; a smaller buffer stays untouched. Returns the buffer.
   char* ToShortStringTime(char* buffer, unsigned int size) const;

   // Write into 12, 9 and 20 bytes and return the terminating zero byte.
   char* PutShortDate(char* buffer, char separator) const;
   char* PutShortTime(char* buffer) const;
   char* PutShortDateTime(char* buffer, char separator) const;

   int32_t century = 0;
   int32_t year = 0;  // within the century
   int32_t month = 0;
   int32_t day = 0;
   int32_t dayOfWeek = 0;  // 0 is Sunday
   int32_t hour = 0;
   int32_t minute = 0;
   int32_t second = 0;
   int32_t millisecond = 0;
   int32_t microsecond = 0;  // within the millisecond
   int32_t utcOffset = 0;    // minutes west of UTC
   bool isDst = false;
};

TAVRIK_API DateTime DateTimeFromUtc(int64_t microseconds, bool local);
TAVRIK_API DateTime GetUtcDateTime();
TAVRIK_API DateTime GetLocalDateTime();

}
