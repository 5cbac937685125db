#include "Base/rtl/File.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlEffects.h"
#include "Engine/Model/MdlSeq.h"
#include "Host/HostThread.h"
#include "Practice/ContentArchive.h"
#include "Practice/EffectsFile.h"
#include "Practice/Figure.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"

namespace {

constexpr u32 TEXTURE = 1000, FIGURE = 1001, EFFECTS = 1002, GLOWS_RED = 5;
constexpr u32 SKELETON = 1010, FIRST_PIECE = 1011;

// Practice models in an archive, drawn on a small window.
class ModelScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        const FigureStyle style{.cloth = 0x406890};
        ModelFile figure;
        figure.materials = {{TEXTURE}};
        FigureAddSkeleton(figure);
        std::vector<ContentFile> files = {
            {{TEXTURE}, FigureDrawAll(style)},
            {{EFFECTS}, EffectsWrite({{GLOWS_RED, 0x800000}})},
        };
        for (u32 i = 0; i < std::size(FIGURE_PARTS); ++i) {
            ModelFile piece;
            piece.materials = figure.materials;
            piece.meshes = FigureMakePart(FIGURE_PARTS[i], style, true);
            files.push_back({{FIRST_PIECE + i}, ModelWrite(piece), 2});
            figure.meshes.insert(figure.meshes.end(), piece.meshes.begin(), piece.meshes.end());
        }
        files.push_back({{FIGURE}, ModelWrite(figure), 2});
        figure.meshes.clear();
        figure.isForParts = true;
        files.push_back({{SKELETON}, ModelWrite(figure), 2});
        const std::u16string path = folder.Path(u"Models.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());

        sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetAmbient(sun.get(), 0xFF606878, 1);
        GrLightSetDirection(sun.get(), Vec3Normalize({0.4f, -0.6f, 0.7f}), false);
        GrLightEnable(sun.get());
    }
    void TearDown() override {
        sun.reset();
        ModelFlushCaches();
    }

    u32 DrawFrame(HModel model, f32 seconds) {
        ModelAdvanceTime(seconds);
        std::vector<HGrModel> list;
        ModelRender(model, &list, seconds, 0);
        Begin();
        GrModelsCaptureView(u32(list.size()), list.data());
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        return u32(list.size());
    }
    // Its textures come from the disk when they like; then it fades in.
    void WaitFor(HModel model) {
        for (u32 ms = 0; ms < 5000 && DrawFrame(model, 0) == 0; ++ms)
            HostSleep(1);
        ModelAdvanceTime(1);
        DrawFrame(model, 0);
    }
    void Show(HModel model, f32 seconds, const std::string& name) {
        const Vec3 eye{35, 75, -50}, target{0, 0, -36};
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        WaitFor(model);
        DrawFrame(model, seconds);
        Take("Model-" + name);
    }
    bool IsDrawnAt(f32 x, f32 y) const { return !Near(At(x, y), 0x203040); }

    TestFolder folder;
    HandlePtr<HArchive> archive;
    HandlePtr<HGrLight> sun;
};

}  // namespace

TEST_F(ModelScene, AFigureStandsAndRuns) {
    HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    ASSERT_TRUE(ModelIsLoaded(model.get()));
    ModelPlaySequenceById(model.get(), FIGURE_IDLE, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.5f, "Idle");
    const std::vector<u32> standing = pixels;
    EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << "its chest";
    EXPECT_FALSE(IsDrawnAt(0, 0.95f)) << "above its head";
    ModelPlaySequenceById(model.get(), FIGURE_RUN, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.15f, "Run");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));
    EXPECT_NE(pixels, standing);
}

TEST_F(ModelScene, EffectsAndAlphaChangeTheLook) {
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    constexpr f32 x = 0, y = 0.2f;
    auto channel = [&](u32 shift) { return int(At(x, y) >> shift & 0xFF); };
    Show(model.get(), 0, "Plain");
    const int red = channel(16), blue = channel(0);

    ModelAddEffect(model.get(), GLOWS_RED);
    Show(model.get(), 0, "Effect");
    EXPECT_GT(channel(16), red + 0x60);
    EXPECT_NEAR(channel(0), blue, 4);
    ModelAddEffect(model.get(), 200);             // not in the file: changes nothing
    ModelRemoveEffect(model.get(), GLOWS_RED);
    Show(model.get(), 0, "Effect-Gone");
    EXPECT_NEAR(channel(16), red, 4);

    ModelSetAlpha(model.get(), 128);
    Show(model.get(), 0, "Translucent");
    EXPECT_NEAR(channel(0), (blue + 0x40) / 2, 8) << "half of the background";
}

TEST_F(ModelScene, PartsOnASkeletonLookLikeOneFile) {
    HandlePtr<HModel> whole(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    HandlePtr<HModel> dressed(ModelCreateAssembled(FileIdToName(SKELETON), {0, 0, 0}, 0));
    const u32 parts[] = {FIRST_PIECE,     FIRST_PIECE + 1, FIRST_PIECE + 2,
                         FIRST_PIECE + 3, FIRST_PIECE + 4, FIRST_PIECE + 5};
    ModelSetPartFileIds(dressed.get(), 6, parts);
    ASSERT_TRUE(ModelIsLoaded(dressed.get()));
    std::vector<u32> first;
    for (HModel model : {whole.get(), dressed.get()}) {
        ModelPlaySequenceById(model, FIGURE_RUN, MODEL_SEQ_NO_BLEND);
        Show(model, 0.15f, model == whole.get() ? "Whole" : "Dressed");
        if (first.empty())
            first = pixels;
    }
    u32 differences = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        differences += pixels[i] != first[i];
    EXPECT_LT(differences, 20u) << "where two surfaces meet, another one may win";

    ModelSetPartFileIds(dressed.get(), 1, parts + 2);
    Show(dressed.get(), 0, "Half-Dressed");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));
    EXPECT_FALSE(IsDrawnAt(0, -0.4f)) << "its legs";
}
