/*
 * Tests the full-screen passes: glow, tint, distortion and motion blur. Each test sets up the
 * manager, lets Show advance its time and draw the four-coloured image through it, and then reads
 * single pixels of the captured result. The manager's state is global, so the fixture resets it
 * before and after each test, and parts of a test that follow one another must fade out what they
 * set. Fading and removal happen in the updates, so a change is visible only after the next Show.
 */
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/PostProc.h"
#include "Tests/Engine/Graphics/GrScene.h"

using namespace IAgentView;

namespace {

constexpr u32 RED = 0xC02020, WHITE = 0xFFFFFF, BLUE = 0x2020C0, BLACK = 0;

// Draws an image that is red and white at the top, blue and black at the bottom.
class PostProcTest : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        GrDevSetFog(nullptr, 0xFF00FF00, 0.001f, 0.002f);       // the passes must ignore it
        PostProcManagerInit();
        PostProcManagerReset();
        PostProcManagerSetEnvMode(0, 0);
        SetImage({RED, WHITE, BLUE, BLACK});
    }
    void TearDown() override {
        PostProcManagerShutdown();
        PostProcManagerReset();
    }
    // `colors` has one for each quarter of the image.
    void SetImage(const std::vector<u32>& colors) {
        constexpr u32 SIZE = 32;
        std::vector<u32> texels;
        // Picks the quarter by halves: x = 20, y = 5 gives 0 * 2 + 1, the upper right colour, and
        // x = 3, y = 20 gives 1 * 2 + 0, the lower left one.
        for (u32 y = 0; y < SIZE; ++y)
            for (u32 x = 0; x < SIZE; ++x)
                texels.push_back(0xFF000000 | colors[y / (SIZE / 2) * 2 + x / (SIZE / 2)]);
        const auto texture = MakeTexture(SIZE, SIZE, texels);
        const auto material = GrPlainMaterial(texture.get(), GR_BLEND_REPLACE, GR_LAYER_CLAMPED, GR_MATERIAL_FLAT);
        image.reset(GrModelCreateQuad({0, 0, 1, 1}, 1, 0, material.get()));
        ModelFillTarget(image.get());
    }
    // Advances the manager in steps of 0.02 seconds, as frames would, and draws only once at the
    // end. The default is a single step.
    void Show(const std::string& name, f32 seconds = 0.02f) {
        for (f32 passed = 0; passed < seconds; passed += 0.02f)
            PostProcManagerUpdate(0.02f);
        Begin();
        std::vector<HGrModel> models = {image.get()};
        PostProcManagerApply(models, nullptr, 0xFF00FF00);
        Capture("PostProc-" + name);
    }
    // This point and the next are well inside their quarters, away from glow or distortion at the
    // borders.
    u32 GetRedArea() const { return At(-0.6f, 0.6f); }
    u32 GetBlackArea() const { return At(0.6f, -0.6f); }

    HandlePtr<HGrModel> image;
};

class PostProcDriverTest : public PostProcTest, public testing::WithParamInterface<GrDriver> {
protected:
    GrDriver Driver() const override { return GetParam(); }
};
GR_ON_BOTH_DRIVERS(PostProcDriverTest);

}  // namespace

TEST_P(PostProcDriverTest, BrightAreasGlow) {
    Show("Plain");
    EXPECT_TRUE(Near(GetRedArea(), RED));
    // Just below the white quarter, so this black point is the first to receive light that
    // spreads.
    EXPECT_EQ(At(0.6f, -0.04f), BLACK);
    for (u32 mode : {0, 1}) {
        PostProcManagerSetEnvMode(mode, 1);
        Show(mode ? "SoftGlow" : "Glow");
        // Only the DX9 driver is expected to spread the light; with the other one the point stays
        // dark.
        EXPECT_EQ(At(0.6f, -0.04f) > 0x101010, Driver() == GR_DRIVER_DX9);
        EXPECT_TRUE(Near(GetBlackArea(), BLACK));
        EXPECT_GE(GetRedArea() >> 16, RED >> 16);
    }
    // Without shaders, the whole image gets brighter.
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 0);
    ASSERT_TRUE(GrDevValidate(device.get()));
    PostProcManagerSetEnvMode(0, 0.5f);
    Show("Brightened");
    // At strength 0.5 the colour is multiplied by 1.25: 0xC0 becomes 0xF0 and 0x20 becomes 0x28.
    EXPECT_TRUE(Near(GetRedArea(), 0xF02828));
}

TEST_F(PostProcTest, EffectsFadeInAndAreRemovedAfterFadingOut) {
    PostProcManagerSetTintTarget(0xFFFFFFFF, 0, 0);
    PostProcManagerFadeIn(0.1f);
    Show("Grey", 2);
    // Multiplying the blue byte by 0x010101 copies it to all three channels, so this accepts a
    // grey of any brightness.
    EXPECT_TRUE(Near(GetRedArea(), (GetRedArea() & 0xFF) * 0x010101));
    PostProcManagerSetTintTarget(0xFF00FF00, 1, 0);
    Show("Tinted", 10);
    EXPECT_GT(GetRedArea() >> 8 & 0xFF, GetRedArea() >> 16);

    // After fading out, the effects are gone, even if the next ones fade in.
    PostProcManagerFadeOut(0);
    Show("Plain");
    PostProcManagerFadeIn(0);
    Show("Plain");
    EXPECT_TRUE(Near(GetRedArea(), RED));

    // If the map has a tint, it returns smoothly after a grey effect without one.
    PostProcManagerSetTint(0xFFFF8080, 1, 1);
    PostProcManagerSetTintTarget(0xFF000000, 0, 0);
    Show("Dead", 10);
    u32 previousRed = GetRedArea() >> 16;
    PostProcManagerFadeOut(0.3f);
    // 20 frames of 0.02 seconds outlast the fade of 0.3 seconds. Red may never drop between two
    // frames, as it would if the picture jumped to full colour before the tint came back.
    for (u32 frame = 0; frame < 20; ++frame) {
        Show("Revived");
        EXPECT_GE(GetRedArea() >> 16, previousRed) << frame;
        previousRed = GetRedArea() >> 16;
    }
    // Takes the map's tint away again, as fading out leaves it in place.
    PostProcManagerSetTint(0xFFFFFFFF, 0, 1);
    PostProcManagerFadeOut(0);
    Show("Plain");
    PostProcManagerFadeIn(0);

    // Keeps the last capture, which was drawn without effects, for comparison.
    const std::vector<u32> plain = pixels;
    PostProcManagerSetDistortTarget(0.05f, 10, 1);
    Show("Distorted", 5);
    EXPECT_NE(pixels, plain);
    // The distortion is small enough that the middle of the red quarter still samples red.
    EXPECT_TRUE(Near(GetRedArea(), RED));
    PostProcManagerFadeOut(0);
    Show("Plain");

    // The motion blur still shows the previous image.
    PostProcManagerFadeIn(0);
    PostProcManagerSetMotionBlurTarget(0.5f, 1);
    // The frames before the change fill the history with the coloured image.
    Show("Blurred");
    Show("Blurred");
    SetImage({BLACK, BLACK, BLACK, BLACK});
    Show("Blurred");
    // Half of the previous red remains over black: 0xC0 * 0.5 = 0x60.
    EXPECT_NEAR(GetRedArea() >> 16, 0x60, 0x18);
}
