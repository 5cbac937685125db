#include "Game/Client/Wish.h"
#include "Tests/Game/Client/ClientStage.h"

namespace {

using Wish = ClientStage;
constexpr u32 OLD = 1, FIRST = 2, SECOND = 3, IS_OLD_AGAIN = 0x1000FF00;

}  // namespace

TEST_F(Wish, TheLastOneStandsUntilItsOwnAnswer) {
    TWish<u32> wish(IS_OLD_AGAIN);
    EXPECT_EQ(wish.Or(OLD), OLD);
    wish.Ask(FIRST);
    wish.Ask(SECOND);
    wish.Answered();
    EXPECT_EQ(wish.Or(FIRST), SECOND);
    wish.Answered();
    EXPECT_EQ(wish.Or(FIRST), FIRST) << "which may have been refused";
    wish.Answered();
    wish.Ask(OLD);
    EXPECT_EQ(wish.Or(FIRST), OLD) << "an answer too many doesn't count";
}

TEST_F(Wish, WithoutAnAnswerTheOldValueComesBack) {
    Watch(IS_OLD_AGAIN, "old again");
    struct { TWish<u32> wish{IS_OLD_AGAIN}; } kept;
    kept.wish.Ask(FIRST);
    Pass(4000);
    kept.wish.Ask(SECOND);
    Pass(4000);
    EXPECT_EQ(kept.wish.Or(OLD), SECOND) << "its own time counts";
    EXPECT_EQ(Heard(), "");
    Pass(1500);
    EXPECT_EQ(kept.wish.Or(OLD), OLD);
    EXPECT_EQ(Heard(), "old again");

    kept.wish.Ask(FIRST);
    kept = {};                                      // as before another map
    EXPECT_FALSE(kept.wish.IsOpen());
    Pass(6000);
    EXPECT_EQ(Heard(), "");
}
