#include "Base/rtl/File.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Practice/ContentArchive.h"
#include "Practice/Figure.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"

namespace {

constexpr u32 TEXTURE = 1000, FIGURE = 1001;

// Practice models in an archive, drawn on a small window.
class ModelScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        ModelFile figure;
        figure.texture = TEXTURE;
        FigureAddSkeleton(figure);
        for (auto piece : {FigurePiece::Head, FigurePiece::Torso, FigurePiece::Arms, FigurePiece::Legs, FigurePiece::Feet})
            figure.meshes.push_back(FigureMakePiece(piece));
        const std::vector<ContentFile> files = {
            {{TEXTURE}, FigureDrawTexture({0xE0B090, 0x406890, 0x604028, 0x503018, 0xA0A8B0})},
            {{FIGURE}, ModelWrite(figure), 2},
        };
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

    void Show(HModel model, f32 seconds, const std::string& name) {
        const Vec3 eye{35, 75, -50}, target{0, 0, -36};
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        for (f32 step : {0.0f, seconds}) {
            ModelAdvanceTime(step);
            std::vector<HGrModel> list;
            ModelRender(model, &list, step, 0);
            Begin();
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        }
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
