/*
 * Writes the generated scenery to a temporary archive, makes that the default archive, and creates
 * three models by file id. For each of three eye points it sets the camera, renders 60 frames and
 * checks the pixels of the last one.
 */
#include "Base/rtl/File.h"
#include "Engine/Model/MdlDraw.h"
#include "Practice/ContentArchive.h"
#include "Practice/Scenery.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

// The scenery of the practice world, which is the background of the login and character screens.
TEST_F(GrScene, PracticeSceneryFillsTheScreen) {
    // Declared first, so it is destroyed last, after the archive handle.
    TestFolder folder;
    std::vector<ContentFile> files;
    ContentAddScenery(files);
    const std::u16string path = folder.Path(u"Scenery.dat");
    ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
    const HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF8C92A0, 1));
    GrLightSetAmbient(sun.get(), 0xFF604C38, 1);
    GrLightSetDirection(sun.get(), Vec3Normalize({0.52f, 0.81f, 0.28f}), false);
    GrLightEnable(sun.get());

    std::vector<HandlePtr<HModel>> models;
    // 301007 has to stay first, because the stage position is looked up in `models[0]`.
    for (u32 file : {301007u, 300851u, 301069u})
        models.emplace_back(ModelCreate(FileIdToName(file), {0, 0, 0}, 2));
    std::vector<Vec3> stagePositions;
    ModelFindLocations(models[0].get(), MODEL_AT_MIDDLE, stagePositions);
    ASSERT_EQ(stagePositions.size(), 1u);
    // Up is negative z, so the last eye is 900 above the origin. The y values must differ, since
    // they name the captures, such as "Scenery-1100".
    for (const Vec3& eye : {Vec3{0, 100, -50}, Vec3{-90, -60, -50}, Vec3{300, 1100, -900}}) {
        GrTransIdentity(GR_TRANS_VIEW);
        GrTransLookAt(GR_TRANS_VIEW, eye, {0, 0, -35}, {0, 0, -1});
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 1.3f, 1, 48'000);
        // Repeats the eye and the look-at point of the view transform, so change both together.
        ModelViewChanged(eye, Vec3Normalize(Vec3{0, 0, -35} - eye));
        // 60 steps of 0.05 advance the model time by 3 for each eye point.
        for (u32 i = 0; i < 60; ++i) {
            ModelAdvanceTime(0.05f);
            std::vector<HGrModel> list;
            for (const HandlePtr<HModel>& model : models)
                ModelRender(model.get(), &list, 0, 0);
            // The same colour is counted below: a pixel that keeps it was covered by no model.
            Begin(0xFF0000FF);
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
            WaitForThreads();
        }
        Capture("Scenery-" + std::to_string(int(eye.y)));
        EXPECT_EQ(std::ranges::count(pixels, 0xFF0000FF), 0) << "pixels that show the background";
        EXPECT_FALSE(Near(At(0, 0.98f), At(0, -0.98f))) << "the sky has the colour of the ground";
    }
    // The models go before the cache flush, while `archive` is still in scope.
    models.clear();
    ModelFlushCaches();
}
