#pragma once
#include "Base/rtl/Types.h"

// The calendar, and the clock format of the user's country. File times are in units of 100 ns since 1601-01-01.

struct OsCalendarTime {
    u32 year;
    u32 month;          // 1 to 12
    u32 day;            // 1 to 31
    u32 dayOfWeek;      // 0 Sunday
    u32 hour, minute, second;
};

u64  OsTimeToFileTime(const OsCalendarTime& time);      // 0 for an invalid date; `dayOfWeek` is ignored
void OsTimeSplitFileTime(OsCalendarTime& out, u64 fileTime);
void OsTimeSplitLocalFileTime(OsCalendarTime& out, u64 fileTime);   // in the user's time zone
u64  OsTimeFromPackedDate(u32 packed);                 // low half: days since 1900-01-01, high half: minutes of the day

u64  OsTimeGetCounter();                                // ns, for measuring durations

enum : u32 { OsClock24Hours = 1, OsClockHasMarker = 2, OsClockTwoDigits = 4 };
u32  OsTimeGetClockFormat();
