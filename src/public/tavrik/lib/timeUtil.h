#pragma once

#include <tavrik/lib/basicTypes.h>

struct TimeUtil_Date {
   uint32_t year;
   uint32_t month;  // 1-12
   uint32_t day;    // 1-31
   uint32_t hour;
   uint32_t minute;
   uint32_t second;
};

extern "C" {

TAVRIK_API void TimeUtil_PopulateWithCurrent(Bool local, TimeUtil_Date* date);
TAVRIK_API void TimeUtil_DaysAdd(TimeUtil_Date* date, unsigned days);
TAVRIK_API Bool TimeUtil_DateLowerThan(TimeUtil_Date const* date1, TimeUtil_Date const* date2);
// From today on, at most 1025.
TAVRIK_API unsigned TimeUtil_DaysLeft(TimeUtil_Date const* date);
// A new text of 24 characters, or null.
TAVRIK_API char* TimeUtil_GetTimeFormat(int64_t time);
}
