#include "Base/Platform/ExeTime.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"

#include <gtest/gtest.h>

TEST(ExeTime, ClockStartsShortlyBeforeItWraps) {
    const u32 before = HostClockMs();
    const u32 first = ExeTimeGetMs();
    HostSleep(5);
    const u32 elapsed = ExeTimeGetMs() - first;
    EXPECT_GE(elapsed, 4u);
    EXPECT_LE(elapsed, HostClockMs() - before);
    // The high half may have wrapped already.
    const u32 high = first >> 16;
    EXPECT_TRUE(high == 0x7FFF || high == 0x8000 || high == 0xFFFF || high == 0) << high;
}

TEST(ExeTime, PreciseClockFollowsJumpsButNeverGoesBack) {
    constexpr u64 perMs = 1'000'000;
    ExeClock clock = {1'000'000'000, 0, 0xFFFFFFF0, 0xFFFFFFF0};
    struct { u64 counterMs; u32 clockMs, expected; } steps[] = {
        {10, 0xFFFFFFF0 + 12, 0xFFFFFFF0 + 10},         // the clocks agree, so the counter decides
        {110, 0xFFFFFFF0 + 10, 0xFFFFFFF0 + 110},       // the maximum difference at which the counter still decides
        {2000, 0xFFFFFFF0 + 1990, 0xFFFFFFF0 + 2000},
        {2500, 0xFFFFFFF0 + 5000, 0xFFFFFFF0 + 5000},   // the counter had stopped
        {2600, 0xFFFFFFF0 + 4000, 0xFFFFFFF0 + 5000},   // the clock went back: wait until it has caught up
        {2650, 0xFFFFFFF0 + 4100, 0xFFFFFFF0 + 5000},
        {2700, 0xFFFFFFF0 + 5040, 0xFFFFFFF0 + 5050},
    };
    for (const auto& step : steps)
        EXPECT_EQ(ExeClockStep(clock, step.counterMs * perMs, step.clockMs), step.expected) << step.counterMs;
}
