#include "Engine/Controls/CtlMsg.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstText.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Ui/Player.h"
#include "Ui/Controls/UiCtlDropMenu.h"

#include <optional>

namespace {

constexpr u32 LATE_TEXT = 2118;                    // "Blade Work", which is longer than the other entries
std::string s_notifications;

intptr_t OwnerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message != FRAME_MSG_CHILD_NOTIFY)
        return FrameDefaultProc(msg, a, b);
    const auto& notify = a.Ref<FrameNotify>();
    if (notify.code == UI_MENU_NOTIFY_CHOSEN)
        s_notifications += std::to_string(notify.a.U32()) + " ";
    if (notify.code != UI_MENU_NOTIFY_FILL)
        return 0;
    s_notifications += "fill ";
    HFrame menu = FrameGetChild(msg.frame, notify.childId);
    const UiDropMenuItem trade = {7, TextEncodePlain(u"Trade")}, invite = {8, TextEncodePlain(u"Invite")},
                         whisper = {9, TextEncodePlain(u"Whisper")}, skill = {10, TextEncodeId(LATE_TEXT)};
    FrameSendMessage(menu, UI_MENU_ADD, &trade);
    FrameSendMessage(menu, UI_MENU_ADD_DISABLED, &invite);
    FrameSendMessage(menu, UI_MENU_ADD_SEPARATOR);
    FrameSendMessage(menu, UI_MENU_ADD, &whisper);
    FrameSendMessage(menu, UI_MENU_ADD, &skill);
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

TEST(DropMenu, OpensClosesAndReportsChosenEntry) {
    s_notifications.clear();
    Player player;
    HFrame menu = 0;
    player.net.Do([&] {
        HFrame owner = FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, OwnerProc);
        const UiDropMenuButton button = {ButtonProc, 0};
        menu = FrameCreate(owner, 0, 1, UiCtlDropMenuProc, &button);
        FrameSetRect(menu, {500, 400}, {24, 24});
    });
    const auto clickButton = [&] {
        player.net.AdvanceTime(500);                 // controls that have just appeared ignore clicks
        player.net.Window().Click(512, 412);
    };
    const auto isOpen = [&] { return IsDrawn("\"Whisper\""); };

    std::optional<DelayedFile> texts;
    player.net.Do([&] {
        texts.emplace(FileNameToId(ConstTextGetLanguageFiles(TextEnglish)[LATE_TEXT / ConstTextStringsPerFile]));
    });
    clickButton();
    EXPECT_TRUE(player.WaitForText("\"Whisper\""));
    player.net.Do([&] { texts->Arrive(); });
    EXPECT_TRUE(player.WaitForText("\"Blade Work\""));
    player.net.Do([&] {
        constexpr u32 list = 1;
        f32 width = 0, textWidth = 0;
        CtlForEachChild(FrameGetChild(menu, list), [&](HFrame entry) {
            width = FrameGetGeometry(entry).size.width;
            if (FrameHasProc(entry, UiCtlDropMenuEntryProc))
                textWidth = std::max(textWidth, FrameGetDesiredSize(entry, FrameGetScreenSize()).width);
        });
        EXPECT_EQ(width, textWidth) << "the menu isn't as wide as its longest text";
    });
    player.Click("\"Invite\"");                      // disabled
    EXPECT_TRUE(isOpen());
    clickButton();
    EXPECT_FALSE(isOpen());
    clickButton();
    EXPECT_TRUE(player.WaitForText("\"Trade\""));
    player.Click("\"Trade\"");
    EXPECT_FALSE(isOpen());
    EXPECT_EQ(s_notifications, "fill fill 7 ");

    clickButton();
    EXPECT_TRUE(player.WaitForText("\"Whisper\""));
    player.net.Window().Click(100, 100);
    EXPECT_FALSE(isOpen());
    clickButton();
    EXPECT_TRUE(player.WaitForText("\"Whisper\""));
    player.net.Do([&] {
        const auto countEntries = [&] {
            u32 count = 0;
            CtlForEachChild(FrameGetChild(menu, 1), [&](HFrame) { ++count; });
            return count;
        };
        const u32 count = countEntries();
        FrameSendMessage(menu, UI_MENU_REFILL);
        EXPECT_EQ(countEntries(), count) << "an old entry is left";
        FrameEnable(menu, false);
    });
    player.net.Window().Run();
    EXPECT_FALSE(isOpen());
}

// When a row of a list is removed, the menu of the next row moves up and can get a click that was meant for the removed
// one.
TEST(DropMenu, IgnoresClickOnEntryThatJustMovedUnderPointer) {
    s_notifications.clear();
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
    EXPECT_EQ(s_notifications, "fill ");
    player.net.AdvanceTime(500);
    window.Click(whisper.x, whisper.y);
    EXPECT_EQ(s_notifications, "fill 7 ") << "the entry has been there long enough";
}
