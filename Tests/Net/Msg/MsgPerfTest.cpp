/*
 * Checks the transfer rate with a simulated clock, so that the expected numbers are exact and no
 * real time passes.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/Time.h"
#include "Net/Msg/MsgPerf.h"

#include <gtest/gtest.h>

TEST(MsgPerf, MeasuresRateOverLastFewSeconds) {
    PropTable* table = PropTableCreate(0);
    PropSetThreadTable(table);
    TimeSetSimulated(512'000, 1);
    TimeUseSimulatedClock();
    auto advanceTime = [](u32 ms) { TimeAdvanceSimulated(ms); };
    MsgPerfAdd(MsgPerfReceived, 1000);
    EXPECT_EQ(MsgPerfGetRate(MsgPerfReceived), 0u);
    advanceTime(512);
    MsgPerfAdd(MsgPerfReceived, 1000);
    // 1000 in 512 ms is 1953.125 a second, rounded down.
    EXPECT_EQ(MsgPerfGetRate(MsgPerfReceived), 1953u);
    EXPECT_EQ(MsgPerfGetRate(MsgPerfSent), 0u);
    for (u32 i = 0; i < 20; ++i) {
        advanceTime(512);
        MsgPerfAdd(MsgPerfReceived, 512);
    }
    // Twenty steps of 512 in 512 ms give exactly 1000 a second, so the two larger amounts from 10
    // seconds ago must no longer count.
    EXPECT_EQ(MsgPerfGetRate(MsgPerfReceived), 1000u);
    advanceTime(60'000);
    EXPECT_EQ(MsgPerfGetRate(MsgPerfReceived), 0u);
    // The clock and the thread's table outlast this test unless they are reset, and the table must
    // be detached before it is destroyed.
    TimeUseRealClock();
    PropSetThreadTable(nullptr);
    PropTableDestroy(table);
}
