#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <cmath>

// Places and sizes: anchors, forms, placement rules, what frames hear of it, and windows moved by hand.

namespace {

std::string s_log;
std::string Logged() { return std::exchange(s_log, {}); }

FrameSize s_measured;                       // what the frames of these tests want to be

intptr_t Plain(const FrameMsg& msg, FrameArg a, FrameArg b) {
    auto size = [](f32 w, f32 h) { return std::to_string(s32(w)) + "x" + std::to_string(s32(h)) + " "; };
    switch (msg.message) {
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = s_measured; break;
    case FRAME_MSG_CLIENT_SIZE:
        s_log += "client" + size(a.Ref<FrameClientSizeMsg>().width, a.Ref<FrameClientSizeMsg>().height);
        break;
    case FRAME_MSG_PLACED: s_log += "placed" + size(a.Ref<FramePlacedMsg>().x, a.Ref<FramePlacedMsg>().y); break;
    }
    return FrameDefaultProc(msg, a, b);
}

// In the parent's client area.
FrameRect Where(HFrame frame) {
    FrameGeometry g = FrameGetGeometry(frame);
    return {g.position.x, g.position.y, g.position.x + g.size.width, g.position.y + g.size.height};
}

// A container of 400 by 300 in the middle of the screen, to which a test gives children.
struct FrLayout : testing::Test {
    FrLayout() {
        s_measured = {};
        stage.Do([&] {
            parent = FrameCreate(0, 0, 0, Plain);
            FrameSetRect(parent, {100, 100}, {400, 300});
        });
        stage.Run();
    }
    HFrame Child(u32 id = 0, u32 style = 0, const char16_t* name = nullptr) {
        return FrameCreate(parent, style, id, Plain, {}, name);
    }
    FrameRect Place(HFrame frame) {
        stage.Run();
        FrameRect rect;
        stage.Do([&] { rect = Where(frame); });
        return rect;
    }

    Stage stage;
    HFrame parent = 0;
};

}  // namespace

TEST_F(FrLayout, AnchorsFollowTheirEdges) {
    constexpr u32 L = FRAME_EDGE_LEFT, r = FRAME_EDGE_RIGHT, b = FRAME_EDGE_BOTTOM, t = FRAME_EDGE_TOP;
    struct { u32 flags; FrameRect wide, narrow; } cases[] = {   // parent 500 x 200 and 40 x 40
        {L | b, {10, 20, 110, 70}, {10, 20, 110, 70}},
        {r | t, {110, -80, 210, -30}, {-350, -240, -250, -190}},
        {L | r | b | t, {10, 20, 210, 20}, {10, 20, 10, 20}},
        {0, {60, -30, 160, 20}, {-170, -110, -70, -60}},
    };
    for (const auto& c : cases) {
        HFrame frame = 0;
        stage.Do([&] {
            FrameSetSize(parent, {400, 300});
            frame = Child();
        });
        stage.Run();
        stage.Do([&] { FrameSetAnchoredRect(frame, {10, 20}, {100, 50}, c.flags); });
        EXPECT_EQ(Place(frame), (FrameRect{10, 20, 110, 70})) << c.flags;
        stage.Do([&] { FrameSetSize(parent, {500, 200}); });
        EXPECT_EQ(Place(frame), c.wide) << c.flags;
        stage.Do([&] { FrameSetSize(parent, {40, 40}); });
        EXPECT_EQ(Place(frame), c.narrow) << c.flags;
    }
}

TEST_F(FrLayout, ASizeComesFromTheFirstThatKnowsIt) {
    HFrame frame = 0;
    stage.Do([&] {
        frame = Child(3);
        FrameSetRect(frame, {5, 6}, {0, 0});
        s_measured = {70, 0};
        const FrameControl inside = {9, 0, 0, 10, 10, 0, 0, 0};
        FrameDefineForm(frame, u"LayoutInner", 33, 44, 1, &inside);
    });
    EXPECT_EQ(Place(frame), (FrameRect{5, 6, 75, 50}));             // measured, then the design of its own form
    stage.Do([&] { FrameSetDefSize(frame, {80, 0}); });
    EXPECT_EQ(Place(frame), (FrameRect{5, 6, 85, 50}));
    stage.Do([&] { FrameSetWidth(frame, 90); });
    EXPECT_EQ(Place(frame), (FrameRect{5, 6, 95, 50}));
    stage.Do([&] { FrameSetWidth(frame, -5); });                    // 1, but never below the default size
    EXPECT_EQ(Place(frame), (FrameRect{5, 6, 85, 50}));
}

TEST_F(FrLayout, FramesHearWhatChangedAndNoMore) {
    HFrame frame = 0;
    stage.Do([&] {
        frame = Child();
        FrameSetRect(frame, {10, 10}, {50, 50});
        Logged();
    });
    stage.Run();
    EXPECT_EQ(Logged(), "client50x50 placed10x10 ");
    struct { const char* what; std::function<void()> change; const char* heard; } cases[] = {
        {"nothing", [] {}, ""},
        {"less than a tenth", [&] { FrameMoveTo(frame, {10.05f, 10}); }, ""},
        {"a move", [&] { FrameMoveTo(frame, {20, 10}); }, "placed20x10 "},
        {"a size", [&] { FrameSetHeight(frame, 60); }, "client50x60 placed20x10 "},
        {"a request", [&] { FrameInvalidateLayout(frame); }, "client50x60 "},
        {"a move of the parent", [&] { FrameMoveTo(parent, {50, 50}); }, "placed50x50 placed20x10 "},
    };
    for (const auto& c : cases) {
        stage.Do(c.change);
        stage.Run();
        EXPECT_EQ(Logged(), c.heard) << c.what;
    }
    stage.Resize(1600, 1200);
    stage.Run();
    EXPECT_EQ(Logged(), "client400x300 placed50x50 client50x60 placed20x10 ");
}

TEST_F(FrLayout, WindowsStayOnTheScreenAndDialogsInItsMiddle) {
    struct { u32 style; FrameRect wanted, got; f32 overhang = 0; } cases[] = {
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
            frame = FrameCreate(0, c.style, 0, Plain);
            FrameSetRect(frame, c.wanted.Corner(), c.wanted.Size());
            FrameSetOverhang(frame, c.overhang);
        });
        EXPECT_EQ(Place(frame), c.got) << c.style;
        stage.Do([&] { FrameDestroy(frame); });
    }
}

// Positions count from the top-left corner of the design, 400 by 300; the parent is 1000 by 600.
TEST_F(FrLayout, FormControlsKeepTheirEdges) {
    constexpr s32 L = FRAME_FORM_LEFT, r = FRAME_FORM_RIGHT, t = FRAME_FORM_TOP, b = FRAME_FORM_BOTTOM,
                  S = FRAME_FORM_SCREEN;
    struct { s32 edges; s32 x, y, width, height; FrameRect got; } cases[] = {
        {L | t, 10, 20, 30, 40, {10, 540, 40, 580}},
        {r | t, 370, 10, 20, 20, {970, 570, 990, 590}},
        {L | r | t | b, 10, 40, 380, 250, {10, 10, 990, 560}},
        {L | b, 10, 250, 30, 40, {10, 10, 40, 50}},
        {0, 100, 100, 200, 100, {400, 250, 600, 350}},
        {L | t | S, 10, 20, 30, 40, {-90, 864, -60, 904}},          // from the corner of the screen
    };
    stage.Do([&] { FrameSetSize(parent, {1000, 600}); });
    for (const auto& c : cases) {
        HFrame frame = 0;
        stage.Do([&] {
            frame = Child(u32(&c - cases) + 1);
            const FrameControl control = {s32(&c - cases) + 1, c.x, c.y, c.width, c.height, c.edges, 0, 0};
            const std::u16string name = u"Layout" + std::u16string(1, char16_t('a' + (&c - cases)));
            FrameDefineForm(parent, name.c_str(), 400, 300, 1, &control);
        });
        EXPECT_EQ(Place(frame), c.got) << &c - cases;
    }
}

TEST_F(FrLayout, RulesPlaceChildrenBesideEachOther) {
    constexpr u32 inside = FRAME_RULE_CONTAINER;
    // The gap is the height of the standard font, 14.
    struct { const char* what; u32 flags; s32 reference; FrameSize size; FrameRect got; } cases[] = {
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
            frames[id - 1] = Child(id);
            FrameAddPlacementRule(parent, id, c.flags, c.reference, c.size);
        }
    });
    stage.Run();
    for (const auto& c : cases)
        EXPECT_EQ(Place(frames[&c - cases]), c.got) << c.what;
}

TEST_F(FrLayout, AContainerMeasuresItsRules) {
    s_measured = {};
    stage.Do([&] {
        Child(1);
        Child(2);
        FrameAddPlacementRule(parent, 1, FRAME_RULE_CONTAINER, -1, {100, 20});
        FrameAddPlacementRule(parent, 2, FRAME_RULE_CONTAINER | FRAME_RULE_LEFT, -1, {30, 40});
        FrameShow(Child(3), false);
        FrameAddPlacementRule(parent, 3, FRAME_RULE_CONTAINER | FRAME_RULE_SKIP_HIDDEN, -1, {200, 50});
        FrameSize size = FrameGetDesiredSize(parent, {400, 300});
        EXPECT_EQ(size.width, 100 + 2 * 30 + 14);
        EXPECT_EQ(size.height, 40);
    });
}

namespace {
// Borders of 5 all around, a caption of 20 under the upper one.
intptr_t Sizable(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_HIT_FRAME && *a.Ref<FrameHitTestMsg>().result) {
        auto& hit = a.Ref<FrameHitTestMsg>();
        bool left = hit.x < 5, right = hit.x >= hit.width - 5, bottom = hit.y < 5, top = hit.y >= hit.height - 5;
        *hit.result = left ? top ? FRAME_HIT_TOP_LEFT : bottom ? FRAME_HIT_BOTTOM_LEFT : FRAME_HIT_LEFT
                      : right ? top ? FRAME_HIT_TOP_RIGHT : bottom ? FRAME_HIT_BOTTOM_RIGHT : FRAME_HIT_RIGHT
                      : top ? FRAME_HIT_TOP : bottom ? FRAME_HIT_BOTTOM
                      : hit.y >= hit.height - 25 ? FRAME_HIT_CAPTION : FRAME_HIT_CLIENT;
        return 0;
    }
    return Plain(msg, a, b);
}
}  // namespace

TEST_F(FrLayout, WindowsAreSizedByTheirBorders) {
    struct { const char* what; Vec2 from, to; FrameRect got; } cases[] = {      // a window at 200 200, 100 x 100
        {"right", {297, 250}, {317, 290}, {200, 200, 320, 300}},
        {"left", {202, 250}, {182, 250}, {180, 200, 300, 300}},
        {"left, to its least width", {202, 250}, {400, 250}, {250, 200, 300, 300}},
        {"left, to its greatest", {202, 250}, {2, 250}, {100, 200, 300, 300}},
        {"top", {250, 297}, {250, 327}, {200, 200, 300, 330}},
        {"bottom right", {297, 202}, {307, 182}, {200, 180, 310, 300}},
        {"top left", {202, 297}, {192, 317}, {190, 200, 300, 320}},
        {"a trembling hand", {297, 250}, {300, 250}, {200, 200, 300, 300}},
        {"caption", {250, 285}, {270, 275}, {220, 190, 320, 290}},
        {"client", {250, 250}, {300, 300}, {200, 200, 300, 300}},
    };
    HFrame window = 0;
    stage.Do([&] {
        window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, Sizable);
        FrameSetDefSize(window, {50, 50});
        FrameSetMaxSize(window, {200, 200});
    });
    for (const auto& c : cases) {
        stage.Do([&] { FrameSetRect(window, {200, 200}, {100, 100}); });
        stage.Run();
        stage.Move(c.from.x, c.from.y);
        stage.Press();
        stage.Run();
        stage.Move(c.to.x, c.to.y);
        stage.Release();
        EXPECT_EQ(Place(window), c.got) << c.what;
    }
}

TEST_F(FrLayout, AWindowSmallerThanItsLeastSizeIsDraggedFromWhereItStands) {
    HFrame window = 0;
    stage.Do([&] {
        window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, Sizable);
        FrameSetDefSize(window, {100, 90});
        FrameSetRect(window, {200, 200}, {100, 60});
    });
    stage.Run();
    ASSERT_EQ(Place(window), (FrameRect{200, 200, 300, 290}));
    stage.Move(250, 275);
    stage.Press();
    stage.Run();
    stage.Move(260, 275);
    stage.Release();
    EXPECT_EQ(Place(window), (FrameRect{210, 200, 310, 290}));
}

// The first place of all may be nothing, in the lower left corner.
TEST_F(FrLayout, AWindowBelowAnEmptyFrameIsPlaced) {
    HFrame window = 0;
    stage.Do([&] {
        const HFrame empty = FrameCreate(0, FRAME_STYLE_VIEW, 0, FrameDefaultProc);
        window = FrameCreate(empty, FRAME_STYLE_WINDOW, 0, FrameDefaultProc);
        FrameSetRect(window, {20, 20}, {100, 60});
        FrameSetRect(empty, {0, 0}, {0, 0});
    });
    EXPECT_EQ(Place(window), (FrameRect{20, 20, 120, 80}));
}

// The screen grows in units, not in pixels, when it is small.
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

TEST(FrScreen, HalfPixelsAreRoundedTheSameWay) {
    Stage stage;
    for (f32 first : {-1.5f, 0.5f, 1.5f})
        EXPECT_EQ(FrameSnapPointToPixel({first + 1, first + 2}) - FrameSnapPointToPixel({first, first}), (Vec2{1, 2}))
            << first;
}
