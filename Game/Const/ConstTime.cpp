/*
 * Turns calendar times and durations into encoded strings for the text engine. File times are
 * first split into local calendar fields, which then fill the numbered places of a text. Names of
 * weekdays, months and units are encoded separately and inserted as nested strings. The texts are
 * chosen by id, and several ids are computed from a base, so they rely on the order of the strings
 * in the text files.
 */
#include "Game/Const/ConstTime.h"

#include "Base/Platform/OsTime.h"
#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"

// Any set other than 0 selects the second group of seven consecutive ids.
u32 ConstTimeGetWeekdayName(u32 weekday, u32 set) {
    ASSERT(weekday < 7);
    return (set ? 1599 : 1592) + weekday;
}

u32 ConstTimeGetMonthName(u32 month, u32 set) {
    ASSERT(month >= 1 && month <= 12);
    // Months count from 1, hence the subtraction: December of set 0 is 1606 + 12 - 1 = 1617, just
    // before the other set begins at 1618.
    return (set ? 1618 : 1606) + month - 1;
}

const char16_t* ConstTimeGetMonthText(u32 month, u32 set) {
    return TextEncodeId(ConstTimeGetMonthName(month, set));
}

static OsCalendarTime ToLocalTime(u64 fileTime) {
    OsCalendarTime time;
    OsTimeSplitLocalFileTime(time, fileTime);
    return time;
}

// Both forms receive the same day, month and year; only the text that arranges them differs.
const char16_t* ConstTimeFormatDate(u32 form, u64 fileTime) {
    const OsCalendarTime time = ToLocalTime(fileTime);
    return TextEncodeIdArgs(form ? 1630 : 61774, {{TextNum2, time.day}, {TextNum3, time.month}, {TextNum4, time.year}});
}

const char16_t* ConstTimeFormatLongDate(u64 fileTime) {
    const OsCalendarTime time = ToLocalTime(fileTime);
    const char16_t* weekday = TextEncodeId(ConstTimeGetWeekdayName(time.dayOfWeek, 0));
    const char16_t* month = ConstTimeGetMonthText(time.month, 0);
    return TextEncodeIdArgs(1631,
                            {{TextEncoded1, weekday},
                             {TextNum2, time.day},
                             {TextEncoded3, month},
                             {TextNum4, time.year}});
}

// Clock times are inserted as text: a number would be formatted in the user's language, without leading zeros.
static std::u16string TwoDigits(u32 value) {
    return StrFormatW(u"%02u", value);
}

const char16_t* ConstTimeFormatTimeOfDay(u32 clockFormat, u64 fileTime) {
    // A 24-hour clock must not ask for a marker, because the hour would then be shown
    // unambiguously and marked as well.
    ASSERT(!(clockFormat & OsClock24Hours) || !(clockFormat & OsClockHasMarker));
    const OsCalendarTime time = ToLocalTime(fileTime);
    // Maps 0 to 23 onto 12, 1, ..., 11, twice: hour 0 gives 11 % 12 + 1 = 12, and hour 13 gives 24
    // % 12 + 1 = 1.
    const u32 hour = clockFormat & OsClock24Hours ? time.hour : (time.hour + 11) % 12 + 1;
    const std::u16string hours = clockFormat & OsClockTwoDigits ? TwoDigits(hour) : StrFormatW(u"%u", hour);
    // The temporary strings live until the end of this statement, so their pointers are valid
    // during the call.
    return TextEncodeIdArgs(clockFormat & OsClockHasMarker ? 1634 : 100275,
                            {{TextStr1, hours.c_str()},
                             {TextStr2, TwoDigits(time.minute).c_str()},
                             {TextEncoded3, TextEncodeId(time.hour < 12 ? 1632 : 1633)}});
}

const char16_t* ConstTimeFormatDuration(u32 seconds) {
    // Minutes wrap at 60, but hours don't wrap at 24: 3725 seconds give 01, 02 and 05, and 360000
    // give 100 hours.
    const std::u16string hour = TwoDigits(seconds / 3600), minute = TwoDigits(seconds / 60 % 60),
                         second = TwoDigits(seconds % 60);
    if (seconds < 3600)
        return TextEncodeIdArgs(31896, {{TextStr2, minute.c_str()}, {TextStr3, second.c_str()}});
    return TextEncodeIdArgs(31895, {{TextStr1, hour.c_str()}, {TextStr2, minute.c_str()}, {TextStr3, second.c_str()}});
}

static const char16_t* EncodeUnit(TimeUnit unit) {
    ASSERT(unit <= TimeUnit::Years);
    // The unit names have consecutive ids in the order of TimeUnit, so reordering the enum would
    // change the names shown.
    return TextEncodeId(1636 + u32(unit));
}

// Leftover seconds are dropped, not rounded: 3725 seconds give 1 hour and 2 minutes.
const char16_t* ConstTimeFormatHoursMinutes(u32 seconds) {
    return TextEncodeIdArgs(59835, {{TextNum1, seconds / 3600}, {TextEncoded1, EncodeUnit(TimeUnit::Hours)},
                                    {TextNum2, seconds / 60 % 60}, {TextEncoded2, EncodeUnit(TimeUnit::Minutes)}});
}

const char16_t* ConstTimeFormatSplitDuration(TimeUnit unit, u32 count) {
    return TextEncodeIdArgs(1635, {{TextNum1, count}, {TextEncoded1, EncodeUnit(unit)}});
}

const char16_t* ConstTimeFormatDurationUnit(u32 seconds) {
    TimeUnit unit;
    u32 count;
    TimeSplitDuration(seconds, &unit, &count);
    return ConstTimeFormatSplitDuration(unit, count);
}
