#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Engine/Controls/ControlTest.h"

#include <algorithm>

struct CtlScrollTest : ControlTest {};

// 116 high: two arrows of 16 and a track of 84, on which the thumb of 16 has a way of 68.
TEST_F(CtlScrollTest, NotifiesStepsAndDragsItsThumb) {
    const HFrame bar = Create(1, CtlScrollProc, 0, {0, 0}, {16, 116});
    const CtlRange range{0, 68};
    Send(bar, CTL_SCROLL_SET_RANGE, &range);
    Send(bar, CTL_SCROLL_SET_POS, 34);
    stage.Run();
    stage.Click(8, 8);
    stage.Click(8, 108);
    stage.Click(8, 20);
    stage.Click(8, 95);
    EXPECT_EQ(TakeNotifications(), "1:6 1:7 1:8 1:9 ");

    stage.Move(8, 58);
    stage.Press();
    stage.Run();
    stage.Move(8, 48);
    stage.Run();
    stage.Move(8, -500);
    stage.Run();
    stage.Release();
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "1:10(44) 1:10(68) ");
    EXPECT_EQ(Send(bar, CTL_SCROLL_GET_POS), 68);
    Send(bar, CTL_SCROLL_SET_POS, 1000);
    EXPECT_EQ(Send(bar, CTL_SCROLL_GET_POS), 68);
}

TEST_F(CtlScrollTest, AHeldArrowRepeatsWhileThePointerIsOnIt) {
    Create(1, CtlScrollProc, CTL_SCROLL_SPINNER, {0, 50}, {16, 32});
    stage.Move(8, 58);
    stage.Press();
    for (u32 i = 0; i < 18; ++i)
        stage.Run(20);
    EXPECT_EQ(TakeNotifications(), "1:6 ");
    for (u32 i = 0; i < 6; ++i)
        stage.Run(20);
    EXPECT_NE(TakeNotifications(), "");
    for (f32 elsewhere : {74.0f, 20.0f}) {
        stage.Move(8, elsewhere);
        stage.Run(20);
        TakeNotifications();
        for (u32 i = 0; i < 6; ++i)
            stage.Run(20);
        EXPECT_EQ(TakeNotifications(), "") << elsewhere;
    }
}

TEST_F(CtlScrollTest, AHeldArrowRepeatsAsOftenAtAnyFrameRate) {
    for (u32 ms : {4, 7, 16, 17, 33, 48}) {
        Create(ms, CtlScrollProc, CTL_SCROLL_SPINNER, {0, 50}, {16, 32});
        stage.Move(8, 58);
        stage.Press();
        for (u32 passed = 0; passed < 3000; passed += ms)
            stage.Run(ms);
        stage.Release();
        stage.Run();
        const std::string heard = TakeNotifications();
        EXPECT_NEAR(std::ranges::count(heard, ':'), 1 + (3 - 0.4f) / 0.05f, 2) << ms;
    }
}

static intptr_t High(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message != FRAME_MSG_MEASURE)
        return FrameDefaultProc(msg, a, b);
    *a.Ref<FrameMeasureMsg>().size = {50, 250};
    return 0;
}

TEST_F(CtlScrollTest, AHeldTrackStopsAtThePointer) {
    const CtlContent content{0, High};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    stage.Move(92, 52);
    stage.Press();
    std::vector<s32> positions;
    for (u32 i = 0; i < 60; ++i) {
        stage.Run(20);
        stage.Do([&] { positions.push_back(CtlViewGetVertScroll(view).position); });
    }
    EXPECT_EQ(positions, std::vector<s32>(60, 84));
}

// It sends a notch in parts. A line is 16 high, a step of the view three lines.
TEST_F(CtlScrollTest, ASmoothWheelScrollsNoFasterThanAnotherOne) {
    const CtlContent content{0, High};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    Create(2, CtlScrollProc, 0, {200, 0}, {16, 116});
    for (const f32 x : {50.0f, 208.0f}) {
        stage.Move(x, 50);
        for (u32 i = 0; i < 60; ++i)
            stage.Wheel(-4);
        stage.Run();
    }
    stage.Do([&] { EXPECT_EQ(CtlViewGetVertScroll(view).position, 2 * 3 * 16); });
    EXPECT_EQ(TakeNotifications(), "1:2147483647 2:6 2:6 ");
}

TEST_F(CtlScrollTest, WhatIsScrolledUnderThePointerIsUnderIt) {
    const CtlContent content{0, High};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    HFrame link = 0;
    stage.Do([&] {
        link = FrameCreate(CtlViewGetContent(view), 0, 1, FrameDefaultProc);
        FrameSetRect(link, {0, 130}, {50, 60});
    });
    stage.Move(25, 50);
    stage.Run();
    for (bool isThere : {false, true, false}) {
        stage.Do([&] { EXPECT_EQ(FrameGetMouseOver() == link, isThere); });
        stage.Wheel(-120);
        stage.Run();
    }
}

TEST_F(CtlScrollTest, APassiveViewLeavesTheWheelToWhatIsBehind) {
    static u32 s_turns;
    s_turns = 0;
    const FrameProc world = [](const FrameMsg& msg, FrameArg a, FrameArg b) {
        s_turns += msg.message == FRAME_MSG_MOUSE_WHEEL;
        return FrameDefaultProc(msg, a, b);
    };
    const HFrame behind = Create(1, world, 0, {0, 0}, {100, 100});
    stage.Do([&] { FrameSetMouseFlags(behind, FRAME_MOUSE_WHEEL, 0); });
    const CtlContent content{0, High};
    const HFrame view = Create(2, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    stage.Move(50, 50);
    for (bool isActive : {true, false}) {
        Send(view, CTL_VIEW_SET_ACTIVE, isActive);
        stage.Run();
        stage.Wheel(-120);
        stage.Run();
        EXPECT_EQ(s_turns, isActive ? 0 : 1);
    }
}

TEST_F(CtlScrollTest, AHiddenHeaderTakesNoRoom) {
    const HFrame view = Create(1, CtlViewProc, 0, {0, 0}, {100, 100});
    for (bool isShown : {true, false}) {
        HFrame content = 0;
        stage.Do([&] {
            FrameShow(CtlViewCreateExtra(view, 0, CtlScrollProc), isShown);     // 16 wide and as high as there is room
            FrameSetDefSize(CtlViewGetExtra(view), {0, 20});
            content = CtlViewCreateContent(view, 0, High);
        });
        stage.Run();
        stage.Do([&] { EXPECT_EQ(FrameGetGeometry(content).size.height == 100, !isShown); });
    }
}

TEST_F(CtlScrollTest, SlidersFollowThePointer) {
    const HFrame slider = Create(1, CtlSliderProc, 0, {0, 0}, {132, 32});
    const CtlRange range{10, 20};
    Send(slider, CTL_SLIDER_SET_RANGE, &range);
    stage.Run();
    stage.Move(66, 16);
    stage.Press();
    stage.Run();
    stage.Move(500, 16);
    stage.Run();
    stage.Release();
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "1:7(15) 1:7(20) 1:8(20) ");
}

// A frame that wants to be 60 wide, and as high as its text is when it is narrower.
static intptr_t Box(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_MEASURE) {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        *measure.size = {std::min(measure.width, 60.0f), 600 / std::min(measure.width, 60.0f)};
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

TEST_F(CtlScrollTest, MarginsPlaceOneAfterAnother) {
    const HFrame box = Create(1, Box, 0, {0, 0}, {1, 1});
    struct { const char* what; u32 flags; MarginsSize size; FrameRect placed, left; f32 measuredHeight; } cases[] = {
        {"the upper left corner", 0, {}, {0, 90, 60, 100}, {0, 0, 200, 100}, 10},
        {"a row at the top", 0x130, {}, {0, 90, 200, 100}, {0, 0, 200, 90}, 10},
        {"a column at the right", 0xC8, {MARGINS_WIDTH_EXACT, 40}, {160, 0, 200, 100}, {0, 0, 160, 100}, 15},
        {"the middle, made higher", 0x2, {MARGINS_HEIGHT_MIN, 0, 50}, {70, 25, 130, 75}, {0, 0, 200, 100}, 50},
        {"no more than there is", 0x11, {MARGINS_HEIGHT_EXACT, 0, 500}, {0, 0, 60, 100}, {0, 0, 200, 100}, 100},
    };
    for (const auto& c : cases) {
        FrameRect left{0, 0, 200, 100}, measured = left;
        MarginsSize size = c.size, measuredSize = c.size;
        FrameSize total;
        stage.Do([&] {
            MarginsPlaceFrame(box, c.flags, left, &size);
            MarginsMeasureFrame(box, c.flags, measured, &measuredSize, total);
        });
        stage.Run();
        stage.Do([&] {
            const FrameGeometry geometry = FrameGetGeometry(box);
            EXPECT_EQ(geometry.position, (FramePoint{c.placed.left, c.placed.bottom})) << c.what;
            EXPECT_EQ(geometry.size, c.placed.Size()) << c.what;
        });
        EXPECT_EQ(left, c.left) << c.what;
        EXPECT_EQ(total.height, c.measuredHeight) << c.what;
    }

    // A window can be smaller than what it holds.
    const FrameRect nothing{60, 0, 40, 100};
    FrameRect left = nothing;
    stage.Do([&] { MarginsPlaceFrame(box, MARGINS_FULL_WIDTH | MARGINS_TOP, left); });
    EXPECT_EQ(left, nothing);
}
