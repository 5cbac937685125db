#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Text/Text.h"
#include "Tests/Ui/Player.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiCtlHideUi.h"
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/UiApi.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiInterfaceState.h"

// Tests for tooltips, the marks of buttons, separators, queued notices, the question before opening a web page, and the
// history of pages.

namespace {

HFrame CreateScreen() { return FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, FrameDefaultProc); }

constexpr u32 EVENT_COUNTED = 0x10000400;
u32 s_count;

class CountTip : public UiTipObject {
public:
    explicit CountTip(const UiTipSource& source) : m_factor(source.id) {}
    const char16_t* GetText() override { return TextEncodeNumber(m_factor * s_count); }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(EVENT_COUNTED); }
    bool IsInvalidatedBy(const FrameMsg&, FrameArg a, FrameArg) override { return bool(a); }

private:
    u32 m_factor;
};

}  // namespace

TEST(UiTip, UpdatesOnlyForRelevantEvents) {
    Player player;
    s_count = 1;
    player.net.Do([] { UiTipSetObject(CreateScreen(), {UiTipMake<CountTip>, 111}); });
    player.net.Window().Move(500, 400);
    EXPECT_TRUE(player.WaitForText("\"111\""));
    for (const auto& [isRelevant, expectedText] : {std::pair{false, "\"111\""}, {true, "\"333\""}}) {
        ++s_count;
        player.net.Do([&] { FrameBroadcastMessage(EVENT_COUNTED, isRelevant); });
        player.net.Window().Run();
        EXPECT_TRUE(player.WaitForText(expectedText));
    }
}

TEST(UiCtlHideUi, ClickThatRestoresInterfaceAlsoReachesControl) {
    static u32 s_clickCount;
    s_clickCount = 0;
    Player player;
    player.net.Do([] {
        const HFrame screen = CreateScreen();
        const HFrame below = FrameCreate(screen, 0, 0, [](const FrameMsg& msg, FrameArg a, FrameArg b) {
            s_clickCount += msg.message == FRAME_MSG_MOUSE_DOWN;
            return FrameDefaultProc(msg, a, b);
        });
        FrameSetRect(below, {300, 300}, {100, 100});
        const HFrame hide = FrameCreate(screen, 0, 1, UiCtlHideUiProc);
        FrameSetRect(hide, {0, 0}, {200, 20});
        FrameSendMessage(hide, CTL_BTN_CLICK);
    });
    player.net.Window().Move(350, 350);
    player.AdvanceTime(15'000);                      // the interface disappears after a countdown of ten seconds
    player.net.Do([] { EXPECT_FALSE(FrameIsUiShown()); });
    player.net.Window().Press();
    player.net.Window().Run();
    player.net.Do([] { EXPECT_TRUE(FrameIsUiShown()); });
    EXPECT_EQ(s_clickCount, 1u);
}

TEST(UiCtlBtn, OnlyRadioButtonsHaveRoundMarks) {
    Player player;
    player.net.Do([] {
        const HFrame screen = CreateScreen();
        FrameSetRect(FrameCreate(screen, CTL_BTN_CHECK, 0, UiCtlBtnProc), {200, 300}, {100, 20});
        FrameSetRect(FrameCreate(screen, CTL_BTN_RADIO, 1, UiCtlBtnProc), {400, 300}, {100, 20});
    });
    player.net.Window().Run();
    EXPECT_TRUE(IsDrawn(StrFormat("200 301 218 319 @%u", UI_FILE_CHECK_MARKS))) << GetDrawing();
    EXPECT_TRUE(IsDrawn(StrFormat("400 301 418 319 @%u", UI_FILE_RADIO_MARKS))) << GetDrawing();
}

TEST(UiCtlGroupSeparator, EachStyleHasItsOwnImage) {
    constexpr struct { u32 style, file; } separators[] = {{0, UI_FILE_SEPARATOR},
                                                          {UI_SEPARATOR_FAINT, UI_FILE_SEPARATOR_FAINT},
                                                          {UI_SEPARATOR_BAR, UI_FILE_SEPARATOR_BAR}};
    Player player;
    player.net.Do([&] {
        const HFrame screen = CreateScreen();
        for (const auto& [style, file] : separators)
            FrameSetRect(FrameCreate(screen, style, file, UiCtlGroupSeparatorProc), {200, 300}, {100, 20});
    });
    player.net.Window().Run();
    for (const auto& [style, file] : separators)
        EXPECT_TRUE(IsDrawn(StrFormat("@%u", file))) << GetDrawing();
}

TEST(UiFrameQueue, ShowsOneNoticeAtATimeAcrossQueues) {
    Player player;
    player.net.Do([] {
        HFrame screen = CreateScreen();
        HFrame normalQueue = FrameCreate(screen, 0, 0, UiFrameQueueProc, 0);
        HFrame urgentQueue = FrameCreate(screen, 0, 1, UiFrameQueueProc, 1);
        const auto add = [](HFrame queue, u32 id) {
            const UiContainerChild child = {0, id, FrameDefaultProc, {}};
            return HFrame(FrameSendMessage(queue, UI_QUEUE_ADD, &child));
        };
        const HFrame notices[] = {add(normalQueue, 1), add(normalQueue, 2), add(urgentQueue, 3), add(normalQueue, 4)};
        const auto getShownIds = [&] {
            std::string ids;
            for (HFrame notice : notices)
                if (FrameIsValid(notice) && !FrameIsDestroying(notice) && FrameIsShown(notice))
                    ids += std::to_string(FrameGetChildId(notice));
            return ids;
        };
        EXPECT_EQ(getShownIds(), "1");
        FrameNotifyParent(notices[0], UI_QUEUE_NOTIFY_DONE);
        EXPECT_EQ(getShownIds(), "3");
        FrameDestroy(notices[1]);
        FrameNotifyParent(notices[2], UI_QUEUE_NOTIFY_LEAVE);
        EXPECT_EQ(getShownIds(), "34");
        FrameSendMessage(normalQueue, UI_QUEUE_REMOVE, 4u);
        EXPECT_EQ(getShownIds(), "3");
    });
}

TEST(UiRoot, AsksBeforeOpeningWebPage) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    player.net.Do([] { UiApiOpenUrlText("https://example.org/tolvane<x@evil.test/>"); });
    EXPECT_TRUE(player.WaitForText("example.org/tolvane<x@evil.test/>")) << "nothing in it is markup";
    player.Click("\"Cancel\"");
    EXPECT_TRUE(player.WaitUntil([] { return !IsDrawn("example.org"); }));
}

TEST(UiInterfaceState, GoForwardReturnsToPageBeforeGoBack) {
    UiInterfaceState pages(4, 2);
    pages.SetBack(2, 0);
    EXPECT_EQ(pages.GoBack(), 0);
    EXPECT_FALSE(pages.SwitchTo(0));
    EXPECT_TRUE(pages.SwitchTo(1));
    EXPECT_EQ(pages.GoForward(), 2);
    EXPECT_EQ(pages.GoBack(), 1);
}
