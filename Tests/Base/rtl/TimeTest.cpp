/*
 * Checks conversions between seconds since 2001 and file times, the splitting of durations, and
 * the simulated clock. That clock is stored in the thread's property table, so it needs a table,
 * must be set and then switched on, and applies only while that table is selected.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/Time.h"

#include <gtest/gtest.h>

TEST(Time, CountsSecondsSince2001) {
    EXPECT_EQ(TimeSecondsToFileTime(0), 126'227'808'000'000'000u);
    // File times count units of 100 ns, so 20,000,000 of them are 2 seconds.
    EXPECT_EQ(TimeFileTimeToSeconds(126'227'808'000'000'000u + 20'000'000), 2u);
    EXPECT_EQ(TimeGetSeconds() / 60, TimeGetMinutes());
}

// Counts are rounded down: 604,799 seconds are one less than a week and give 6 days.
TEST(Time, ExpressesDurationInLargestUnit) {
    struct { u32 seconds; TimeUnit unit; u32 count; } cases[] = {
        {0, TimeUnit::Seconds, 0},         {59, TimeUnit::Seconds, 59},   {60, TimeUnit::Minutes, 1},
        {3'599, TimeUnit::Minutes, 59},    {86'399, TimeUnit::Hours, 23}, {604'799, TimeUnit::Days, 6},
        {2'629'743, TimeUnit::Weeks, 4},   {31'556'925, TimeUnit::Months, 11},
        {31'556'926, TimeUnit::Years, 1},
    };
    for (const auto& c : cases) {
        TimeUnit unit;
        u32 count;
        TimeSplitDuration(c.seconds, &unit, &count);
        EXPECT_EQ(unit, c.unit) << c.seconds;
        EXPECT_EQ(count, c.count) << c.seconds;
    }
}

TEST(Time, ThreadCanHaveSimulatedClock) {
    PropTable* table = PropTableCreate(0);
    PropSetThreadTable(table);
    u64 start = TimeSecondsToFileTime(100);
    TimeSetSimulated(0xFFFFFFF0, start);
    EXPECT_NE(TimeGetFileTime(), start);    // the simulated clock isn't used yet
    TimeUseSimulatedClock();
    EXPECT_EQ(TimeGetMs(), 0xFFFFFFF0);
    // The clock starts 16 ms before it wraps, so 2016 ms later it shows 2000. The file time
    // doesn't wrap: 100 seconds become 102.
    EXPECT_EQ(TimeAdvanceSimulated(2016), 2000u);
    EXPECT_EQ(TimeGetMs(), 2000u);
    EXPECT_EQ(TimeGetSeconds(), 102u);
    PropSetThreadTable(nullptr);
    EXPECT_NE(TimeGetSeconds(), 102u);
    TimeUseRealClock();
    PropTableDestroy(table);
}

TEST(TimeDeathTest, AdvancingMissingClockIsFatal) {
    EXPECT_EXIT(TimeAdvanceSimulated(1), testing::ExitedWithCode(1), "Time.cpp");
}
