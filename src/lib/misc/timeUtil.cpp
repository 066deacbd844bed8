#include <tavrik/lib/timeUtil.h>

#include <cstring>
#include <ctime>
#include <tuple>

#include "lib/misc/fatal.h"
#include "lib/misc/heapText.h"

using namespace Tavrik::Lib;

namespace {

uint32_t DaysIn(uint32_t year, uint32_t month) {
   bool leap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
   switch (month) {
      case 2:
         return leap ? 29 : 28;
      case 4:
      case 6:
      case 9:
      case 11:
         return 30;
      default:
         return 31;
   }
}

auto Day(TimeUtil_Date const& date) {
   return std::tie(date.year, date.month, date.day);
}

auto Time(TimeUtil_Date const& date) {
   return std::tie(date.hour, date.minute, date.second);
}

}

void TimeUtil_PopulateWithCurrent(Bool local, TimeUtil_Date* date) {
   time_t now = time(nullptr);
   tm parts;
   if (!(local ? localtime_r(&now, &parts) : gmtime_r(&now, &parts))) NotImplemented();
   *date = {uint32_t(parts.tm_year + 1900), uint32_t(parts.tm_mon + 1), uint32_t(parts.tm_mday),
            uint32_t(parts.tm_hour),        uint32_t(parts.tm_min),     uint32_t(parts.tm_sec)};
}

void TimeUtil_DaysAdd(TimeUtil_Date* date, unsigned days) {
   for (; days > 0; --days) {
      if (++date->day <= DaysIn(date->year, date->month)) continue;
      date->day = 1;
      if (++date->month <= 12) continue;
      date->month = 1;
      ++date->year;
   }
}

Bool TimeUtil_DateLowerThan(TimeUtil_Date const* date1, TimeUtil_Date const* date2) {
   return std::tuple(Day(*date1), Time(*date1)) < std::tuple(Day(*date2), Time(*date2));
}

unsigned TimeUtil_DaysLeft(TimeUtil_Date const* date) {
   unsigned constexpr kLimit = 1025;
   TimeUtil_Date today;
   TimeUtil_PopulateWithCurrent(true, &today);
   unsigned days = 0;
   for (; days < kLimit && Day(today) < Day(*date); ++days) TimeUtil_DaysAdd(&today, 1);
   return days;
}

char* TimeUtil_GetTimeFormat(int64_t time) {
   time_t const seconds = time;
   char text[26];
   if (seconds != time || !ctime_r(&seconds, text)) return nullptr;
   return NewText({text, strcspn(text, "\n")});
}
