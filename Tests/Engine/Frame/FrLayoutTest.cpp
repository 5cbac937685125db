#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <cmath>

// Positions and sizes: anchors, forms, placement rules, the messages about them, and windows that are moved and resized
// with the mouse.

namespace {

std::string s_log;
std::string TakeLog() { return std::exchange(s_log, {}); }

FrameSize s_measured;                       // what the frames return for FRAME_MSG_MEASURE

intptr_t LoggingProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    auto formatPair = [](f32 first, f32 second) {
        return std::to_string(s32(first)) + "x" + std::to_string(s32(second)) + " ";
    };
    switch (msg.message) {
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = s_measured; break;
    case FRAME_MSG_CLIENT_SIZE:
        s_log += "client" + formatPair(a.Ref<FrameClientSizeMsg>().width, a.Ref<FrameClientSizeMsg>().height);
        break;
    case FRAME_MSG_PLACED: s_log += "placed" + formatPair(a.Ref<FramePlacedMsg>().x, a.Ref<FramePlacedMsg>().y); break;
    }
    return FrameDefaultProc(msg, a, b);
}

// Returns the rectangle in the parent's client area.
FrameRect GetRect(HFrame frame) {
    const auto [position, size, parentSize, anchorFlags] = FrameGetGeometry(frame);
    return {position.x, position.y, position.x + size.width, position.y + size.height};
}

// A container of 400 by 300, to which the tests add children.
struct FrLayout : testing::Test {
    FrLayout() {
        s_measured = {};
        stage.Do([&] {
            parent = FrameCreate(0, 0, 0, LoggingProc);
            FrameSetRect(parent, {100, 100}, {400, 300});
        });
        stage.Run();
    }
    HFrame CreateChild(u32 id = 0, u32 style = 0, const char16_t* name = nullptr) {
        return FrameCreate(parent, style, id, LoggingProc, {}, name);
    }
    // Runs a frame, so that the layout is up to date.
    FrameRect GetRectAfterLayout(HFrame frame) {
        stage.Run();
        FrameRect rect;
        stage.Do([&] { rect = GetRect(frame); });
        return rect;
    }

    Stage stage;
    HFrame parent = 0;
};

}  // namespace

TEST_F(FrLayout, AnchoredFramesKeepTheirDistanceToEdges) {
    constexpr u32 left = FRAME_EDGE_LEFT, right = FRAME_EDGE_RIGHT, bottom = FRAME_EDGE_BOTTOM, top = FRAME_EDGE_TOP;
    struct { u32 flags; FrameRect inLargeParent, inSmallParent; } cases[] = {   // 500 x 200 and 40 x 40
        {left | bottom, {10, 20, 110, 70}, {10, 20, 110, 70}},
        {right | top, {110, -80, 210, -30}, {-350, -240, -250, -190}},
        {left | right | bottom | top, {10, 20, 210, 20}, {10, 20, 10, 20}},
        {0, {60, -30, 160, 20}, {-170, -110, -70, -60}},
    };
    for (const auto& c : cases) {
        HFrame frame = 0;
        stage.Do([&] {
            FrameSetSize(parent, {400, 300});
            frame = CreateChild();
        });
        stage.Run();
        stage.Do([&] { FrameSetAnchoredRect(frame, {10, 20}, {100, 50}, c.flags); });
        EXPECT_EQ(GetRectAfterLayout(frame), (FrameRect{10, 20, 110, 70})) << c.flags;
        stage.Do([&] { FrameSetSize(parent, {500, 200}); });
        EXPECT_EQ(GetRectAfterLayout(frame), c.inLargeParent) << c.flags;
        stage.Do([&] { FrameSetSize(parent, {40, 40}); });
        EXPECT_EQ(GetRectAfterLayout(frame), c.inSmallParent) << c.flags;
    }
}

TEST_F(FrLayout, SizeComesFromAnchorsMeasurementOrForm) {
    HFrame frame = 0;
    stage.Do([&] {
        frame = CreateChild(3);
        FrameSetRect(frame, {5, 6}, {0, 0});
        s_measured = {70, 0};
        const FrameControl inside = {9, 0, 0, 10, 10, 0, 0, 0};
        FrameDefineForm(frame, u"LayoutInner", 33, 44, 1, &inside);
    });
    EXPECT_EQ(GetRectAfterLayout(frame), (FrameRect{5, 6, 75, 50})) << "measured width, height of the frame's form";
    stage.Do([&] { FrameSetDefSize(frame, {80, 0}); });
    EXPECT_EQ(GetRectAfterLayout(frame), (FrameRect{5, 6, 85, 50}));
    stage.Do([&] { FrameSetWidth(frame, 90); });
    EXPECT_EQ(GetRectAfterLayout(frame), (FrameRect{5, 6, 95, 50}));
    stage.Do([&] { FrameSetWidth(frame, -5); });
    EXPECT_EQ(GetRectAfterLayout(frame), (FrameRect{5, 6, 85, 50})) << "the default size is the minimum";
}

TEST_F(FrLayout, FramesAreNotifiedOnlyWhenLayoutChanges) {
    HFrame frame = 0;
    stage.Do([&] {
        frame = CreateChild();
        FrameSetRect(frame, {10, 10}, {50, 50});
        TakeLog();
    });
    stage.Run();
    EXPECT_EQ(TakeLog(), "client50x50 placed10x10 ");
    struct { const char* name; std::function<void()> change; const char* log; } cases[] = {
        {"nothing", [] {}, ""},
        {"a move by less than a tenth", [&] { FrameMoveTo(frame, {10.05f, 10}); }, ""},
        {"a move", [&] { FrameMoveTo(frame, {20, 10}); }, "placed20x10 "},
        {"a new height", [&] { FrameSetHeight(frame, 60); }, "client50x60 placed20x10 "},
        {"an explicit request", [&] { FrameInvalidateLayout(frame); }, "client50x60 "},
        {"a move of the parent", [&] { FrameMoveTo(parent, {50, 50}); }, "placed50x50 placed20x10 "},
    };
    for (const auto& c : cases) {
        stage.Do(c.change);
        stage.Run();
        EXPECT_EQ(TakeLog(), c.log) << c.name;
    }
    stage.Resize(1600, 1200);
    stage.Run();
    EXPECT_EQ(TakeLog(), "client400x300 placed50x50 client50x60 placed20x10 ");
}

TEST_F(FrLayout, WindowsStayOnTheScreenAndDialogsAreCentred) {
    struct { u32 style; FrameRect requested, expected; f32 overhang = 0; } cases[] = {
        {FRAME_STYLE_WINDOW, {1200, -50, 1300, 50}, {1180, 0, 1280, 100}},
        {FRAME_STYLE_WINDOW, {-100, 0, 1900, 100}, {0, 0, 1280, 100}},
        {FRAME_STYLE_WINDOW, {0, 950, 100, 1050}, {0, 912, 100, 1012}, 12},
        {FRAME_STYLE_WINDOW, {0, 0, 100, 1900}, {0, 0, 100, 1012}, 12},
        {FRAME_STYLE_WINDOW | FRAME_STYLE_MODAL, {0, 0, 200, 100}, {540, 462, 740, 562}},
        {0, {1200, -50, 1300, 50}, {1200, -50, 1300, 50}},
        {FRAME_STYLE_FILL, {1, 2, 3, 4}, {0, 0, 1280, 1024}},
    };
    for (const auto& c : cases) {
        HFrame frame = 0;
        stage.Do([&] {
            frame = FrameCreate(0, c.style, 0, LoggingProc);
            FrameSetRect(frame, c.requested.Corner(), c.requested.Size());
            FrameSetOverhang(frame, c.overhang);
        });
        EXPECT_EQ(GetRectAfterLayout(frame), c.expected) << c.style;
        stage.Do([&] { FrameDestroy(frame); });
    }
}

// Positions start at the top-left corner of the form, which was designed for a size of 400 by 300. The parent is 1000
// by 600.
TEST_F(FrLayout, FormControlsKeepTheirDistanceToEdges) {
    constexpr s32 left = FRAME_FORM_LEFT, right = FRAME_FORM_RIGHT, top = FRAME_FORM_TOP, bottom = FRAME_FORM_BOTTOM,
                  screen = FRAME_FORM_SCREEN;
    struct { s32 edges; s32 x, y, width, height; FrameRect expected; } cases[] = {
        {left | top, 10, 20, 30, 40, {10, 540, 40, 580}},
        {right | top, 370, 10, 20, 20, {970, 570, 990, 590}},
        {left | right | top | bottom, 10, 40, 380, 250, {10, 10, 990, 560}},
        {left | bottom, 10, 250, 30, 40, {10, 10, 40, 50}},
        {0, 100, 100, 200, 100, {400, 250, 600, 350}},
        {left | top | screen, 10, 20, 30, 40, {-90, 864, -60, 904}},    // from the corner of the screen
    };
    stage.Do([&] { FrameSetSize(parent, {1000, 600}); });
    for (const auto& c : cases) {
        HFrame frame = 0;
        stage.Do([&] {
            frame = CreateChild(u32(&c - cases) + 1);
            const FrameControl control = {s32(&c - cases) + 1, c.x, c.y, c.width, c.height, c.edges, 0, 0};
            const std::u16string name = u"Layout" + std::u16string(1, char16_t('a' + (&c - cases)));
            FrameDefineForm(parent, name.c_str(), 400, 300, 1, &control);
        });
        EXPECT_EQ(GetRectAfterLayout(frame), c.expected) << &c - cases;
    }
}

TEST_F(FrLayout, RulesPlaceChildrenRelativeToEachOther) {
    constexpr u32 inside = FRAME_RULE_CONTAINER;
    // The gap is the height of the standard font, 14.
    struct { const char* name; u32 flags; s32 reference; FrameSize size; FrameRect expected; } cases[] = {
        {"right edge, middle", inside | FRAME_RULE_RIGHT, -1, {60, 20}, {340, 140, 400, 160}},
        {"left of that", FRAME_RULE_LEFT_OF | FRAME_RULE_GAP | FRAME_RULE_BOTTOM, -1, {50, 20}, {276, 140, 326, 160}},
        {"above the first", FRAME_RULE_ABOVE | FRAME_RULE_LEFT, 1, {10, 10}, {340, 160, 350, 170}},
        {"below it, as wide", FRAME_RULE_BELOW | FRAME_RULE_LEFT | FRAME_RULE_AS_REFERENCE, 1, {10, 10},
         {340, 130, 400, 140}},
        {"too wide", inside | FRAME_RULE_RIGHT | FRAME_RULE_TOP, -1, {500, 20}, {0, 280, 500, 300}},
        {"as measured", inside | FRAME_RULE_LEFT | FRAME_RULE_BOTTOM, -1, {0, 0}, {0, 0, 25, 35}},
        {"the whole width", inside | FRAME_RULE_BOTTOM | FRAME_RULE_FILL_WIDTH, -1, {0, 15}, {0, 0, 400, 15}},
        {"with a margin", inside | FRAME_RULE_LEFT | FRAME_RULE_BOTTOM | FRAME_RULE_MARGIN, -1, {7, 8}, {7, 8, 32, 43}},
    };
    s_measured = {25, 35};
    HFrame frames[std::size(cases)];
    stage.Do([&] {
        for (const auto& c : cases) {
            u32 id = u32(&c - cases) + 1;
            frames[id - 1] = CreateChild(id);
            FrameAddPlacementRule(parent, id, c.flags, c.reference, c.size);
        }
    });
    stage.Run();
    for (const auto& c : cases)
        EXPECT_EQ(GetRectAfterLayout(frames[&c - cases]), c.expected) << c.name;
}

TEST_F(FrLayout, RulesDetermineTheSizeOfTheContainer) {
    s_measured = {};
    stage.Do([&] {
        CreateChild(1);
        CreateChild(2);
        FrameAddPlacementRule(parent, 1, FRAME_RULE_CONTAINER, -1, {100, 20});
        FrameAddPlacementRule(parent, 2, FRAME_RULE_CONTAINER | FRAME_RULE_LEFT, -1, {30, 40});
        FrameShow(CreateChild(3), false);
        FrameAddPlacementRule(parent, 3, FRAME_RULE_CONTAINER | FRAME_RULE_SKIP_HIDDEN, -1, {200, 50});
        FrameSize size = FrameGetDesiredSize(parent, {400, 300});
        EXPECT_EQ(size.width, 100 + 2 * 30 + 14);
        EXPECT_EQ(size.height, 40);
    });
}

namespace {
// A window with a border of 5 on each side, and a caption of 20 below the upper border.
s32 GetHitCode(const FrameHitTestMsg& hit) {
    const bool left = hit.x < 5, right = hit.x >= hit.width - 5, bottom = hit.y < 5, top = hit.y >= hit.height - 5;
    if (left && top)
        return FRAME_HIT_TOP_LEFT;
    if (left && bottom)
        return FRAME_HIT_BOTTOM_LEFT;
    if (right && top)
        return FRAME_HIT_TOP_RIGHT;
    if (right && bottom)
        return FRAME_HIT_BOTTOM_RIGHT;
    if (left)
        return FRAME_HIT_LEFT;
    if (right)
        return FRAME_HIT_RIGHT;
    if (top)
        return FRAME_HIT_TOP;
    if (bottom)
        return FRAME_HIT_BOTTOM;
    return hit.y >= hit.height - 25 ? FRAME_HIT_CAPTION : FRAME_HIT_CLIENT;
}
intptr_t ResizableProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_HIT_FRAME && *a.Ref<FrameHitTestMsg>().result) {
        *a.Ref<FrameHitTestMsg>().result = GetHitCode(a.Ref<FrameHitTestMsg>());
        return 0;
    }
    return LoggingProc(msg, a, b);
}
}  // namespace

TEST_F(FrLayout, WindowsCanBeResizedAndMovedWithTheMouse) {
    // The window is at 200 200, and its size is 100 x 100.
    struct { const char* name; Vec2 press, release; FrameRect expected; } cases[] = {
        {"right", {297, 250}, {317, 290}, {200, 200, 320, 300}},
        {"left", {202, 250}, {182, 250}, {180, 200, 300, 300}},
        {"left, to the minimum width", {202, 250}, {400, 250}, {250, 200, 300, 300}},
        {"left, to the maximum width", {202, 250}, {2, 250}, {100, 200, 300, 300}},
        {"top", {250, 297}, {250, 327}, {200, 200, 300, 330}},
        {"bottom right", {297, 202}, {307, 182}, {200, 180, 310, 300}},
        {"top left", {202, 297}, {192, 317}, {190, 200, 300, 320}},
        {"too short a distance", {297, 250}, {300, 250}, {200, 200, 300, 300}},
        {"caption", {250, 285}, {270, 275}, {220, 190, 320, 290}},
        {"client", {250, 250}, {300, 300}, {200, 200, 300, 300}},
    };
    HFrame window = 0;
    stage.Do([&] {
        window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, ResizableProc);
        FrameSetDefSize(window, {50, 50});
        FrameSetMaxSize(window, {200, 200});
    });
    for (const auto& c : cases) {
        stage.Do([&] { FrameSetRect(window, {200, 200}, {100, 100}); });
        stage.Run();
        stage.Move(c.press.x, c.press.y);
        stage.Press();
        stage.Run();
        stage.Move(c.release.x, c.release.y);
        stage.Release();
        EXPECT_EQ(GetRectAfterLayout(window), c.expected) << c.name;
    }
}

TEST_F(FrLayout, WindowsBelowTheirMinimumSizeDoNotJumpWhenDragged) {
    HFrame window = 0;
    stage.Do([&] {
        window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, ResizableProc);
        FrameSetDefSize(window, {100, 90});
        FrameSetRect(window, {200, 200}, {100, 60});
    });
    stage.Run();
    ASSERT_EQ(GetRectAfterLayout(window), (FrameRect{200, 200, 300, 290}));
    stage.Move(250, 275);
    stage.Press();
    stage.Run();
    stage.Move(260, 275);
    stage.Release();
    EXPECT_EQ(GetRectAfterLayout(window), (FrameRect{210, 200, 310, 290}));
}

// The first layout of the parent results in an empty rectangle in the lower left corner, which doesn't count as a
// change.
TEST_F(FrLayout, WindowInsideEmptyFrameHasRequestedPosition) {
    HFrame window = 0;
    stage.Do([&] {
        const HFrame empty = FrameCreate(0, FRAME_STYLE_VIEW, 0, FrameDefaultProc);
        window = FrameCreate(empty, FRAME_STYLE_WINDOW, 0, FrameDefaultProc);
        FrameSetRect(window, {20, 20}, {100, 60});
        FrameSetRect(empty, {0, 0}, {0, 0});
    });
    EXPECT_EQ(GetRectAfterLayout(window), (FrameRect{20, 20, 120, 80}));
}

// Small screens have more UI units than pixels.
TEST(FrScreen, SmallScreensShrinkTheInterface) {
    struct { u32 width, height; f32 unitsWide, pixel; } cases[] = {
        {1600, 1200, 1600, 1}, {800, 600, 800 / 0.9f, 1 / 0.9f}, {640, 480, 792, 1},
    };
    for (const auto& c : cases) {
        Stage stage({.width = c.width, .height = c.height});
        EXPECT_NEAR(FrameGetScreenSize().width, c.unitsWide, 0.01f);
        EXPECT_NEAR(FrameGetPixelSize(), c.pixel, 0.001f);
    }
}

TEST(FrScreen, HalfPixelsAlwaysRoundInTheSameDirection) {
    Stage stage;
    for (f32 first : {-1.5f, 0.5f, 1.5f})
        EXPECT_EQ(FrameSnapPointToPixel({first + 1, first + 2}) - FrameSnapPointToPixel({first, first}), (Vec2{1, 2}))
            << first;
}
