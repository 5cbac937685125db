#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// What frames show, in which order, and when it is made anew.

namespace {

std::string s_log;
std::string Logged() { return std::exchange(s_log, {}); }
std::function<void(const FrameMsg&)> s_onBuild, s_onTimer, s_onSelfDraw;

// Each frame is a plain rectangle on the layer that its child id names.
intptr_t Painter(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_DRAW_PART: s_log += "part "; return 0;
    case FRAME_MSG_CONTENT_BUILT: {
        auto& content = a.Ref<FrameContentMsg>();
        u32 layer = FrameGetChildId(msg.frame) % 10;
        char text[20];
        snprintf(text, sizeof text, "build%x ", content.layers);
        s_log += text;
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
        s_onBuild = s_onTimer = s_onSelfDraw = nullptr;
        Logged();
    }
    HFrame Make(u32 id, u32 style = 0, HFrame parent = 0, FrameRect rect = {0, 0, 100, 100}) {
        HFrame frame = FrameCreate(parent, style, id, Painter);
        FrameSetRect(frame, rect.Corner(), rect.Size());
        return frame;
    }
    std::string After(const std::function<void()>& what, u32 ms = 20) {
        stage.Do(what);
        stage.Run(ms);
        return Logged();
    }
    // Child ids in the order of their drawing, with the opacity where it isn't full.
    std::string Order() {
        std::string order;
        for (const std::string& line : GetDrawnLines())
            if (size_t at = line.find('#'); at != std::string::npos)
                order += (order.empty() ? "" : " ") + std::to_string(std::stoul(line.substr(at + 3, 6), nullptr, 16)) +
                         line.substr(at + 9);
        return order;
    }

    Stage stage;
};

}  // namespace

TEST_F(FrContent, IsMadeWhenItIsMarkedAndSeen) {
    HFrame frame = 0;
    EXPECT_EQ(After([&] { frame = Make(6); }), "part build3ff ");
    EXPECT_EQ(After([] {}), "");
    EXPECT_EQ(After([&] { FrameInvalidateLayers(frame, 1u << 6); }), "build40 ");
    EXPECT_EQ(After([&] { FrameMoveTo(frame, {50, 0}); }), "");            // moved along
    EXPECT_TRUE(IsDrawn("50 0 150 100 #FF000006"));
    EXPECT_EQ(After([&] { FrameSetWidth(frame, 0); }), "");
    EXPECT_FALSE(IsDrawn("#FF000006"));
    EXPECT_EQ(After([&] { FrameSetWidth(frame, 10); }), "part build3ff ");
    EXPECT_EQ(After([&] { FrameShow(frame, false); }), "");
    EXPECT_FALSE(IsDrawn("#FF000006"));
    EXPECT_EQ(After([&] { FrameInvalidate(frame); }), "");
    EXPECT_EQ(After([&] { FrameShow(frame, true); }), "part build3ff ");

    // One that marks itself gets one more turn, and the others theirs.
    s_onBuild = [](const FrameMsg& msg) { FrameInvalidateLayers(msg.frame, 2); };
    EXPECT_EQ(After([&] { FrameInvalidateLayers(frame, 4); }), "build4 build2 ");
    s_onBuild = nullptr;
    EXPECT_EQ(After([] {}), "build2 ");
}

TEST_F(FrContent, IsDrawnFromTheLowestToTheTopmost) {
    HFrame a = 0, b = 0, window = 0;
    After([&] {
        a = Make(10);
        Make(12, 0, a);
        b = Make(20);
        Make(22, 0, b);
        Make(23, 0, b);
        window = Make(30, FRAME_STYLE_WINDOW);
        Make(40, FRAME_STYLE_WINDOW, a);
    });
    EXPECT_EQ(Order(), "10 20 12 22 23 30 40");
    After([&] { FrameActivate(window); });
    EXPECT_EQ(Order(), "10 20 12 22 23 40 30");
    HFrame question = 0;
    After([&] { question = Make(35, FRAME_STYLE_WINDOW, window); });
    After([&] { FrameActivate(window); });
    EXPECT_EQ(Order(), "10 20 12 22 23 40 30 35") << "a window's own ones stay above it";
    After([&] { FrameDestroy(question); });
    After([&] { FrameSetPriority(a, 1); });                                 // with all that it holds
    EXPECT_EQ(Order(), "20 22 23 10 12 40 30");
    After([&] { FrameSetHideWithUi(b, false); FrameShowUi(false); });
    EXPECT_EQ(Order(), "20");
    After([] { FrameShowUi(true); });
    EXPECT_EQ(Order(), "20 22 23 10 12 40 30");
}

// Layers 0 to 3 and 9 may leave the frame; 4 to 8 and the children of a view are cut off.
TEST_F(FrContent, IsClippedByItsView) {
    HFrame view = 0, child = 0;
    After([&] {
        view = Make(0, FRAME_STYLE_VIEW, 0, {100, 100, 300, 300});
        child = Make(5, 0, view, {150, 150, 250, 250});
    });
    EXPECT_EQ(GetDrawing(), "view 0 0 1280 1024\n100 100 300 300 #FF000000\n"
                            "view 100 100 300 300\n250 250 350 350 #FF000005\nview 0 0 1280 1024\n");
    After([&] { FrameSetContentOffset(view, {-100, 20}); });
    EXPECT_TRUE(IsDrawn("150 270 250 370 #FF000005"));
    After([&] { FrameMoveTo(child, {400, 400}); });
    EXPECT_FALSE(IsDrawn("#FF000005"));
}

TEST_F(FrContent, AFrameMayEndWhileItDrawsItself) {
    HFrame view = 0, other = 0;
    EXPECT_EQ(After([&] {
        view = Make(1, FRAME_STYLE_VIEW);
        other = Make(2, FRAME_STYLE_VIEW);
        FrameSetPriority(other, 1);
    }), "part build3ff part build3ff self self ");
    s_onSelfDraw = [&](const FrameMsg& msg) {
        if (msg.frame == view)
            FrameDestroy(other);
        FrameDestroy(msg.frame);
    };
    EXPECT_EQ(After([] {}), "self ");
    EXPECT_EQ(After([] {}), "");
    EXPECT_EQ(Order(), "");
}

TEST_F(FrContent, OpacityMultipliesUpToTheWindow) {
    HFrame window = 0, child = 0, inner = 0;
    After([&] {
        window = Make(1, FRAME_STYLE_WINDOW);
        child = Make(2, 0, window);
        inner = Make(3, FRAME_STYLE_WINDOW, child);
        FrameSetAlpha(window, 0.5f);
        FrameSetAlpha(child, 0.5f);
    });
    EXPECT_EQ(Order(), "1 a=128 2 a=64 3");
    After([&] { FrameSetAlpha(window, 1); });
    EXPECT_EQ(Order(), "1 2 a=128 3");
    EXPECT_EQ(After([&] { FrameSetCustomAlpha(child, true); FrameSetAlpha(child, 0.25f); }), "alpha25 ");
}

TEST_F(FrContent, FadesEndWhenTheyShould) {
    HFrame a = 0, b = 0;
    After([&] {
        a = Make(1);
        b = Make(2);
        FrameSetAlpha(a, 0.5f);
    });
    stage.Do([&] {
        FrameAnimateAlpha(a, FRAME_FADE_DESTROY, 1, 0, 2);                  // half of it is behind already
        FrameAnimateAlpha(b, FRAME_FADE_FROM_START | FRAME_FADE_FOCUS, 0, 1, 1);
    });
    stage.Run(500);
    stage.Do([&] { EXPECT_NEAR(FrameGetAlpha(a), 0.25f, 0.02f); });
    stage.Run(600);
    stage.Run(20);
    stage.Do([&] {
        EXPECT_FALSE(FrameIsValid(a));
        EXPECT_EQ(FrameGetFocus(), b);
        FrameAnimateAlpha(b, FRAME_FADE_DESTROY, 1, 0, 100);
        FrameEndAnimations();
        EXPECT_FALSE(FrameIsValid(b));
    });
}

TEST_F(FrContent, ModalFramesDarkenWhatLiesBelow) {
    After([&] { Make(1); Make(2, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW); });
    EXPECT_TRUE(IsDrawn("0 0 1280 1024 #FF000000 a="));
    stage.Run(260);
    stage.Run(20);
    EXPECT_TRUE(IsDrawn("0 0 1280 1024 #FF000000 a=51"));
    EXPECT_EQ(Order(), "1 0 a=51 2");
}

TEST_F(FrContent, TimersFireOnceAndLeaveTheOthersAlone) {
    HFrame frame = 0;
    After([&] {
        frame = Make(1);
        for (u32 id : {1, 2, 3, 4})
            FrameSetTimer(frame, id, id == 4 ? 1.0f : 0.1f);
    });
    s_onTimer = [&](const FrameMsg&) {
        s_onTimer = nullptr;
        FrameKillTimer(frame, 2);
        FrameSetTimer(frame, 5, 0);                                         // not before the next frame
    };
    EXPECT_EQ(After([] {}, 400), "timer1 timer3 ");
    EXPECT_EQ(After([] {}, 400), "timer5 ");
    EXPECT_EQ(After([] {}, 400), "timer4 ");
    s_onTimer = [](const FrameMsg& msg) { FrameDestroy(msg.frame); };
    stage.Do([&] { FrameSetTimer(frame, 6, 0); FrameSetTimer(frame, 7, 0); });
    EXPECT_EQ(After([] {}), "timer6 ");
}

TEST_F(FrContent, ImageListsHandOutTheirCells) {
    stage.Do([] {
        HandlePtr<HFrameImageList> list(FrameImageListCreate(IMG_ARGB_8888, 7, 0, {20, 20}));
        std::vector<u32> cells;
        for (u32 i = 0; i < 8; ++i)
            cells.push_back(FrameImageListAllocCell(list.get()));
        EXPECT_EQ(cells, (std::vector<u32>{0, 1, 2, 3, 4, 5, 6, 7}));
        FrameImageListFreeCell(list.get(), 4);
        FrameImageListFreeCell(list.get(), 7);
        EXPECT_EQ(FrameImageListAllocCell(list.get()), 7u);
        EXPECT_EQ(FrameImageListAllocCell(list.get()), 4u);
        EXPECT_EQ(FrameImageListAllocCell(list.get()), 8u);
        FrameSize extent;
        Vec2 origin;
        HandleClose(FrameImageListGetCell(list.get(), 3, extent, origin));
        EXPECT_EQ(origin, (Vec2{0.5f / 32, 0.5f / 32}));
        EXPECT_EQ(extent.width, 19.0f / 32);

        HandlePtr<HFrameImageList> sheet(
            FrameImageListCreateFromTexture(IMG_ARGB_8888, 7, 0, {32, 32}, {256, 256}, u"icons", 64));
        HandleClose(FrameImageListGetCell(sheet.get(), 9, extent, origin));
        EXPECT_EQ(origin, (Vec2{32.5f / 256, 32.5f / 256}));

        // Cells beyond the largest page get a page of their own size.
        HandlePtr<HFrameImageList> large(FrameImageListCreate(IMG_ARGB_8888, 7, 0, {700, 20}));
        HandleClose(FrameImageListGetCell(large.get(), FrameImageListAllocCell(large.get()), extent, origin));
        EXPECT_GT(extent.width, 0.9f);
    });
}

using FrContentDeathTest = FrContent;

TEST_F(FrContentDeathTest, MisuseEndsTheProgram) {
    HFrame frame = 0;
    stage.Do([&] { frame = Make(1); });
    stage.Run();
    stage.Do([&] {
        HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(0xFF000000, 0, 0));
        const auto dies = testing::ExitedWithCode(1);
        EXPECT_EXIT(FrameAddImageQuad(frame, {0, 0, 1, 1}, material.get(), {1, 1}, {0, 0}, 1), dies, "FrContent");
        EXPECT_EXIT(FrameShow(9999, true), dies, "Frame.cpp");
        EXPECT_EXIT(FrameSendMessage(frame, FRAME_MSG_SHOW), dies, "FrMsg");
    });
}
