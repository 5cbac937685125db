/*
 * Checks the rules by which the client paces its transfers and picks a server. An FcFlow is driven
 * by the times that are passed to it, so no test has to wait: Advance starts a new sequence
 * number, and Accept takes the number and time of a response. FcChooseServer keeps no state and
 * gets the current server as an argument.
 */
#include "Base/Archive/FcFlow.h"

#include <gtest/gtest.h>

#include <vector>

// Answers this many messages, each after the given delay.
static void Answer(FcFlow& flow, u32 count, u32 delayMs) {
    for (u32 i = 0; i < count; ++i) {
        flow.Advance(1'000);
        EXPECT_TRUE(flow.Accept(flow.Sequence(), 1'000 + delayMs));
    }
}

TEST(FcFlow, FastResponsesGrowAndSlowOnesShrinkTransferWindow) {
    // Four fast responses double the window and four slow ones halve it. Up to 10'000 ms is fast
    // here and 20'000 ms is slow, but an interactive flow takes only up to 500 ms as fast. Four
    // slow ones right after three fast ones change nothing.
    struct { bool isInteractive; std::vector<std::pair<u32, u32>> responses; u32 window; } cases[] = {
        {false, {}, 16'384},
        {true, {}, 512},
        {false, {{3, 10}}, 16'384},
        {false, {{4, 10'000}}, 32'768},
        {false, {{8, 10}}, 32'768},                         // the maximum
        {false, {{3, 10}, {1, 10'001}, {3, 10}}, 16'384},   // neither fast nor slow
        {false, {{3, 10}, {1, 20'000}, {3, 20'000}}, 16'384},
        {false, {{4, 20'000}}, 8'192},
        {false, {{40, 20'000}}, 512},                       // the minimum
        {true, {{4, 500}}, 1'024},
        {true, {{4, 501}}, 512},
    };
    for (const auto& c : cases) {
        FcFlow flow;
        flow.SetInteractive(c.isInteractive);
        for (const auto& [count, ms] : c.responses)
            Answer(flow, count, ms);
        EXPECT_EQ(flow.Window(), c.window) << (&c - cases);
    }
}

TEST(FcFlow, SequenceNumberAdvancesOnlyAfterServerHasReceivedIt) {
    FcFlow flow;
    EXPECT_EQ(flow.Sequence(), 241);
    flow.Advance(0);
    // Has no effect, because no response to 242 has been accepted yet.
    flow.Advance(0);
    EXPECT_EQ(flow.Sequence(), 242);
    EXPECT_TRUE(flow.Accept(241, 0));
    EXPECT_FALSE(flow.Accept(243, 0));
    EXPECT_TRUE(flow.Accept(242, 0));
    EXPECT_FALSE(flow.Accept(241, 0));
    // The number is a byte: 242 + 14 = 256 wraps around to 0.
    Answer(flow, 14, 0);
    EXPECT_EQ(flow.Sequence(), 0);
}

TEST(FcFlow, ChoosesFastestServerAndKeepsIt) {
    // A current server is kept unless another is clearly faster: 80 ms against 120 ms isn't
    // enough, 70 ms is.
    struct { std::vector<FcCandidate> servers; s32 current, chosen; } cases[] = {
        {{}, -1, -1},
        {{{0, false, 0, 100}}, -1, -1},
        {{{0, true, 150, 150}, {1, false, 0, 150}}, -1, 0},             // fast enough not to wait for the others
        {{{0, true, 250, 250}, {1, false, 0, 250}}, -1, -1},
        {{{0, true, 250, 3'001}, {1, false, 0, 3'001}}, -1, 0},         // the other one is late
        {{{0, true, 250, 9'000}, {1, false, 0, 10'000}}, -1, -1},       // the other one will be tried again
        {{{0, true, 250, 250}, {1, true, 220, 250}, {2, true, 230, 250}}, -1, 1},
        {{{0, true, 120, 500}, {1, true, 80, 500}}, 0, 0},
        {{{0, true, 120, 500}, {1, true, 70, 500}}, 0, 1},
        {{{2, true, 70, 500}, {1, true, 70, 500}}, -1, 1},              // equally fast: the one of the first group
    };
    for (const auto& c : cases)
        EXPECT_EQ(FcChooseServer(c.servers, c.current), c.chosen) << (&c - cases);
}
