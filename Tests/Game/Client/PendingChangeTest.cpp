#include "Game/Client/PendingChange.h"
#include "Tests/Game/Client/ClientStage.h"

namespace {

using Wish = ClientStage;
constexpr u32 OLD = 1, FIRST = 2, SECOND = 3, IS_OLD_AGAIN = 0x1000FF00;

}  // namespace

TEST_F(Wish, TheLastOneStandsUntilItsOwnAnswer) {
    TPendingChange<u32> wish(IS_OLD_AGAIN);
    EXPECT_EQ(wish.ValueOr(OLD), OLD);
    wish.Request(FIRST);
    wish.Request(SECOND);
    wish.OnAnswer();
    EXPECT_EQ(wish.ValueOr(FIRST), SECOND);
    wish.OnAnswer();
    EXPECT_EQ(wish.ValueOr(FIRST), FIRST) << "which may have been refused";
    wish.OnAnswer();
    wish.Request(OLD);
    EXPECT_EQ(wish.ValueOr(FIRST), OLD) << "an answer too many doesn't count";
}

TEST_F(Wish, WithoutAnAnswerTheOldValueComesBack) {
    Watch(IS_OLD_AGAIN, "old again");
    struct { TPendingChange<u32> wish{IS_OLD_AGAIN}; } kept;
    kept.wish.Request(FIRST);
    AdvanceTime(4000);
    kept.wish.Request(SECOND);
    AdvanceTime(4000);
    EXPECT_EQ(kept.wish.ValueOr(OLD), SECOND) << "its own time counts";
    EXPECT_EQ(TakeEvents(), "");
    AdvanceTime(1500);
    EXPECT_EQ(kept.wish.ValueOr(OLD), OLD);
    EXPECT_EQ(TakeEvents(), "old again");

    kept.wish.Request(FIRST);
    kept = {};                                      // as before another map
    EXPECT_FALSE(kept.wish.IsPending());
    AdvanceTime(6000);
    EXPECT_EQ(TakeEvents(), "");
}
