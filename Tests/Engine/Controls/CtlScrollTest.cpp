#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/Margins.h"
#include "Tests/Engine/Controls/Desk.h"

struct CtlScrollTest : Desk {};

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
    EXPECT_EQ(Heard(), "1:6 1:7 1:8 1:9 ");

    stage.Move(8, 58);
    stage.Press();
    stage.Run();
    stage.Move(8, 48);
    stage.Run();
    stage.Move(8, -500);
    stage.Run();
    stage.Release();
    stage.Run();
    EXPECT_EQ(Heard(), "1:10(44) 1:10(68) ");
    EXPECT_EQ(Send(bar, CTL_SCROLL_GET_POS), 68);
    Send(bar, CTL_SCROLL_SET_POS, 1000);
    EXPECT_EQ(Send(bar, CTL_SCROLL_GET_POS), 68);
}

TEST_F(CtlScrollTest, AHeldArrowRepeatsWhileThePointerIsOnIt) {
    Create(1, CtlScrollProc, CTL_SCROLL_SPINNER, {0, 0}, {16, 32});
    stage.Move(8, 8);
    stage.Press();
    for (u32 i = 0; i < 18; ++i)
        stage.Run(20);
    EXPECT_EQ(Heard(), "1:6 ");
    for (u32 i = 0; i < 6; ++i)
        stage.Run(20);
    EXPECT_NE(Heard(), "");
    stage.Move(8, 24);
    stage.Run(20);
    Heard();
    for (u32 i = 0; i < 6; ++i)
        stage.Run(20);
    EXPECT_EQ(Heard(), "");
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
    EXPECT_EQ(Heard(), "1:7(15) 1:7(20) 1:8(20) ");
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
        {"the middle, made higher", 0x2, {MARGINS_HEIGHT_AT_LEAST, 0, 50}, {70, 25, 130, 75}, {0, 0, 200, 100}, 50},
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
}
