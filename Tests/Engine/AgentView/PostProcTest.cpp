#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/PostProc.h"
#include "Tests/Engine/Graphics/GrScene.h"

using namespace IAgentView;

namespace {

constexpr u32 RED = 0xC02020, WHITE = 0xFFFFFF, BLUE = 0x2020C0, BLACK = 0;

// Red and white above, blue and black below.
class PostProcScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        GrDevSetFog(nullptr, 0xFF00FF00, 0.001f, 0.002f);       // which the passes must not mind
        PostProcManagerInit();
        PostProcManagerReset();
        PostProcManagerSetEnvMode(0, 0);
        Paint({RED, WHITE, BLUE, BLACK});
    }
    void TearDown() override {
        PostProcManagerShutdown();
        PostProcManagerReset();
    }
    void Paint(const std::vector<u32>& colors) {
        constexpr u32 CELLS = 32;
        std::vector<u32> cells;
        for (u32 i = 0; i < CELLS * CELLS; ++i)
            cells.push_back(0xFF000000 | colors[i / (CELLS * CELLS / 2) * 2 + i % CELLS / (CELLS / 2)]);
        const auto material =
            GrPlainMaterial(MakeTexture(CELLS, CELLS, cells).get(), GR_BLEND_REPLACE, GR_LAYER_CLAMPED, GR_MATERIAL_FLAT);
        picture.reset(GrModelCreateQuad({0, 0, 1, 1}, 1, 0, material.get()));
        ModelFillTarget(picture.get());
    }
    void Show(const std::string& name, f32 seconds = 0.02f) {
        for (f32 passed = 0; passed < seconds; passed += 0.02f)
            PostProcManagerUpdate(0.02f);
        Begin();
        std::vector<HGrModel> models = {picture.get()};
        PostProcManagerApply(models, nullptr, 0xFF00FF00);
        Capture("PostProc-" + name);
    }
    u32 Red() const { return At(-0.6f, 0.6f); }
    u32 Black() const { return At(0.6f, -0.6f); }

    HandlePtr<HGrModel> picture;
};

class PostProcOnBoth : public PostProcScene, public testing::WithParamInterface<GrDriver> {
protected:
    GrDriver Driver() const override { return GetParam(); }
};
GR_ON_BOTH_DRIVERS(PostProcOnBoth);

}  // namespace

TEST_P(PostProcOnBoth, WhatIsBrightGlows) {
    Show("Plain");
    EXPECT_TRUE(Near(Red(), RED));
    EXPECT_EQ(At(0.6f, -0.04f), BLACK);
    for (u32 mode : {0, 1}) {
        PostProcManagerSetEnvMode(mode, 1);
        Show(mode ? "SoftGlow" : "Glow");
        EXPECT_EQ(At(0.6f, -0.04f) > 0x101010, Driver() == GR_DRIVER_DX9);
        EXPECT_TRUE(Near(Black(), BLACK));
        EXPECT_GE(Red() >> 16, RED >> 16);
    }
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 0);
    ASSERT_TRUE(GrDevValidate(device.get()));
    PostProcManagerSetEnvMode(0, 0.5f);
    Show("Brightened");
    EXPECT_TRUE(Near(Red(), 0xF02828));
}

TEST_F(PostProcScene, EffectsFadeInAndAreForgotten) {
    PostProcManagerSetTintTarget(0xFFFFFFFF, 0, 0);
    PostProcManagerFadeIn(0.1f);
    Show("Grey", 2);
    EXPECT_TRUE(Near(Red(), (Red() & 0xFF) * 0x010101));
    PostProcManagerSetTintTarget(0xFF00FF00, 1, 0);
    Show("Tinted", 10);
    EXPECT_GT(Red() >> 8 & 0xFF, Red() >> 16);

    PostProcManagerFadeOut(0);
    Show("Plain");
    PostProcManagerFadeIn(0);
    Show("Plain");
    EXPECT_TRUE(Near(Red(), RED));

    // Where the place has a tint of its own, that comes back evenly after a grey view without one.
    PostProcManagerSetTint(0xFFFF8080, 1, 1);
    PostProcManagerSetTintTarget(0xFF000000, 0, 0);
    Show("Dead", 10);
    u32 before = Red() >> 16;
    PostProcManagerFadeOut(0.3f);
    for (u32 frame = 0; frame < 20; ++frame) {
        Show("Revived");
        EXPECT_GE(Red() >> 16, before) << frame;
        before = Red() >> 16;
    }
    PostProcManagerSetTint(0xFFFFFFFF, 0, 1);
    PostProcManagerFadeOut(0);
    Show("Plain");
    PostProcManagerFadeIn(0);

    const std::vector<u32> plain = pixels;
    PostProcManagerSetDistortTarget(0.05f, 10, 1);
    Show("Distorted", 5);
    EXPECT_NE(pixels, plain);
    EXPECT_TRUE(Near(Red(), RED));
    PostProcManagerFadeOut(0);
    Show("Plain");

    PostProcManagerFadeIn(0);
    PostProcManagerSetMotionBlurTarget(0.5f, 1);
    Show("Blurred");
    Show("Blurred");
    Paint({BLACK, BLACK, BLACK, BLACK});
    Show("Blurred");
    EXPECT_NEAR(Red() >> 16, 0x60, 0x18);
}
