#include "Base/Platform/OsTime.h"
#include "Host/HostClock.h"

#include <chrono>

using namespace std::chrono;

static constexpr u64 ticksPerSecond = 10'000'000;
static constexpr u64 ticksPerMinute = 60 * ticksPerSecond;
static constexpr u64 ticksPerDay = 24 * 60 * ticksPerMinute;
static constexpr sys_days epoch = year(1601) / January / 1;

u64 OsTimeToFileTime(const OsCalendarTime& time) {
    const year_month_day date = year(int(time.year)) / month(time.month) / day(time.day);
    const bool hasDate = time.year >= 1601 && time.year <= 30827 && time.month <= 12 && time.day <= 31 && date.ok();
    if (!hasDate || time.hour > 23 || time.minute > 59 || time.second > 59)
        return 0;
    const u64 days = u64((sys_days(date) - epoch).count());
    return days * ticksPerDay + (time.hour * 60 + time.minute) * ticksPerMinute + time.second * ticksPerSecond;
}

void OsTimeSplitFileTime(OsCalendarTime& out, u64 fileTime) {
    const sys_days date = epoch + days(fileTime / ticksPerDay);
    const year_month_day calendar = date;
    const u32 seconds = u32(fileTime % ticksPerDay / ticksPerSecond);
    out = {u32(int(calendar.year())), u32(calendar.month()), u32(calendar.day()), weekday(date).c_encoding(),
           seconds / 3600, seconds / 60 % 60, seconds % 60};
}

void OsTimeSplitLocalFileTime(OsCalendarTime& out, u64 fileTime) {
    OsTimeSplitFileTime(out, HostClockToLocal(fileTime));
}

u64 OsTimeFromPackedDate(u32 packed) {
    constexpr u64 daysFrom1601To1900 = 109'207;
    return (((packed & 0xFFFF) + daysFrom1601To1900) * 24 * 60 + (packed >> 16)) * ticksPerMinute;
}

u64 OsTimeGetCounter() {
    return HostClockCounter();
}

u32 OsTimeGetClockFormat() {
    return HostLocaleGet().clockFormat;
}
