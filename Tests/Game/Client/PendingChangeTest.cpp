/*
 * Tests the holder of a requested value that hides the server's value until the requests are
 * answered or time out. ValueOr returns the request while one is pending and otherwise its
 * argument.
 */
#include "Game/Client/PendingChange.h"
#include "Tests/Game/Client/ClientTest.h"

namespace {

using PendingChange = ClientTest;
constexpr u32 OLD = 1, FIRST = 2, SECOND = 3, TIMEOUT_EVENT = 0x1000FF00;

}  // namespace

TEST_F(PendingChange, HoldsTheLastRequestUntilAllAreAnswered) {
    TPendingChange<u32> change(TIMEOUT_EVENT);
    EXPECT_EQ(change.ValueOr(OLD), OLD);
    change.Request(FIRST);
    change.Request(SECOND);
    // Two requests are open, so one answer is not enough to give up the second value.
    change.OnAnswer();
    EXPECT_EQ(change.ValueOr(FIRST), SECOND);
    change.OnAnswer();
    EXPECT_EQ(change.ValueOr(FIRST), FIRST) << "the server may have refused the second request";
    change.OnAnswer();
    change.Request(OLD);
    EXPECT_EQ(change.ValueOr(FIRST), OLD) << "an unexpected answer must not affect the next request";
}

TEST_F(PendingChange, RevertsIfServerNeverResponds) {
    RecordEvent(TIMEOUT_EVENT, "timeout");
    struct { TPendingChange<u32> change{TIMEOUT_EVENT}; } state;
    state.change.Request(FIRST);
    AdvanceTime(4000);
    state.change.Request(SECOND);
    AdvanceTime(4000);
    EXPECT_EQ(state.change.ValueOr(OLD), SECOND) << "the second request must restart the timeout";
    EXPECT_EQ(TakeEvents(), "");
    // Now 5500 ms have passed since the second request, but 9500 since the first.
    AdvanceTime(1500);
    EXPECT_EQ(state.change.ValueOr(OLD), OLD);
    EXPECT_EQ(TakeEvents(), "timeout");

    state.change.Request(FIRST);
    state = {};                                     // as when the player enters another map
    EXPECT_FALSE(state.change.IsPending());
    // Outlasts the timeout, so an event here could only come from the request that the assignment
    // discarded.
    AdvanceTime(6000);
    EXPECT_EQ(TakeEvents(), "");
}
