/*
 * Renders the sky and reads pixels back to check how two environments blend, and checks the wind
 * without drawing. SkyScene writes plain-coloured textures into an archive, makes it the default
 * archive, and sets up a default and a local environment that start with the same sky. Each test
 * changes the settings first, then calls Init, and then moves the viewer with DrawSky or
 * EnvUpdate. After DrawSky, `pixels` and At refer to the last frame it drew, so a test must read
 * or copy them before drawing again.
 */
#include "Base/rtl/File.h"
#include "Engine/Env/EnvInt.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ContentArchive.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

namespace {

// Draws the sky with both versions of Direct3D. There is a default environment and a circular local one.
class SkyScene : public GrSceneOnBoth {
protected:
    enum : u32 { RED = 1000, BLUE, VEIL };
    void SetUp() override {
        GrScene::SetUp();
        const auto makeImage = [](u32 color, f32 alpha = 1) {
            ArtCanvas canvas(16, 16);
            canvas.Fill(ArtRgb(color, alpha), [](f32, f32) { return -1.f; });
            return canvas.ToTga();
        };
        const std::u16string path = folder.Path(u"Sky.dat");
        const std::vector<ContentFile> files = {
            {{RED}, makeImage(0xFF0000)}, {{BLUE}, makeImage(0x0000FF)}, {{VEIL}, makeImage(0xFFFFFF, 0.5f)}};
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        env.reset(new EnvManager);
        env->defaultEnv.settings.sky.layers[0] = FileIdToName(RED).text;
        // The manager owns the record, and `local` is only a shortcut to it for the tests.
        local = env->local.emplace_back(std::make_unique<EnvRecord>()).get();
        local->outerSquared = 1000 * 1000;
        local->settings.sky = env->defaultEnv.settings.sky;
    }
    // Draws the sky as seen `x` units from the centre of the local environment, either high up or around the sun.
    // Returns the colour in the middle.
    Color32 DrawSky(f32 x, bool isFacingSun = false, u32 frames = 40) {
        for (u32 i = 0; i < frames; ++i) {        // until the textures are loaded
            EnvUpdate(*env, 0.1f, {x, 0, 0}, {0, 1, 0});
            GrTransIdentity(GR_TRANS_VIEW);
            // The sun direction points from the sun to the scene, so it is subtracted to look
            // towards the sun. Negative z is up.
            GrTransLookAt(GR_TRANS_VIEW, {0, 0, -10},
                          isFacingSun ? Vec3{0, 0, -10} - EnvGetSunDirection(*env) * 100 : Vec3{0, 100, -80},
                          {0, 0, -1});
            GrTransIdentity(GR_TRANS_PROJECTION);
            GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 48'000);
            std::vector<HGrModel> models;
            EnvCollectModels(*env, {0, 0, -10}, models);
            GrModelsCaptureView(u32(models.size()), models.data());
            Begin();
            GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
            WaitForThreads();
        }
        Capture("Env-Skies");
        return Color32::FromArgb(At(0, 0));
    }
    // Weights follow the squared distance, so the middle of the blend is not at 500: 707.1 squared
    // is about 500000, half of the squared outer radius of 1000000.
    static constexpr f32 OUTSIDE = 2000, INSIDE = 0, HALFWAY = 707.1f;

    // Members are destroyed from last to first, so the order matters: the environments go before
    // the archive that holds their textures, and the archive goes before the folder that contains
    // its file.
    TestFolder folder;
    HandlePtr<HArchive> archive;
    EnvPtr env;
    EnvRecord* local = nullptr;
};
GR_ON_BOTH_DRIVERS(SkyScene);

} // namespace

TEST_P(SkyScene, SkiesBlendNearBorder) {
    local->settings.sky.layers[0] = FileIdToName(BLUE).text;
    env->Init({-3072, -3072, 3072, 3072}, nullptr);
    const Color32 outside = DrawSky(OUTSIDE), inside = DrawSky(INSIDE), halfway = DrawSky(HALFWAY);
    EXPECT_GT(outside.r, 150);
    EXPECT_LT(outside.b, 30);
    EXPECT_GT(inside.b, 150);
    EXPECT_LT(inside.r, 30);
    EXPECT_NEAR(halfway.r, outside.r / 2, 12);
    EXPECT_NEAR(halfway.b, inside.b / 2, 12);
}

TEST_P(SkyScene, CloudsFadeTowardsClearSky) {
    local->settings.sky.layers[1] = FileIdToName(VEIL).text;
    env->Init({-3072, -3072, 3072, 3072}, nullptr);
    const Color32 outside = DrawSky(OUTSIDE), inside = DrawSky(INSIDE), halfway = DrawSky(HALFWAY);
    // The sky below is red in both environments, so blue can only come from the half transparent
    // white layer and shows how visible that layer is.
    EXPECT_GT(inside.b, outside.b + 80);
    EXPECT_NEAR(halfway.b, (inside.b + outside.b) / 2, 6);
    EXPECT_NEAR(halfway.r, (inside.r + outside.r) / 2, 6);
}

// The haze reaches halfway up to the zenith.
TEST_P(SkyScene, HazeFadesEvenlyWithHeight) {
    env->defaultEnv.settings.sky.hazeHeight = local->settings.sky.hazeHeight = 0.3f;
    env->defaultEnv.settings.fog.color = 0x00FF00;
    local->settings.sky.hazeBias = 0.5f;
    env->Init({-3072, -3072, 3072, 3072}, nullptr);
    DrawSky(OUTSIDE);
    const Color32 horizon = Color32::FromArgb(At(0, -0.95f));
    EXPECT_GT(horizon.g, 180);
    EXPECT_LT(horizon.r, 60);
    const auto getColorOverhead = [&](f32 x) {
        DrawSky(x);
        return Color32::FromArgb(At(0, 0.9f));
    };
    // The outside colour is drawn first and the inside one second. The check of the middle pixel
    // below relies on this order, as it reads the image that was drawn with the bias.
    const Color32 withoutBias = getColorOverhead(OUTSIDE), withBias = getColorOverhead(INSIDE);
    EXPECT_NEAR(withBias.r, withoutBias.r, 3);
    EXPECT_NEAR(withBias.g, withoutBias.g, 3);
    // The haze is computed at the rings of the dome, and interpolated between them. One ring is at a quarter of the
    // dome's height, and the next one at the top.
    constexpr f32 visibleAtLowerRing = 0.0625f / 0.09f - 0.5f, interpolation = (0.8f - 0.25f) / 0.75f;
    // The visible share of the sky is the squared ratio of height to haze height, minus the bias,
    // and at most 1. At the lower ring this is 0.25² / 0.3² - 0.5, or about 0.194. The middle of
    // the image is taken to be at height 0.8, about 0.733 of the way to the top ring, so about
    // 0.785 of the red remains.
    EXPECT_NEAR(Color32::FromArgb(At(0, 0)).r, withBias.r * std::lerp(visibleAtLowerRing, 1.f, interpolation), 5);
}

TEST_P(SkyScene, UpperCloudsCoverSun) {
    for (EnvSettings* settings : {&env->defaultEnv.settings, &local->settings}) {
        settings->sky.sunTexture = FileIdToName(BLUE).text;
        settings->sky.sunSize = 0.2f;
    }
    local->settings.sky.layers[2] = FileIdToName(VEIL).text;
    env->Init({-3072, -3072, 3072, 3072}, nullptr);
    EXPECT_LT(DrawSky(OUTSIDE, true).r, 30);
    // The sun is blue and hides the red sky, as the check outside shows. Red can therefore only
    // come from the white layer, which must be drawn in front of the sun.
    const Color32 veiled = DrawSky(INSIDE, true);
    EXPECT_GT(veiled.r, 80);
    EXPECT_GT(veiled.b, veiled.r + 40);
}

// The image must never change abruptly, and textures that are displayed must not be loaded again.
TEST_P(SkyScene, CrossingBorderIsSmooth) {
    constexpr f32 border = 999, maxChange = 12;   // `maxChange` is the average change of a channel, out of 255
    env->defaultEnv.settings.sky.sunTexture = FileIdToName(BLUE).text;
    env->defaultEnv.settings.sky.sunSize = 0.5f;
    env->defaultEnv.settings.clouds.texture = FileIdToName(VEIL).text;
    local->settings.clouds.texture = FileIdToName(RED).text;
    env->Init({-3072, -3072, 3072, 3072}, nullptr);
    DrawSky(OUTSIDE, true);
    // This image is from outside, so the first comparison in the loop includes the step across the
    // border.
    std::vector<u32> previousPixels = pixels;
    // At 999 the local environment already has a weight of about 0.002, so its cloud texture gets
    // loaded during these 40 frames, before the loop allows only one frame per step.
    DrawSky(border, true);
    // Both textures are on display by now. If one were loaded again, the delay would make it
    // vanish for a while, and the image would jump.
    const DelayedFile sun(BLUE), clouds(VEIL);
    for (f32 x = border; x > 0; x -= 15) {
        DrawSky(x, true, 1);
        f32 change = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            for (u32 shift : {0, 8, 16})
                change += std::fabs(f32(pixels[i] >> shift & 0xFF) - f32(previousPixels[i] >> shift & 0xFF));
        EXPECT_LT(change / f32(3 * pixels.size()), maxChange) << x;
        previousPixels = pixels;
    }
}

TEST_P(SkyScene, SteadyWindBlowsFromTheFirstFrame) {
    env->defaultEnv.settings.wind = {.azimuth = TURN / 4, .speed = 100};
    env->Init({-3072, -3072, 3072, 3072}, nullptr);
    // A single short update must be enough: a wind that built up gradually or turned slowly from
    // another direction would fail here. A quarter turn from the x axis is the y axis.
    EnvUpdate(*env, 0.1f, {OUTSIDE, 0, 0}, {0, 1, 0});
    EXPECT_NEAR(EnvGetWindDirection(*env).y, 1, 0.001f);
}

// The wind turns from 20 degrees through 0 to 340, also at the edge of the map.
TEST_P(SkyScene, WindTurnsTheShortWayRound) {
    constexpr f32 degree = 0.01745329f, edge = 3072;
    env->defaultEnv.settings.wind = {.azimuth = 20 * degree, .speed = 100};
    local->settings.wind = {.azimuth = 340 * degree, .speed = 100};
    local->centre = {edge, edge};
    env->Init({-edge, -edge, edge, edge}, nullptr);
    // Halfway, a plain average of 20 and 340 would give 180, the opposite direction. The last
    // angle is -20 rather than 340 because atan2 returns values from -180 to 180 degrees. All
    // positions lie on the edge of the area passed to Init.
    const struct { Vec2 position; f32 expectedDegrees; } cases[] = {
        {{edge - OUTSIDE, edge}, 20}, {{edge - HALFWAY, edge}, 0}, {{edge, edge - HALFWAY}, 0}, {{edge, edge}, -20}};
    for (const auto& c : cases) {
        EnvUpdate(*env, 0.1f, {c.position.x, c.position.y, 0}, {0, 1, 0});
        const Vec2 wind = EnvGetWindDirection(*env);
        EXPECT_NEAR(std::atan2(wind.y, wind.x) / degree, c.expectedDegrees, 0.1f)
            << c.position.x << "," << c.position.y;
    }
}
