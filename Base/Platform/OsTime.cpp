/*
 * Converts between calendar fields and file times by splitting a time into whole days since EPOCH
 * and a remainder within the day. The chrono library handles the days, including leap years, and
 * integer arithmetic handles the rest.
 */
#include "Base/Platform/OsTime.h"
#include "Host/HostClock.h"

#include <chrono>

using namespace std::chrono;

static constexpr u64 TICKS_PER_SECOND = 10'000'000;
static constexpr u64 TICKS_PER_MINUTE = 60 * TICKS_PER_SECOND;
static constexpr u64 TICKS_PER_DAY = 24 * 60 * TICKS_PER_MINUTE;
static constexpr sys_days EPOCH = year(1601) / January / 1;

u64 OsTimeToFileTime(const OsCalendarTime& time) {
    const year_month_day date = year(int(time.year)) / month(time.month) / day(time.day);
    // Month and day are checked as plain numbers too, because chrono stores them in a narrower
    // type. date.ok() then rejects days such as 30 February.
    const bool hasDate = time.year >= 1601 && time.year <= 30827 && time.month <= 12 && time.day <= 31 && date.ok();
    if (!hasDate || time.hour > 23 || time.minute > 59 || time.second > 59)
        return 0;
    const u64 days = u64((sys_days(date) - EPOCH).count());
    return days * TICKS_PER_DAY + (time.hour * 60 + time.minute) * TICKS_PER_MINUTE + time.second * TICKS_PER_SECOND;
}

void OsTimeSplitFileTime(OsCalendarTime& out, u64 fileTime) {
    const sys_days date = EPOCH + days(fileTime / TICKS_PER_DAY);
    const year_month_day calendar = date;
    // Fractions of a second are dropped. 45,296 seconds split into 12:34:56.
    const u32 seconds = u32(fileTime % TICKS_PER_DAY / TICKS_PER_SECOND);
    out = {u32(int(calendar.year())), u32(calendar.month()), u32(calendar.day()), weekday(date).c_encoding(),
           seconds / 3600, seconds / 60 % 60, seconds % 60};
}

void OsTimeSplitLocalFileTime(OsCalendarTime& out, u64 fileTime) {
    OsTimeSplitFileTime(out, HostClockToLocal(fileTime));
}

u64 OsTimeFromPackedDate(u32 packed) {
    constexpr u64 daysFrom1601To1900 = 109'207;
    // For example, 0x003C0001 is day 1 and minute 60, which is 1900-01-02 01:00.
    return (((packed & 0xFFFF) + daysFrom1601To1900) * 24 * 60 + (packed >> 16)) * TICKS_PER_MINUTE;
}

u64 OsTimeGetCounter() {
    return HostClockCounter();
}

u32 OsTimeGetClockFormat() {
    return HostLocaleGet().clockFormat;
}
