#pragma once
#include "Base/rtl/Time.h"

// Times and durations as encoded strings. Times are file times, shown in the user's time zone.

// Names as text ids. `set` is 0 for long names and 1 for short ones.
u32 ConstTimeGetWeekdayName(u32 weekday, u32 set);      // 0 is Sunday
u32 ConstTimeGetMonthName(u32 month, u32 set);          // 1 to 12
const char16_t* ConstTimeGetMonthText(u32 month, u32 set);

const char16_t* ConstTimeFormatDate(u32 form, u64 fileTime);
const char16_t* ConstTimeFormatLongDate(u64 fileTime);

const char16_t* ConstTimeFormatTimeOfDay(u32 clockFormat, u64 fileTime);      // flags of OsTimeGetClockFormat

const char16_t* ConstTimeFormatDuration(u32 seconds);           // 01:02:03, or 02:03 if it is less than an hour
const char16_t* ConstTimeFormatHoursMinutes(u32 seconds);
const char16_t* ConstTimeFormatDurationUnit(u32 seconds);       // in the largest unit of which there is at least one
const char16_t* ConstTimeFormatSplitDuration(TimeUnit unit, u32 count);
