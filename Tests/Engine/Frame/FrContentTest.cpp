/*
 * Checks frames by two kinds of text: the messages that reach their procedure, and the lines that
 * the stage reports as drawn. PainterProc logs messages, paints a rectangle whose color contains
 * the frame's child id, and calls a hook that a test can set to act in the middle of a build,
 * timer or drawing. After performs an action inside the context, runs one frame and returns the
 * log. GetDrawingOrder turns the colors back into child ids.
 */
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// The content of frames: when it is rebuilt, and in which order it is drawn.

namespace {

std::string s_log;
std::string TakeLog() { return std::exchange(s_log, {}); }
std::function<void(const FrameMsg&)> s_onBuild, s_onTimer, s_onSelfDraw;

// Draws a plain rectangle. The last digit of the frame's child id is its layer.
intptr_t PainterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_DRAW_PART: s_log += "part "; return 0;
    case FRAME_MSG_CONTENT_BUILT: {
        auto& content = a.Ref<FrameContentMsg>();
        // Frame 12 paints in layer 2, for example, and 30 in layer 0.
        u32 layer = FrameGetChildId(msg.frame) % 10;
        char text[20];
        snprintf(text, sizeof text, "build%x ", content.layers);
        s_log += text;
        // The mask names the layers to build in this call, and the rectangle is added only if its
        // own layer is among them.
        if (content.layers & 1u << layer) {
            HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(0xFF000000 | FrameGetChildId(msg.frame), 0, 0));
            FrameAddImageQuad(msg.frame, content.frame, material.get(), {1, 1}, {0, 0}, layer);
        }
        if (s_onBuild)
            s_onBuild(msg);
        break;
    }
    case FRAME_MSG_TIMER:
        s_log += "timer" + std::to_string(a.Ref<FrameTimerMsg>().id) + " ";
        if (s_onTimer)
            s_onTimer(msg);
        break;
    case FRAME_MSG_SELF_DRAW:
        s_log += "self ";
        if (s_onSelfDraw)
            s_onSelfDraw(msg);
        break;
    case FRAME_MSG_ALPHA: s_log += "alpha" + std::to_string(s32(a.Ref<f32>() * 100)) + " "; break;
    }
    return FrameDefaultProc(msg, a, b);
}

struct FrContent : testing::Test {
    FrContent() {
        // Hooks outlive a test and may refer to its local variables, so they are cleared before
        // the next one begins.
        s_onBuild = s_onTimer = s_onSelfDraw = nullptr;
        // The stage is a member and therefore already constructed here, so anything logged until
        // now is dropped.
        TakeLog();
    }
    HFrame CreateFrame(u32 id, u32 style = 0, HFrame parent = 0, FrameRect rect = {0, 0, 100, 100}) {
        HFrame frame = FrameCreate(parent, style, id, PainterProc);
        FrameSetRect(frame, rect.Corner(), rect.Size());
        return frame;
    }
    // Returns what the frames have logged after this action.
    std::string After(const std::function<void()>& action, u32 ms = 20) {
        stage.Do(action);
        stage.Run(ms);
        return TakeLog();
    }
    // Returns the child ids of the frames in drawing order, followed by the opacity of frames that aren't opaque.
    std::string GetDrawingOrder() {
        std::string order;
        for (const std::string& line : GetDrawnLines())
            if (size_t colorStart = line.find('#'); colorStart != std::string::npos) {
                // Skips "#FF" and reads six hex digits. What follows them, such as " a=128", is
                // appended as it is, so "#FF00000A a=128" becomes "10 a=128". Lines without a
                // color, such as those for views, are left out.
                const auto childId = std::stoul(line.substr(colorStart + 3, 6), nullptr, 16);
                order += (order.empty() ? "" : " ") + std::to_string(childId) + line.substr(colorStart + 9);
            }
        return order;
    }

    Stage stage;
};

}  // namespace

TEST_F(FrContent, IsRebuiltWhenInvalidatedAndVisible) {
    HFrame frame = 0;
    // The mask 3ff stands for all ten layers, 0 to 9.
    EXPECT_EQ(After([&] { frame = CreateFrame(6); }), "part build3ff ");
    EXPECT_EQ(After([] {}), "");
    EXPECT_EQ(After([&] { FrameInvalidateLayers(frame, 1u << 6); }), "build40 ");
    EXPECT_EQ(After([&] { FrameMoveTo(frame, {50, 0}); }), "");            // the content moves with the frame
    EXPECT_TRUE(IsDrawn("50 0 150 100 #FF000006"));
    // A frame without width isn't drawn, and it gets a full rebuild when it has a width again.
    EXPECT_EQ(After([&] { FrameSetWidth(frame, 0); }), "");
    EXPECT_FALSE(IsDrawn("#FF000006"));
    EXPECT_EQ(After([&] { FrameSetWidth(frame, 10); }), "part build3ff ");
    EXPECT_EQ(After([&] { FrameShow(frame, false); }), "");
    EXPECT_FALSE(IsDrawn("#FF000006"));
    // Invalidating a hidden frame costs nothing until it is shown.
    EXPECT_EQ(After([&] { FrameInvalidate(frame); }), "");
    EXPECT_EQ(After([&] { FrameShow(frame, true); }), "part build3ff ");

    // A frame that invalidates itself is built only once more in the same pass.
    s_onBuild = [](const FrameMsg& msg) { FrameInvalidateLayers(msg.frame, 2); };
    // The hook invalidates layer 1 during both builds. The first time, this leads to build2 in the
    // same pass. The second time, the layer has to wait for the next frame, which prevents an
    // endless loop.
    EXPECT_EQ(After([&] { FrameInvalidateLayers(frame, 4); }), "build4 build2 ");
    s_onBuild = nullptr;
    EXPECT_EQ(After([] {}), "build2 ");
}

TEST_F(FrContent, IsDrawnInOrderOfWindowsAndPriorities) {
    HFrame a = 0, b = 0, window = 0;
    After([&] {
        a = CreateFrame(10);
        CreateFrame(12, 0, a);
        b = CreateFrame(20);
        CreateFrame(22, 0, b);
        CreateFrame(23, 0, b);
        window = CreateFrame(30, FRAME_STYLE_WINDOW);
        CreateFrame(40, FRAME_STYLE_WINDOW, a);
    });
    // Inside a window, layers come before frames: 10 and 20 paint in layer 0, 12 and 22 in layer
    // 2, and 23 in layer 3. Window 40 is drawn after them although its parent is frame 10.
    EXPECT_EQ(GetDrawingOrder(), "10 20 12 22 23 30 40");
    After([&] { FrameActivate(window); });
    EXPECT_EQ(GetDrawingOrder(), "10 20 12 22 23 40 30");
    HFrame innerWindow = 0;
    After([&] { innerWindow = CreateFrame(35, FRAME_STYLE_WINDOW, window); });
    After([&] { FrameActivate(window); });
    EXPECT_EQ(GetDrawingOrder(), "10 20 12 22 23 40 30 35") << "windows inside another one stay above it";
    After([&] { FrameDestroy(innerWindow); });
    After([&] { FrameSetPriority(a, 1); });                                 // with its children
    // Priority outranks layers, so 10 and 12 now follow all of 20, 22 and 23. Window 40 keeps its
    // place among the windows.
    EXPECT_EQ(GetDrawingOrder(), "20 22 23 10 12 40 30");
    // The exemption holds for frame 20 itself but not for its children 22 and 23.
    After([&] { FrameSetHideWithUi(b, false); FrameShowUi(false); });
    EXPECT_EQ(GetDrawingOrder(), "20");
    After([] { FrameShowUi(true); });
    EXPECT_EQ(GetDrawingOrder(), "20 22 23 10 12 40 30");
}

// Layers 4 to 8 and the children of a view are clipped to it. Layers 0 to 3 and 9 aren't.
TEST_F(FrContent, IsClippedToItsView) {
    HFrame view = 0, child = 0;
    After([&] {
        view = CreateFrame(0, FRAME_STYLE_VIEW, 0, {100, 100, 300, 300});
        child = CreateFrame(5, 0, view, {150, 150, 250, 250});
    });
    // The child's rectangle is relative to the view, so 150 becomes 250. The view's own rectangle
    // is in layer 0 and is drawn before the clipping starts.
    EXPECT_EQ(GetDrawing(), "view 0 0 1280 1024\n100 100 300 300 #FF000000\n"
                            "view 100 100 300 300\n250 250 350 350 #FF000005\nview 0 0 1280 1024\n");
    // The offset moves the child from (250, 250) to (150, 270).
    After([&] { FrameSetContentOffset(view, {-100, 20}); });
    EXPECT_TRUE(IsDrawn("150 270 250 370 #FF000005"));
    // With the view's corner and the offset, this is (400, 520), outside the view, which ends at
    // 300.
    After([&] { FrameMoveTo(child, {400, 400}); });
    EXPECT_FALSE(IsDrawn("#FF000005"));
}

TEST_F(FrContent, FramesCanBeDestroyedWhileTheyDrawThemselves) {
    HFrame view = 0, other = 0;
    EXPECT_EQ(After([&] {
        view = CreateFrame(1, FRAME_STYLE_VIEW);
        other = CreateFrame(2, FRAME_STYLE_VIEW);
        // The higher priority makes this view draw second, so the hook can destroy it before its
        // turn.
        FrameSetPriority(other, 1);
    }), "part build3ff part build3ff self self ");
    s_onSelfDraw = [&](const FrameMsg& msg) {
        if (msg.frame == view)
            FrameDestroy(other);
        FrameDestroy(msg.frame);
    };
    // The first view destroys the other one and then itself, so one message is logged and the
    // other view gets none.
    EXPECT_EQ(After([] {}), "self ");
    EXPECT_EQ(After([] {}), "");
    EXPECT_EQ(GetDrawingOrder(), "");
}

TEST_F(FrContent, OpacityIsMultipliedUpToTheWindow) {
    HFrame window = 0, child = 0, inner = 0;
    After([&] {
        window = CreateFrame(1, FRAME_STYLE_WINDOW);
        child = CreateFrame(2, 0, window);
        inner = CreateFrame(3, FRAME_STYLE_WINDOW, child);
        FrameSetAlpha(window, 0.5f);
        FrameSetAlpha(child, 0.5f);
    });
    // The child has 0.5 * 0.5 = 0.25, which is 64 of 255. The inner window starts afresh and is
    // opaque.
    EXPECT_EQ(GetDrawingOrder(), "1 a=128 2 a=64 3");
    After([&] { FrameSetAlpha(window, 1); });
    EXPECT_EQ(GetDrawingOrder(), "1 2 a=128 3");
    EXPECT_EQ(After([&] { FrameSetCustomAlpha(child, true); FrameSetAlpha(child, 0.25f); }), "alpha25 ");
}

TEST_F(FrContent, FrameIsDestroyedOrFocusedWhenItsFadeEnds) {
    HFrame a = 0, b = 0;
    After([&] {
        a = CreateFrame(1);
        b = CreateFrame(2);
        FrameSetAlpha(a, 0.5f);
    });
    stage.Do([&] {
        FrameAnimateAlpha(a, FRAME_FADE_DESTROY, 1, 0, 2);                  // starts halfway, at an opacity of 0.5
        // This fade begins at 0 although the frame is opaque, and so takes its full second.
        FrameAnimateAlpha(b, FRAME_FADE_FROM_START | FRAME_FADE_FOCUS, 0, 1, 1);
    });
    stage.Run(500);
    // Half a second of a fade over two seconds takes away 0.25.
    stage.Do([&] { EXPECT_NEAR(FrameGetAlpha(a), 0.25f, 0.02f); });
    stage.Run(600);
    stage.Run(20);
    stage.Do([&] {
        EXPECT_FALSE(FrameIsValid(a));
        EXPECT_EQ(FrameGetFocus(), b);
        FrameAnimateAlpha(b, FRAME_FADE_DESTROY, 1, 0, 100);
        // Finishes the fade of 100 seconds at once, including its effect, so the frame is gone
        // when the call returns.
        FrameEndAnimations();
        EXPECT_FALSE(FrameIsValid(b));
    });
}

TEST_F(FrContent, ModalFramesDarkenTheFramesBelow) {
    After([&] { CreateFrame(1); CreateFrame(2, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW); });
    EXPECT_TRUE(IsDrawn("0 0 1280 1024 #FF000000 a="));
    stage.Run(260);
    stage.Run(20);
    EXPECT_TRUE(IsDrawn("0 0 1280 1024 #FF000000 a=51"));
    // The darkening rectangle is plain black without a child id and is therefore listed as 0,
    // between the frame below and the modal one.
    EXPECT_EQ(GetDrawingOrder(), "1 0 a=51 2");
}

TEST_F(FrContent, TimersFireOnceAndCanChangeOtherTimers) {
    HFrame frame = 0;
    After([&] {
        frame = CreateFrame(1);
        for (u32 id : {1, 2, 3, 4})
            FrameSetTimer(frame, id, id == 4 ? 1.0f : 0.1f);
    });
    s_onTimer = [&](const FrameMsg&) {
        s_onTimer = nullptr;
        FrameKillTimer(frame, 2);
        FrameSetTimer(frame, 5, 0);                                         // not before the next frame
    };
    // Timers 1 to 3 are all due in this frame. The hook runs in timer 1 and kills 2 before its
    // turn, while 3 still fires. Timer 4 needs a full second, which passes with the third run, at
    // 1200 ms.
    EXPECT_EQ(After([] {}, 400), "timer1 timer3 ");
    EXPECT_EQ(After([] {}, 400), "timer5 ");
    EXPECT_EQ(After([] {}, 400), "timer4 ");
    s_onTimer = [](const FrameMsg& msg) { FrameDestroy(msg.frame); };
    stage.Do([&] { FrameSetTimer(frame, 6, 0); FrameSetTimer(frame, 7, 0); });
    // Timer 7 is due as well, but its frame no longer exists.
    EXPECT_EQ(After([] {}), "timer6 ");
}

TEST_F(FrContent, ImageListsAllocateAndReuseCells) {
    stage.Do([] {
        HandlePtr<HFrameImageList> list(FrameImageListCreate(IMG_ARGB_8888, 7, 0, {20, 20}));
        std::vector<u32> cells;
        for (u32 i = 0; i < 8; ++i)
            cells.push_back(FrameImageListAllocCell(list.get()));
        EXPECT_EQ(cells, (std::vector<u32>{0, 1, 2, 3, 4, 5, 6, 7}));
        FrameImageListFreeCell(list.get(), 4);
        FrameImageListFreeCell(list.get(), 7);
        // Freed cells are reused before new ones are added, the last one freed first.
        EXPECT_EQ(FrameImageListAllocCell(list.get()), 7u);
        EXPECT_EQ(FrameImageListAllocCell(list.get()), 4u);
        EXPECT_EQ(FrameImageListAllocCell(list.get()), 8u);
        FrameSize extent;
        Vec2 origin;
        HandleClose(FrameImageListGetCell(list.get(), 3, extent, origin));
        // Cells are inset by half a texel on each side, so a cell of 20 covers 19. One such cell
        // fills a page of 32, which is why cell 3 also lies in a corner.
        EXPECT_EQ(origin, (Vec2{0.5f / 32, 0.5f / 32}));
        EXPECT_EQ(extent.width, 19.0f / 32);

        HandlePtr<HFrameImageList> sheet(
            FrameImageListCreateFromTexture(IMG_ARGB_8888, 7, 0, {32, 32}, {256, 256}, u"icons", 64));
        HandleClose(FrameImageListGetCell(sheet.get(), 9, extent, origin));
        // With 256 / 32 = 8 cells per row, cell 9 is the second one in the second row.
        EXPECT_EQ(origin, (Vec2{32.5f / 256, 32.5f / 256}));

        // Cells that are larger than the maximum page get a page of their own size.
        HandlePtr<HFrameImageList> large(FrameImageListCreate(IMG_ARGB_8888, 7, 0, {700, 20}));
        HandleClose(FrameImageListGetCell(large.get(), FrameImageListAllocCell(large.get()), extent, origin));
        // A page rounded up to 1024 would give about 0.68.
        EXPECT_GT(extent.width, 0.9f);
    });
}

using FrContentDeathTest = FrContent;

TEST_F(FrContentDeathTest, InvalidFrameCallsAreFatal) {
    HFrame frame = 0;
    stage.Do([&] { frame = CreateFrame(1); });
    // The frame is built in this run, so the quad below is added outside of a build.
    stage.Run();
    stage.Do([&] {
        HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(0xFF000000, 0, 0));
        const auto fails = testing::ExitedWithCode(1);
        // The last argument is matched against the error output of the ended process and tells
        // which check has failed.
        EXPECT_EXIT(FrameAddImageQuad(frame, {0, 0, 1, 1}, material.get(), {1, 1}, {0, 0}, 1), fails, "FrContent");
        EXPECT_EXIT(FrameShow(9999, true), fails, "Frame.cpp");
        EXPECT_EXIT(FrameSendMessage(frame, FRAME_MSG_SHOW), fails, "FrMsg");
    });
}
