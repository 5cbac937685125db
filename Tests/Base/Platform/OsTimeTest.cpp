/*
 * Checks conversions between calendar dates, packed dates and file times, which count units of 100
 * ns from the start of 1601. The fourth field of a calendar time is the day of the week, with
 * Sunday as 0.
 */
#include "Base/Platform/OsTime.h"

#include <gtest/gtest.h>

TEST(OsTime, ConvertsBetweenCalendarAndFileTime) {
    constexpr u64 second = 10'000'000, day = 86400 * second;
    struct { OsCalendarTime time; u64 fileTime; } cases[] = {
        {{1601, 1, 2, 2, 0, 0, 0}, day},
        {{1970, 1, 1, 4, 0, 0, 0}, 11'644'473'600 * second},
        {{2000, 2, 29, 2, 23, 59, 59}, 11'644'473'600 * second + 951'868'799 * second},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(OsTimeToFileTime(c.time), c.fileTime);
        OsCalendarTime split;
        // One unit more than a whole second has to be dropped by the split.
        OsTimeSplitFileTime(split, c.fileTime + 1);
        EXPECT_EQ(0, memcmp(&split, &c.time, sizeof split)) << c.time.year;
    }
    // 1900 wasn't a leap year, 1600 lies before the first file time, and month 257 would pass as
    // January if it were cut to 8 bits.
    for (const OsCalendarTime& invalid :
         {OsCalendarTime{1900, 2, 29}, {2001, 13, 1}, {2001, 0, 1}, {1600, 1, 1}, {2001, 1, 1, 0, 24}, {2001, 257, 1}})
        EXPECT_EQ(OsTimeToFileTime(invalid), 0u) << invalid.year << "-" << invalid.month;
    EXPECT_EQ(OsTimeFromPackedDate(0), OsTimeToFileTime({1900, 1, 1}));
    // The low half counts days from the start of 1900 and the high half minutes: 31 days lead to
    // February 1, and 90 minutes to 1:30.
    EXPECT_EQ(OsTimeFromPackedDate(90u << 16 | 31), OsTimeToFileTime({1900, 2, 1, 0, 1, 30}));
}
