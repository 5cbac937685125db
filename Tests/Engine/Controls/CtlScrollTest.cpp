/*
 * Drives scroll bars, views, sliders and margin layout with simulated pointer, wheel and clock
 * input, then checks their reports and geometry. Create gives a frame the number that stands
 * before the colon in its notifications; input goes through the stage, and Run lets the frames
 * react to it. TakeNotifications also empties the record, so it separates the reports of one step
 * from those of the next. Y grows upwards, so scrolling forward moves a thumb towards smaller y.
 */
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Engine/Controls/ControlTest.h"

#include <algorithm>

// Notifications of scroll bars: 6 forward, 7 back, 8 page forward, 9 page back, 10 the thumb was dragged (position).
struct CtlScrollTest : ControlTest {};

// The bar is 116 high: two arrows of 16, and a track of 84, on which the thumb of 16 can move by 68.
TEST_F(CtlScrollTest, ReportsClicksAndThumbDrags) {
    const HFrame bar = Create(1, CtlScrollProc, 0, {0, 0}, {16, 116});
    const CtlRange range{0, 68};
    Send(bar, CTL_SCROLL_SET_RANGE, &range);
    // Range and travel are both 68, so one unit is one pixel. At 34 the thumb spans y 50 to 66,
    // which leaves free track on both sides for the clicks at 20 and 95.
    Send(bar, CTL_SCROLL_SET_POS, 34);
    stage.Run();
    stage.Click(8, 8);
    stage.Click(8, 108);
    stage.Click(8, 20);
    stage.Click(8, 95);
    EXPECT_EQ(TakeNotifications(), "1:6 1:7 1:8 1:9 ");

    // The pointer takes hold of the thumb in its middle. Ten pixels down give 34 + 10 = 44, and a
    // pointer far below the bar is held to the end of the range.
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

TEST_F(CtlScrollTest, HeldArrowRepeatsOnlyWhilePointerIsOnIt) {
    Create(1, CtlScrollProc, CTL_SCROLL_SPINNER, {0, 50}, {16, 32});
    stage.Move(8, 58);
    stage.Press();
    // The lower arrow spans y 50 to 66. These 360 ms are still within the delay before repeating;
    // the 120 ms after them go past it.
    for (u32 i = 0; i < 18; ++i)
        stage.Run(20);
    EXPECT_EQ(TakeNotifications(), "1:6 ");
    for (u32 i = 0; i < 6; ++i)
        stage.Run(20);
    EXPECT_NE(TakeNotifications(), "");
    for (f32 otherY : {74.0f, 20.0f}) {
        stage.Move(8, otherY);
        stage.Run(20);
        // 74 is on the upper arrow and 20 is below the control. Reports from the frame in which
        // the pointer moved don't count, only the 120 ms after it have to be silent.
        TakeNotifications();
        for (u32 i = 0; i < 6; ++i)
            stage.Run(20);
        EXPECT_EQ(TakeNotifications(), "") << otherY;
    }
}

TEST_F(CtlScrollTest, RepeatRateIsIndependentOfFrameRate) {
    for (u32 ms : {4, 7, 16, 17, 33, 48}) {
        Create(ms, CtlScrollProc, CTL_SCROLL_SPINNER, {0, 50}, {16, 32});
        stage.Move(8, 58);
        stage.Press();
        for (u32 elapsedMs = 0; elapsedMs < 3000; elapsedMs += ms)
            stage.Run(ms);
        stage.Release();
        stage.Run();
        const std::string notifications = TakeNotifications();
        // The press reports once, then a report follows every 0.05 s after the first 0.4 s: 1 +
        // 2.6 / 0.05 = 53. A timer that dropped the time left over in a frame would fall far
        // behind at 33 or 48 ms.
        EXPECT_NEAR(std::ranges::count(notifications, ':'), 1 + (3 - 0.4f) / 0.05f, 2) << ms;
    }
}

static intptr_t TallContentProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message != FRAME_MSG_MEASURE)
        return FrameDefaultProc(msg, a, b);
    *a.Ref<FrameMeasureMsg>().size = {50, 250};
    return 0;
}

TEST_F(CtlScrollTest, HeldTrackStopsScrollingAtPointer) {
    const CtlContent content{0, TallContentProc};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    stage.Move(92, 52);
    stage.Press();
    std::vector<s32> positions;
    for (u32 i = 0; i < 60; ++i) {
        stage.Run(20);
        stage.Do([&] { positions.push_back(CtlViewGetVertScroll(view).position); });
    }
    // Content of 250 in a view of 100 can scroll by 150, so there is room for more. One page of 84
    // brings the thumb under the pointer, and the held button must not move it any further. The
    // parentheses make 60 copies of 84; braces would make the two elements 60 and 84.
    EXPECT_EQ(positions, std::vector<s32>(60, 84));
}

// A smooth wheel sends fractions of a notch. A line is 16 high, and the view scrolls by three lines for each notch.
TEST_F(CtlScrollTest, SmoothWheelScrollsAsFastAsNormalWheel) {
    const CtlContent content{0, TallContentProc};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    Create(2, CtlScrollProc, 0, {200, 0}, {16, 116});
    for (const f32 x : {50.0f, 208.0f}) {
        stage.Move(x, 50);
        // 60 events of -4 add up to two notches of 120. One event is worth 48 * 4 / 120 = 1.6
        // units, so rounding each on its own would end at 60 or 120 instead of 96.
        for (u32 i = 0; i < 60; ++i)
            stage.Wheel(-4);
        stage.Run();
    }
    stage.Do([&] { EXPECT_EQ(CtlViewGetVertScroll(view).position, 2 * 3 * 16); });
    EXPECT_EQ(TakeNotifications(), "1:2147483647 2:6 2:6 ");
}

TEST_F(CtlScrollTest, ScrollingUpdatesFrameUnderPointer) {
    const CtlContent content{0, TallContentProc};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    HFrame link = 0;
    stage.Do([&] {
        link = FrameCreate(CtlViewGetContent(view), 0, 1, FrameDefaultProc);
        // The view first shows the content from y 150 to 250, which puts the link at -20 to 40,
        // below the pointer at 50. One notch lifts it by 48, to 28 to 88, and the next to 76 to
        // 136. The pointer stays still, so the scrolling itself has to cause the update.
        FrameSetRect(link, {0, 130}, {50, 60});
    });
    stage.Move(25, 50);
    stage.Run();
    for (bool isUnderPointer : {false, true, false}) {
        stage.Do([&] { EXPECT_EQ(FrameGetMouseOver() == link, isUnderPointer); });
        stage.Wheel(-120);
        stage.Run();
    }
}

TEST_F(CtlScrollTest, InactiveViewPassesWheelToFrameBelow) {
    static u32 s_wheelCount;
    // The static keeps its value if the test is run again in the same process.
    s_wheelCount = 0;
    const FrameProc frameBelowProc = [](const FrameMsg& msg, FrameArg a, FrameArg b) {
        s_wheelCount += msg.message == FRAME_MSG_MOUSE_WHEEL;
        return FrameDefaultProc(msg, a, b);
    };
    const HFrame frameBelow = Create(1, frameBelowProc, 0, {0, 0}, {100, 100});
    stage.Do([&] { FrameSetMouseFlags(frameBelow, FRAME_MOUSE_WHEEL, 0); });
    const CtlContent content{0, TallContentProc};
    const HFrame view = Create(2, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 100}, &content);
    stage.Move(50, 50);
    for (bool isActive : {true, false}) {
        Send(view, CTL_VIEW_SET_ACTIVE, isActive);
        stage.Run();
        stage.Wheel(-120);
        stage.Run();
        // The count carries over between the rounds, so the active view has to come first: it
        // keeps its wheel event and leaves 0, then the inactive one lets the second event through.
        EXPECT_EQ(s_wheelCount, isActive ? 0 : 1);
    }
}

TEST_F(CtlScrollTest, HiddenHeaderTakesNoSpace) {
    const HFrame view = Create(1, CtlViewProc, 0, {0, 0}, {100, 100});
    for (bool isShown : {true, false}) {
        HFrame content = 0;
        stage.Do([&] {
            FrameShow(CtlViewCreateExtra(view, 0, CtlScrollProc), isShown);     // 16 wide, and as high as possible
            FrameSetDefSize(CtlViewGetExtra(view), {0, 20});
            content = CtlViewCreateContent(view, 0, TallContentProc);
        });
        stage.Run();
        // The content gets the full 100 of the view only if the header takes nothing. A header
        // that is merely invisible but still laid out would leave it less.
        stage.Do([&] { EXPECT_EQ(FrameGetGeometry(content).size.height == 100, !isShown); });
    }
}

// Notifications of sliders: 7 the thumb has moved, 8 it was released (position).
TEST_F(CtlScrollTest, SliderFollowsPointer) {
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
    // The range holds both ends, not a start and a length: the middle of the slider gives 15, and
    // a pointer beyond its right edge gives 20.
    EXPECT_EQ(TakeNotifications(), "1:7(15) 1:7(20) 1:8(20) ");
}

// Like text that wraps: 60 wide if there is enough space, otherwise narrower and higher.
static intptr_t WrappedTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_MEASURE) {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        *measure.size = {std::min(measure.width, 60.0f), 600 / std::min(measure.width, 60.0f)};
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

TEST_F(CtlScrollTest, ChildrenAreMeasuredAndPlacedWithinMargins) {
    const HFrame box = Create(1, WrappedTextProc, 0, {0, 0}, {1, 1});
    const u32 rowFlags = MARGINS_TOP | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT;
    const u32 columnFlags = MARGINS_RIGHT | MARGINS_FULL_HEIGHT | MARGINS_TAKE_WIDTH;
    const struct {
        const char* description;
        u32         flags;
        MarginsSize size;
        // Rectangles are left, bottom, right, top. The text covers an area of 600, so the column
        // of 40 measures 600 / 40 = 15 high although it is placed over the full 100. The centred
        // box starts at (200 - 60) / 2 = 70 and (100 - 50) / 2 = 25.
        FrameRect   placed, remaining;
        f32         measuredHeight;
    } cases[] = {
        {"top left corner", 0, {}, {0, 90, 60, 100}, {0, 0, 200, 100}, 10},
        {"row at the top", rowFlags, {}, {0, 90, 200, 100}, {0, 0, 200, 90}, 10},
        {"column at the right", columnFlags, {MARGINS_WIDTH_EXACT, 40}, {160, 0, 200, 100}, {0, 0, 160, 100}, 15},
        {"centred with a minimum height", MARGINS_CENTRE, {MARGINS_HEIGHT_MIN, 0, 50}, {70, 25, 130, 75},
         {0, 0, 200, 100}, 50},
        {"larger than the available space", MARGINS_BOTTOM | MARGINS_TOP, {MARGINS_HEIGHT_EXACT, 0, 500},
         {0, 0, 60, 100}, {0, 0, 200, 100}, 100},
    };
    for (const auto& c : cases) {
        FrameRect remaining{0, 0, 200, 100}, measuredRemaining = remaining;
        MarginsSize size = c.size, measuredSize = c.size;
        FrameSize total;
        stage.Do([&] {
            MarginsPlaceFrame(box, c.flags, remaining, &size);
            MarginsMeasureFrame(box, c.flags, measuredRemaining, &measuredSize, total);
        });
        stage.Run();
        stage.Do([&] {
            const FrameGeometry geometry = FrameGetGeometry(box);
            EXPECT_EQ(geometry.position, (FramePoint{c.placed.left, c.placed.bottom})) << c.description;
            EXPECT_EQ(geometry.size, c.placed.Size()) << c.description;
        });
        EXPECT_EQ(remaining, c.remaining) << c.description;
        EXPECT_EQ(total.height, c.measuredHeight) << c.description;
    }

    // A window can be smaller than its content.
    const FrameRect negativeWidth{60, 0, 40, 100};
    FrameRect remaining = negativeWidth;
    stage.Do([&] { MarginsPlaceFrame(box, MARGINS_FULL_WIDTH | MARGINS_TOP, remaining); });
    // Without a MARGINS_TAKE flag the rectangle has to stay as it was, even with its right edge at
    // 40 and its left edge at 60.
    EXPECT_EQ(remaining, negativeWidth);
}
