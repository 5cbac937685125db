#include "Ui/Controls/UiCtlProgress.h"
#include "Engine/Text/Text.h"
#include "Tests/Ui/Player.h"

TEST(ProgressBars, ShowWhatTheyAreTold) {
    Player player;
    HFrame bar = 0;
    const auto Tell = [&](u32 message, FrameArg a) {
        player.net.Do([&] { FrameSendMessage(bar, message, a); });
        player.net.Pass(1);
    };
    player.net.Do([&] {
        bar = FrameCreate(0, FRAME_STYLE_WINDOW, 9, UiCtlProgressStyleProc);
        FrameSetRect(bar, {300, 300}, {200, 20});
        FrameSendMessage(bar, CTL_PROGRESS_SET_MAXIMUM, 100);
        FrameSendMessage(bar, CTL_PROGRESS_SET_VALUE, 50);
        FrameSendMessage(bar, CTL_PROGRESS_SET_CAPTION, TextEncodeIdArgs(TextIdPlain, {{TextStr1, u"half"}}));
    });
    EXPECT_TRUE(player.Sees("\"half\""));
    EXPECT_FALSE(Draws("302 302 400 318"));          // no style, no fill
    Tell(UI_BAR_SET_STYLE, UI_BAR_RANK);
    EXPECT_TRUE(Draws("302 302 400 318 @"));
    Tell(CTL_PROGRESS_SET_VALUE, 75);
    EXPECT_TRUE(Draws("302 302 449 318 @"));
    Tell(UI_BAR_SET_STYLE, UI_BAR_EXPERIENCE);
    EXPECT_TRUE(Draws("302 302 449 318 @205432 a="));     // the old style fades
    EXPECT_TRUE(player.net.Until([] { return !Draws("302 302 449 318 @205432 a="); }));
    Tell(UI_BAR_SET_SECOND, 25);
    EXPECT_TRUE(Draws("302 302 351 318 @"));
    Tell(UI_BAR_SET_MARKS, -2);
    EXPECT_EQ(std::ranges::count_if(DrawnLines(), [](const std::string& line) { return line.ends_with("@31522"); }), 2);
}
