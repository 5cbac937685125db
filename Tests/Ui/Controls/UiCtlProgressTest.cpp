#include "Ui/Controls/UiCtlProgress.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Text/Text.h"
#include "Tests/Ui/Player.h"

// Tall bars are rotated, with their left end at the bottom. Their drawn coordinates therefore have left and right
// swapped.
TEST(ProgressBars, TallBarsFillFromTheBottom) {
    Player player;
    player.net.Do([&] {
        const HFrame bar = FrameCreate(0, FRAME_STYLE_WINDOW, 9, UiCtlProgressStyleProc);
        FrameSetRect(bar, {300, 300}, {20, 204});
        FrameSendMessage(bar, CTL_PROGRESS_SET_MAXIMUM, 100);
        FrameSendMessage(bar, CTL_PROGRESS_SET_VALUE, 25);
        FrameSendMessage(bar, UI_BAR_SET_STYLE, UI_BAR_RANK);
    });
    player.net.AdvanceTime(1);
    EXPECT_TRUE(IsDrawn("318 302 302 352 @")) << GetDrawing();
}

TEST(ProgressBars, ShowCaptionValueMarksAndStyle) {
    Player player;
    HFrame bar = 0;
    const auto send = [&](u32 message, FrameArg a) {
        player.net.Do([&] { FrameSendMessage(bar, message, a); });
        player.net.AdvanceTime(1);
    };
    player.net.Do([&] {
        bar = FrameCreate(0, FRAME_STYLE_WINDOW, 9, UiCtlProgressStyleProc);
        FrameSetRect(bar, {300, 300}, {200, 20});
        FrameSendMessage(bar, CTL_PROGRESS_SET_MAXIMUM, 100);
        FrameSendMessage(bar, CTL_PROGRESS_SET_VALUE, 50);
        FrameSendMessage(bar, CTL_PROGRESS_SET_CAPTION, TextEncodePlain(u"half"));
    });
    EXPECT_TRUE(player.WaitForText("\"half\""));
    EXPECT_FALSE(IsDrawn("302 302 400 318"));        // without a style, nothing is filled
    send(UI_BAR_SET_STYLE, UI_BAR_RANK);
    EXPECT_TRUE(IsDrawn("302 302 400 318 @"));
    send(CTL_PROGRESS_SET_VALUE, 75);
    EXPECT_TRUE(IsDrawn("302 302 449 318 @"));
    send(UI_BAR_SET_STYLE, UI_BAR_EXPERIENCE);
    EXPECT_TRUE(IsDrawn("302 302 449 318 @205432 a="));    // the old style fades out
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("302 302 449 318 @205432 a="); }));
    send(UI_BAR_SET_SECOND, 25);
    EXPECT_TRUE(IsDrawn("302 302 351 318 @"));
    send(UI_BAR_SET_ARROWS, -2);
    EXPECT_EQ(std::ranges::count_if(GetDrawnLines(), [](const std::string& line) { return line.ends_with("@31522"); }),
              2);

    // Even while the whole bar fades, the old style must be more transparent than the new one.
    player.net.Do([&] { FrameAnimateAlpha(bar, FRAME_FADE_FROM_START, 0.5f, 0.4f, 10); });
    send(UI_BAR_SET_STYLE, UI_BAR_RANK);
    player.AdvanceTime(140, 20);
    std::vector<int> alphas;
    for (const std::string& line : GetDrawnLines()) {
        const size_t alpha = line.find(" a=");
        if (line.starts_with("302 302 449 318") && alpha != std::string::npos)
            alphas.push_back(std::stoi(line.substr(alpha + 3)));
    }
    ASSERT_EQ(alphas.size(), 2u) << GetDrawing();
    EXPECT_LT(4 * alphas[1], 3 * alphas[0]);
}
