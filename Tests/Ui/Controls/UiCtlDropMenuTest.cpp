#include "Engine/Text/Text.h"
#include "Tests/Ui/Player.h"
#include "Ui/Controls/UiCtlDropMenu.h"

namespace {

std::string s_heard;

intptr_t OwnerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message != FRAME_MSG_CHILD_NOTIFY)
        return FrameDefaultProc(msg, a, b);
    const auto& notify = a.Ref<FrameNotify>();
    if (notify.code == UI_MENU_NOTIFY_CHOSEN)
        s_heard += std::to_string(notify.a.U32()) + " ";
    if (notify.code != UI_MENU_NOTIFY_FILL)
        return 0;
    s_heard += "fill ";
    HFrame menu = FrameGetChild(msg.frame, notify.childId);
    const UiDropMenuItem trade = {7, TextEncodePlain(u"Trade")}, invite = {8, TextEncodePlain(u"Invite")},
                         whisper = {9, TextEncodePlain(u"Whisper")};
    FrameSendMessage(menu, UI_MENU_ADD, &trade);
    FrameSendMessage(menu, UI_MENU_ADD_GREY, &invite);
    FrameSendMessage(menu, UI_MENU_ADD_SEPARATOR);
    FrameSendMessage(menu, UI_MENU_ADD, &whisper);
    return 0;
}

intptr_t ButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiCtlDropMenuButtonProc;
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

}  // namespace

TEST(DropMenu, OpensClosesAndReportsWhatWasChosen) {
    s_heard.clear();
    Player player;
    HFrame menu = 0;
    player.net.Do([&] {
        HFrame owner = FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, OwnerProc);
        const UiDropMenuButton button = {ButtonProc, 0};
        menu = FrameCreate(owner, 0, 1, UiCtlDropMenuProc, &button);
        FrameSetRect(menu, {500, 400}, {24, 24});
    });
    const auto Press = [&] {
        player.net.AdvanceTime(500);                 // it may just have come under the resting pointer
        player.net.Window().Click(512, 412);
    };
    const auto IsOpen = [&] { return IsDrawn("\"Whisper\""); };

    Press();
    EXPECT_TRUE(player.WaitForText("\"Whisper\""));
    player.net.Do([&] {
        constexpr u32 list = 1;
        EXPECT_LT(FrameGetGeometry(FrameGetChild(menu, list)).size.width, 100) << "its line is no wider than its texts";
    });
    player.Click("\"Invite\"");                      // grey
    EXPECT_TRUE(IsOpen());
    Press();
    EXPECT_FALSE(IsOpen());
    Press();
    EXPECT_TRUE(player.WaitForText("\"Trade\""));
    player.Click("\"Trade\"");
    EXPECT_FALSE(IsOpen());
    EXPECT_EQ(s_heard, "fill fill 7 ");

    Press();
    EXPECT_TRUE(player.WaitForText("\"Whisper\""));
    player.net.Window().Click(100, 100);
    EXPECT_FALSE(IsOpen());
    Press();
    EXPECT_TRUE(player.WaitForText("\"Whisper\""));
    player.net.Do([&] { FrameEnable(menu, false); });
    player.net.Window().Run();
    EXPECT_FALSE(IsOpen());
}

// A row of a list goes, and the menu of another one moves up with it.
TEST(DropMenu, AnEntryThatHasJustComeUnderThePointerIsNotChosen) {
    s_heard.clear();
    Player player;
    Stage& window = player.net.Window();
    HFrame menu = 0;
    player.net.Do([&] {
        const HFrame owner = FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, OwnerProc);
        const UiDropMenuButton button = {ButtonProc, 0};
        menu = FrameCreate(owner, 0, 1, UiCtlDropMenuProc, &button);
        FrameSetRect(menu, {500, 400}, {24, 24});
    });
    player.net.AdvanceTime(500);
    window.Click(512, 412);
    const Vec2 trade = player.FindText("\"Trade\""), whisper = player.FindText("\"Whisper\"");
    player.net.AdvanceTime(500);
    window.Move(whisper.x, whisper.y);
    window.Run();
    player.net.Do([&] { FrameMoveTo(menu, Vec2{500, 400} + whisper - trade); });
    window.Run();
    window.Press();
    window.Release();
    window.Run();
    EXPECT_EQ(s_heard, "fill ");
    player.net.AdvanceTime(500);
    window.Click(whisper.x, whisper.y);
    EXPECT_EQ(s_heard, "fill 7 ") << "once he has seen it";
}
