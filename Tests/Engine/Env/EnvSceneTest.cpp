#include "Base/rtl/File.h"
#include "Engine/Env/EnvInt.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ContentArchive.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

namespace {

// With both versions of Direct3D
class SkyScene : public GrSceneOnBoth {
protected:
    enum : u32 { RED = 1000, BLUE, VEIL };
    void SetUp() override {
        GrScene::SetUp();
        const auto plain = [](u32 color, f32 alpha = 1) {
            ArtCanvas canvas(16, 16);
            canvas.Fill(ArtRgb(color, alpha), [](f32, f32) { return -1.f; });
            return canvas.ToTga();
        };
        const std::u16string path = folder.Path(u"Sky.dat");
        const std::vector<ContentFile> files = {
            {{RED}, plain(0xFF0000)}, {{BLUE}, plain(0x0000FF)}, {{VEIL}, plain(0xFFFFFF, 0.5f)}};
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        env.reset(new EnvManager);
        env->everywhere.settings.sky.layers[0] = FileIdToName(RED).text;
        local = env->local.emplace_back(std::make_unique<EnvRecord>()).get();
        local->outerSquared = 1000 * 1000;
        local->settings.sky = env->everywhere.settings.sky;
    }
    // From as far from the middle of the local environment, high up in the sky; or towards the sun
    Color32 Look(f32 x, bool atSun = false, u32 frames = 40) {
        for (u32 i = 0; i < frames; ++i) {        // until the textures have come from the disk
            EnvUpdate(*env, 0.1f, {x, 0, 0}, {0, 1, 0});
            GrTransIdentity(GR_TRANS_VIEW);
            GrTransLookAt(GR_TRANS_VIEW, {0, 0, -10},
                          atSun ? Vec3{0, 0, -10} - EnvGetSunDirection(*env) * 100 : Vec3{0, 100, -80}, {0, 0, -1});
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
    static constexpr f32 OUTSIDE = 2000, INSIDE = 0, HALFWAY = 707.1f;

    TestFolder folder;
    HandlePtr<HArchive> archive;
    EnvPtr env;
    EnvRecord* local = nullptr;
};
GR_ON_BOTH_DRIVERS(SkyScene);

} // namespace

TEST_P(SkyScene, TwoAreMixed) {
    local->settings.sky.layers[0] = FileIdToName(BLUE).text;
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);
    const Color32 outside = Look(OUTSIDE), inside = Look(INSIDE), between = Look(HALFWAY);
    EXPECT_GT(outside.r, 150);
    EXPECT_LT(outside.b, 30);
    EXPECT_GT(inside.b, 150);
    EXPECT_LT(inside.r, 30);
    EXPECT_NEAR(between.r, outside.r / 2, 12);
    EXPECT_NEAR(between.b, inside.b / 2, 12);
}

TEST_P(SkyScene, CloudsThinOutTowardsAClearOne) {
    local->settings.sky.layers[1] = FileIdToName(VEIL).text;
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);
    const Color32 outside = Look(OUTSIDE), inside = Look(INSIDE), between = Look(HALFWAY);
    EXPECT_GT(inside.b, outside.b + 80);
    EXPECT_NEAR(between.b, (inside.b + outside.b) / 2, 6);
    EXPECT_NEAR(between.r, (inside.r + outside.r) / 2, 6);
}

// Up to half the way to the zenith
TEST_P(SkyScene, HazeThinsOutEvenly) {
    env->everywhere.settings.sky.hazeHeight = local->settings.sky.hazeHeight = 0.3f;
    env->everywhere.settings.fog.color = 0x00FF00;
    local->settings.sky.hazeBias = 0.5f;
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);
    Look(OUTSIDE);
    const Color32 horizon = Color32::FromArgb(At(0, -0.95f));
    EXPECT_GT(horizon.g, 180);
    EXPECT_LT(horizon.r, 60);
    const auto overhead = [&](f32 x) { return Look(x), Color32::FromArgb(At(0, 0.9f)); };
    const Color32 without = overhead(OUTSIDE), with = overhead(INSIDE);
    EXPECT_NEAR(with.r, without.r, 3);
    EXPECT_NEAR(with.g, without.g, 3);
    // It is limited where the dome's rings lie, one at a quarter of its height and the next at the top.
    constexpr f32 lower = 0.0625f / 0.09f - 0.5f, between = (0.8f - 0.25f) / 0.75f;
    EXPECT_NEAR(Color32::FromArgb(At(0, 0)).r, with.r * std::lerp(lower, 1.f, between), 5);
}

TEST_P(SkyScene, UpperCloudsDriftBeforeTheSun) {
    for (EnvSettings* settings : {&env->everywhere.settings, &local->settings}) {
        settings->sky.sunTexture = FileIdToName(BLUE).text;
        settings->sky.sunSize = 0.2f;
    }
    local->settings.sky.layers[2] = FileIdToName(VEIL).text;
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);
    EXPECT_LT(Look(OUTSIDE, true).r, 30);
    const Color32 veiled = Look(INSIDE, true);
    EXPECT_GT(veiled.r, 80);
    EXPECT_GT(veiled.b, veiled.r + 40);
}

// Nothing comes or goes at one step, and what is shown isn't read again.
TEST_P(SkyScene, ABorderIsCrossedSmoothly) {
    constexpr f32 border = 999, most = 12;        // of 255, on average
    env->everywhere.settings.sky.sunTexture = FileIdToName(BLUE).text;
    env->everywhere.settings.sky.sunSize = 0.5f;
    env->everywhere.settings.clouds.texture = FileIdToName(VEIL).text;
    local->settings.clouds.texture = FileIdToName(RED).text;
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);
    Look(OUTSIDE, true);
    std::vector<u32> before = pixels;
    Look(border, true);
    const DelayedFile sun(BLUE), clouds(VEIL);
    for (f32 x = border; x > 0; x -= 15) {
        Look(x, true, 1);
        f32 change = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            for (u32 shift : {0, 8, 16})
                change += std::fabs(f32(pixels[i] >> shift & 0xFF) - f32(before[i] >> shift & 0xFF));
        EXPECT_LT(change / f32(3 * pixels.size()), most) << x;
        before = pixels;
    }
}

TEST_P(SkyScene, ASteadyWindBlowsFromTheStart) {
    env->everywhere.settings.wind = {.azimuth = TURN / 4, .speed = 100};
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);
    EnvUpdate(*env, 0.1f, {OUTSIDE, 0, 0}, {0, 1, 0});
    EXPECT_NEAR(EnvGetWindDirection(*env).y, 1, 0.001f);
}

// From 20 degrees to 340, and up to the edge of the map
TEST_P(SkyScene, WindsMixTheShortWay) {
    constexpr f32 degree = 0.01745329f, edge = 3072;
    env->everywhere.settings.wind = {.azimuth = 20 * degree, .speed = 100};
    local->settings.wind = {.azimuth = 340 * degree, .speed = 100};
    local->centre = {edge, edge};
    env->Apply({-edge, -edge, edge, edge}, nullptr);
    const struct { Vec2 at; f32 degrees; } cases[] = {
        {{edge - OUTSIDE, edge}, 20}, {{edge - HALFWAY, edge}, 0}, {{edge, edge - HALFWAY}, 0}, {{edge, edge}, -20}};
    for (const auto& each : cases) {
        EnvUpdate(*env, 0.1f, {each.at.x, each.at.y, 0}, {0, 1, 0});
        const Vec2 wind = EnvGetWindDirection(*env);
        EXPECT_NEAR(std::atan2(wind.y, wind.x) / degree, each.degrees, 0.1f) << each.at.x << "," << each.at.y;
    }
}
