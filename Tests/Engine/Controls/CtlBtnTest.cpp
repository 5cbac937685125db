/*
 * Drives push buttons, check boxes, radio buttons and text controls with simulated mouse input and
 * messages, then compares what they draw and report. Create puts a control into a dialog,
 * stage.Run lets time pass and input take effect, and TakeNotifications returns the reports since
 * the last call as "id:code " and empties the record. Because of that, the order of the checks
 * matters.
 */
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlText.h"
#include "Tests/Engine/Controls/ControlTest.h"

// Notifications: 6 click, 7 checked, 8 unchecked. Text buttons: 6 click, 8 the text is displayed.
struct CtlBtnTest : ControlTest {};

TEST_F(CtlBtnTest, ClickNeedsPressAndReleaseInside) {
    const HFrame button = Create(1, CtlBtnProc, CTL_BTN_BACKGROUND, {100, 100}, {80, 20}, TextEncodePlain(u"Play"));
    // The numbers are left, bottom, right and top. Characters are 7 wide and 14 high, so "Play"
    // takes 28 x 14, centered in the button from 100 to 180: 140 - 14 = 126.
    EXPECT_TRUE(IsDrawn("126 103 154 117 \"Play\""));
    stage.Click(110, 110);
    EXPECT_EQ(TakeNotifications(), "1:6 ");

    stage.Run(350);
    stage.Press();
    stage.Run();
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 1);
    stage.Move(10, 10);
    stage.Run();
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 0);
    stage.Release();
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "") << "released outside";

    stage.Do([&] { FrameEnable(button, false); });
    stage.Click(110, 110);
    Send(button, CTL_BTN_CLICK);
    EXPECT_EQ(TakeNotifications(), "") << "disabled";
}

TEST_F(CtlBtnTest, CheckAndRadioButtonsReportChanges) {
    const HFrame check = Create(1, CtlBtnProc, CTL_BTN_CHECK, {0, 0}, {80, 20}, TextEncodePlain(u"Remember"));
    const HFrame first = Create(2, CtlBtnProc, CTL_BTN_RADIO | CTL_BTN_CHECKED, {0, 50}, {80, 20});
    const HFrame second = Create(3, CtlBtnProc, CTL_BTN_RADIO, {0, 100}, {80, 20});
    EXPECT_TRUE(IsDrawn("18 3 74 17 \"Remember\"")) << "behind the mark: " << GetDrawing();

    stage.Click(5, 5);
    stage.Click(5, 5);
    EXPECT_EQ(TakeNotifications(), "1:7 1:6 1:8 1:6 ");
    stage.Click(5, 105);
    stage.Click(5, 105);
    // A radio button can't be unchecked by clicking it again, so the second click reports 6
    // without 8. Button 2 loses its check without a notification.
    EXPECT_EQ(TakeNotifications(), "3:7 3:6 3:6 ");
    EXPECT_EQ(Send(first, CTL_BTN_IS_CHECKED), 0);
    EXPECT_EQ(Send(second, CTL_BTN_IS_CHECKED), 1);
    // Checking by message also unchecks the other radio button, but nothing is reported.
    Send(first, CTL_BTN_SET_CHECKED, 1);
    EXPECT_EQ(Send(second, CTL_BTN_IS_CHECKED), 0);
    EXPECT_EQ(Send(check, CTL_BTN_IS_CHECKED), 0);
    EXPECT_EQ(TakeNotifications(), "");
}

TEST_F(CtlBtnTest, FlashesUntilStopped) {
    const HFrame button = Create(1, CtlBtnProc, 0, {0, 0}, {80, 20});
    const f32 half = 0.5f;
    for (u32 i = 0; i < 2; ++i)                 // the second request doesn't change the pace
        Send(button, CTL_BTN_FLASH, &half);
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 1);
    // Half a period is 0.5 s: lit until 500 ms, dark until 1000, then lit again. 30 x 20 = 600
    // falls in the dark part, and 25 more steps reach 1100.
    for (u32 i = 0; i < 30; ++i)
        stage.Run(20);
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 0);
    for (u32 i = 0; i < 25; ++i)
        stage.Run(20);
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 1);
    Send(button, CTL_BTN_FLASH, nullptr);
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 0);
    for (u32 i = 0; i < 30; ++i)
        stage.Run(20);
    EXPECT_EQ(Send(button, CTL_BTN_IS_HIGHLIGHTED), 0);
}

TEST_F(CtlBtnTest, TextIgnoresMouse) {
    Create(1, CtlBtnProc, CTL_BTN_NO_LABEL, {0, 0}, {100, 40});
    const HFrame text =
        Create(2, CtlTextProc, CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE, {0, 0}, {100, 40}, TextEncodePlain(u"Name"));
    EXPECT_EQ(TakeNotifications(), "2:6 ");
    EXPECT_TRUE(IsDrawn("72 13 100 27 \"Name\""));
    // The text covers the button completely, yet the click reaches the button below it.
    stage.Click(90, 20);
    EXPECT_EQ(TakeNotifications(), "1:6 ");

    stage.Do([&] {
        CtlTextSetLiteral(text, u"as it is");
        TArray<char16_t> shown;
        CtlTextGetLiteral(text, shown);
        EXPECT_EQ(shown.Data(), std::u16string(u"as it is"));
        EXPECT_EQ(FrameGetDesiredSize(text, {500, 500}), (FrameSize{56, 14}));
    });
    stage.Run();
    EXPECT_TRUE(IsDrawn("\"as it is\""));
    EXPECT_EQ(TakeNotifications(), "");
}

TEST_F(CtlBtnTest, TextButtonCanBeClicked) {
    Create(3, CtlTextBtnProc, 0, {200, 200}, {100, 20}, TextEncodePlain(u"Help"));
    stage.Click(210, 215);
    EXPECT_EQ(TakeNotifications(), "3:8 3:6 ");
}
