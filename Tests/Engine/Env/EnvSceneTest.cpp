#include "Base/rtl/File.h"
#include "Engine/Env/EnvInt.h"
#include "Host/HostThread.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ContentArchive.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"

static ArtFile Plain(u32 color) {
    ArtCanvas canvas(16, 16);
    canvas.Fill(ArtRgb(color), [](f32, f32) { return -1.f; });
    return canvas.ToTga();
}

// Half-way into a local environment its sky is mixed with the other one.
TEST_F(GrScene, TwoSkiesAreMixed) {
    constexpr u32 RED = 1000, BLUE = 1001;
    TestFolder folder;
    const std::u16string path = folder.Path(u"Sky.dat");
    const std::vector<ContentFile> files = {{{RED}, Plain(0xFF0000)}, {{BLUE}, Plain(0x0000FF)}};
    ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
    const HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());

    EnvPtr env(new EnvManager);
    env->everywhere.settings.sky.layers[0] = FileIdToName(RED).text;
    EnvRecord& local = *env->local.emplace_back(std::make_unique<EnvRecord>());
    local.outerSquared = 1000 * 1000;
    local.settings.sky.layers[0] = FileIdToName(BLUE).text;
    env->Apply({-3072, -3072, 3072, 3072}, nullptr);

    const auto look = [&](f32 x) {
        for (u32 i = 0; i < 40; ++i) {            // until the textures have come from the disk
            EnvUpdate(*env, 0.1f, {x, 0, 0}, {0, 1, 0});
            GrTransIdentity(GR_TRANS_VIEW);
            GrTransLookAt(GR_TRANS_VIEW, {0, 0, -10}, {0, 100, -80}, {0, 0, -1});
            GrTransIdentity(GR_TRANS_PROJECTION);
            GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 48'000);
            std::vector<HGrModel> models;
            EnvCollectModels(*env, {0, 0, -10}, models);
            GrModelsCaptureView(u32(models.size()), models.data());
            Begin();
            GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
            HostSleep(1);
        }
        Take("Env-Skies");
        return At(0, 0);
    };
    const u32 outside = look(2000), inside = look(0), between = look(std::sqrt(0.5f) * 1000);
    const auto red = [](u32 color) { return int(color >> 16 & 0xFF); };
    const auto blue = [](u32 color) { return int(color & 0xFF); };
    EXPECT_GT(red(outside), 150);
    EXPECT_LT(blue(outside), 30);
    EXPECT_GT(blue(inside), 150);
    EXPECT_LT(red(inside), 30);
    EXPECT_NEAR(red(between), red(outside) / 2, 12);
    EXPECT_NEAR(blue(between), blue(inside) / 2, 12);
}
