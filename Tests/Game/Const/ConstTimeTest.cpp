#include "Game/Const/ConstTime.h"

#include "Base/Platform/OsTime.h"
#include "Engine/Text/Text.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

using std::u16string;

static u64 TimeAt(u32 hour, u32 minute) {
    setenv("TZ", "UTC0", 1);
    tzset();
    return OsTimeToFileTime({2024, 2, 29, 0, hour, minute, 0});
}

TEST(ConstTime, FormatsTimeAsTheUserPrefers) {
    struct { u32 flags, hour, minute, text; const char16_t *hours, *minutes; u32 marker; } cases[] = {
        {0, 0, 5, 100275, u"12", u"05", 1632},
        {OsClock24Hours, 0, 5, 100275, u"0", u"05", 1632},
        {OsClock24Hours | OsClockTwoDigits, 0, 5, 100275, u"00", u"05", 1632},
        {OsClockHasMarker, 12, 0, 1634, u"12", u"00", 1633},
        {OsClockHasMarker | OsClockTwoDigits, 13, 59, 1634, u"01", u"59", 1633},
    };
    for (const auto& c : cases) {
        const u16string expected = TextEncodeIdArgs(
            c.text, {{TextStr1, c.hours}, {TextStr2, c.minutes}, {TextEncoded3, TextEncodeId(c.marker)}});
        EXPECT_EQ(ConstTimeFormatTimeOfDay(c.flags, TimeAt(c.hour, c.minute)), expected) << c.hour << ":" << c.minute;
    }
}

TEST(ConstTime, FormatsDates) {
    EXPECT_EQ(ConstTimeFormatDate(1, TimeAt(0, 0)),
              u16string(TextEncodeIdArgs(1630, {{TextNum2, 29}, {TextNum3, 2}, {TextNum4, 2024}})));
    EXPECT_EQ(ConstTimeFormatLongDate(TimeAt(0, 0)),
              u16string(TextEncodeIdArgs(1631, {{TextEncoded1, TextEncodeId(1596)}, {TextNum2, 29},
                                                {TextEncoded3, TextEncodeId(1607)}, {TextNum4, 2024}})));
}

TEST(ConstTime, FormatsDurations) {
    const auto encodeClock = [](const char16_t* hours, const char16_t* minutes, const char16_t* seconds) {
        return u16string(TextEncodeIdArgs(31895, {{TextStr1, hours}, {TextStr2, minutes}, {TextStr3, seconds}}));
    };
    EXPECT_EQ(ConstTimeFormatDuration(59), u16string(TextEncodeIdArgs(31896, {{TextStr2, u"00"}, {TextStr3, u"59"}})));
    EXPECT_EQ(ConstTimeFormatDuration(3'600), encodeClock(u"01", u"00", u"00"));
    EXPECT_EQ(ConstTimeFormatDuration(360'061), encodeClock(u"100", u"01", u"01"));

    struct { u32 seconds, count, unit; } cases[] = {
        {59, 59, 1636}, {90, 1, 1637}, {86'400, 1, 1639}, {31'556'926, 1, 1642}};
    for (const auto& c : cases)
        EXPECT_EQ(ConstTimeFormatDurationUnit(c.seconds),
                  u16string(TextEncodeIdArgs(1635, {{TextNum1, c.count}, {TextEncoded1, TextEncodeId(c.unit)}})));
}
