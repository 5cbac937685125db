/*
 * Loads small generated maps into the engine and checks the pixels they produce, together with the
 * chunk, light, line and geoset queries that need a loaded terrain. The fixture first writes its
 * ground textures to an archive in a test folder and makes that the default archive. A test then
 * adjusts `ground` where needed and calls LoadTerrain, which turns it into the terrain of the
 * current map; later changes to `ground` have no effect until the next load. DrawMap renders and
 * captures the view, and ColorAt reads points from that capture, so it must come after a DrawMap.
 * World z points down: a height of -100 lies 100 units above zero.
 */
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Map/Map.h"
#include "Engine/Map/MapDebug.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Terrain/TrnInt.h"
#include "Practice/ContentArchive.h"
#include "Practice/Ground.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"

namespace {

// Draws a map whose ground is red where y is below 0 and green elsewhere, with a shadow between x = 300 and 600.
class TerrainScene : public GrScene {
protected:
    // LoadTerrain passes the files in this order, so the texture numbers used by `ground` are 0
    // for red and 1 for green. Number 2 is three bytes that are no valid texture; the fixture's
    // ground doesn't use it.
    enum File : u32 { RED_FILE = 500, GREEN_FILE, CORRUPT_FILE };

    void SetUp() override {
        GrScene::SetUp();
        const auto createTexture = [](const Vec3& color) {
            return GroundWriteTexture([=](const Vec2&, u32) { return color; }, [](const Vec2&) { return 0.5f; });
        };
        const std::u16string path = folder.Path(u"Ground.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(),
                                        {{{RED_FILE}, createTexture({255, 0, 0})},
                                         {{GREEN_FILE}, createTexture({0, 255, 0})},
                                         {{CORRUPT_FILE}, {1, 2, 3}}},
                                        nullptr));
        // Write access is needed as well, because drawing stores converted textures back into the
        // archive, which SavesConvertedTextures checks.
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        // Red has the lower priority, so green is laid over it where both meet in a cell.
        ground.priorities = {0, 1};
    }
    // The map is released while the archive is still open, since the members are destroyed after
    // this. The detail setting outlives a test, so it goes back to 2 for the next one.
    void TearDown() override {
        MapRelease();
        MapSetDetailSetting(MAP_DETAIL_TERRAIN, 2);
    }

    // Runs `ground` through the same steps as real map data: written, bloated, then imported. The
    // result replaces the terrain of the freshly loaded map, so the returned reference must not be
    // used after MapRelease or another LoadTerrain.
    TrnTerrain& LoadTerrain() {
        MapLoad(u"(null)");
        MsProgress progress;
        TArray<u8> bloated;
        MapRecord& map = *MapGetCurrent();
        EXPECT_TRUE(TrnDataBloat(ground.rect, GroundWrite(ground), progress, bloated));
        map.params.rect = ground.rect;
        map.terrain = TrnImport(
            ground.rect, 0, bloated,
            {FileIdToName(RED_FILE).text, FileIdToName(GREEN_FILE).text, FileIdToName(CORRUPT_FILE).text}, progress);
        return *map.terrain;
    }

    // Draws the map from above. The larger x are on the left, the larger y at the bottom.
    void DrawMap(const std::string& imageName) {
        // The camera is 1000 units above the ground at -100, and the field of view of 1.5708 is a
        // right angle. The picture therefore reaches 1000 units to each side of the centre, which
        // is why ColorAt divides by 1000. The camera's y of 1 keeps the view from being parallel
        // to the up vector {0, 0, -1}; it also decides that negative y is at the top.
        const Vec3 camera = {0, 1, -1100}, target = {0, 0, -100};
        Vec3 direction;
        LookAt(camera, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 1.5708f, 1, 10'000);
        MapUpdateView(camera, target, 0, {0, 0, -1}, direction);
        std::vector<HGrModel> models;
        MapDraw(models, nullptr, 0);
        Begin();
        GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
        Capture("Terrain-" + imageName);
    }
    // Returns the colour in which a point of the map was drawn.
    Color32 ColorAt(f32 x, f32 y) const { return Color32::FromArgb(At(-x / 1000, -y / 1000)); }

    // The rectangle holds two by two chunks of 3072 units, which meet at the origin, in the middle
    // of the picture.
    GroundFile ground = {{-3072, -3072, 3072, 3072},
                         [](const Vec2&) { return -100.0f; },
                         [](const Vec2& p) { return u8(p.y >= 0); },
                         [](const Vec2& p) { return p.x > 300 && p.x < 600; }};
    // Declared before `archive`, so it is destroyed after it: the archive is closed before its
    // folder goes away.
    TestFolder folder;
    HandlePtr<HArchive> archive;
};

} // namespace

// Two chunks meet at x = 0, each with a light texture of its own.
TEST_F(TerrainScene, ShadowEdgesBetweenChunksAreSoft) {
    ground.isInShadow = [](const Vec2& p) { return p.x > 0; };
    LoadTerrain();
    for (u32 skippedLevels : {0, 2}) {            // as in the graphics options
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_TEXTURE_DETAIL, skippedLevels);
        GrDevValidate(nullptr);
        DrawMap("Seam" + std::to_string(skippedLevels));
        // The ground at y = -300 is red, so the red channel measures the light. Points 60 units
        // from the border lie outside the soft edge and give the full contrast. The points 6 units
        // from it may differ by a fifth of that: with 100 and 200, by 20. A hard edge would show
        // nearly the whole difference.
        const int dark = ColorAt(60, -300).r, bright = ColorAt(-60, -300).r;
        EXPECT_GT(bright, dark + 60) << skippedLevels;
        EXPECT_NEAR(ColorAt(6, -300).r, ColorAt(-6, -300).r, (bright - dark) / 5) << skippedLevels;
    }
}

TEST_F(TerrainScene, DrawsTexturesAndShadowsAtTheRightPositions) {
    TrnTerrain& terrain = LoadTerrain();
    // Starts at the default, then goes down and up again on the same terrain, so
    // MapApplyTerrainPrefs has to convert chunks that are already built.
    for (u32 detail : {2, 0, 4}) {
        MapSetDetailSetting(MAP_DETAIL_TERRAIN, detail);
        MapApplyTerrainPrefs();
        DrawMap("Detail" + std::to_string(detail));
        EXPECT_EQ(terrain.Find(0, 0)->model.isHighDetail, detail >= 2);
        // The cell between y = -96 and y = 0 blends both textures, so the red sample at -120 is
        // taken beyond it, while 10 is already on green ground.
        EXPECT_GT(ColorAt(-500, -120).r, ColorAt(-500, -120).g + 80) << detail;
        EXPECT_GT(ColorAt(-500, 10).g, ColorAt(-500, 10).r + 80) << detail;
        // These pairs lie 50 units to each side of the shadow's edges at x = 300 and x = 600.
        EXPECT_GT(ColorAt(250, 500).g, ColorAt(350, 500).g + 25) << detail;
        EXPECT_GT(ColorAt(650, -500).r, ColorAt(550, -500).r + 25) << detail;
    }
    // The second point is the first with x and y exchanged, so a mix-up of the axes would fail
    // here.
    EXPECT_TRUE(TrnQueryLightOpaque(terrain, {450, 800}));
    EXPECT_FALSE(TrnQueryLightOpaque(terrain, {800, 450}));
    // One 5-6-5 colour for each texture name: pure red, pure green, and white for the corrupt
    // file.
    EXPECT_TRUE(std::ranges::equal(MapGetTerrainTextureInfo(), std::array{0xF800, 0x07E0, 0xFFFF}));
}

TEST_F(TerrainScene, SavesConvertedTextures) {
    LoadTerrain();
    // The conversion happens as a result of drawing, so the file is read back after this.
    DrawMap("Converted");
    const HandlePtr<HFile> file(FileOpenId(RED_FILE, ExeFileLoad));
    u32 size;
    void* bytes = FileLoad(file.get(), &size);
    EXPECT_EQ(std::string(static_cast<char*>(bytes) + size - 4, 4), "XTTA");
    FileFreeLoaded(file.get(), bytes);
}

TEST_F(TerrainScene, PathDisplayBrightensGroundThatIsNotWalkable) {
    LoadTerrain();
    MapTogglePathDisplay();                       // nothing on this map is walkable
    DrawMap("Paths");
    // The ground here is green and has little red of its own, so a high red value must come from
    // the display.
    EXPECT_GT(ColorAt(-500, 500).r, 90);
    MapTogglePathDisplay();
    DrawMap("NoPaths");
    EXPECT_LT(ColorAt(-500, 500).r, 60);
}

TEST_F(TerrainScene, ShowsTexturesSoonAfterTheLastOneArrives) {
    ground.rect = {-6144, -6144, 6144, 6144};
    // Both files must be held back before LoadTerrain, or the terrain could get its textures at
    // once.
    const DelayedFile red(RED_FILE), green(GREEN_FILE);
    LoadTerrain();
    DrawMap("White");
    red.Arrive();
    DrawMap("First");
    green.Arrive();
    // The textures needn't appear in the first frame after the last arrival, but ten frames must
    // be enough.
    for (u32 frame = 0; frame < 10; ++frame)
        DrawMap("Last");
    EXPECT_GT(ColorAt(-500, -120).r, ColorAt(-500, -120).g + 80);
    EXPECT_GT(ColorAt(-500, 10).g, ColorAt(-500, 10).r + 80);
}

TEST_F(TerrainScene, OnlyWetGroundIsReflective) {
    // With `wetUpTo` at 150, the left half of the ground at 100 is wet and the right half at 200
    // is dry. Neither texture contains blue, so blue shows the reflection. The shadow is removed
    // because x = 500 would lie in it.
    ground.height = [](const Vec2& p) { return p.x > 0 ? -200.0f : -100.0f; };
    ground.isInShadow = nullptr;
    ground.wetUpTo = 150;
    for (u32 detail : {0, 2, 3}) {
        // Set before loading, so the terrain is built with this detail from the start instead of
        // being converted.
        MapSetDetailSetting(MAP_DETAIL_TERRAIN, detail);
        LoadTerrain();
        DrawMap("Wet" + std::to_string(detail));
        EXPECT_GT(ColorAt(-500, 500).b, ColorAt(500, 500).b + 50) << detail;
    }
}

TEST_F(TerrainScene, ReflectionsFadeOutEvenlyBetweenChunks) {
    // To the right of x = -300 the ground is one unit above the wet limit. Some reflection must
    // remain there, and it must be equally strong on both sides of the chunk border at x = 0.
    ground.height = [](const Vec2& p) { return p.x > -300 ? -151.0f : -100.0f; };
    ground.isInShadow = nullptr;
    ground.wetUpTo = 150;
    LoadTerrain();
    DrawMap("WetEdge");
    EXPECT_GT(ColorAt(-60, 500).b, 15);
    EXPECT_NEAR(ColorAt(-60, 500).b, ColorAt(60, 500).b, 5);
}

TEST_F(TerrainScene, ChunksFollowTheCamera) {
    // A single row of 24 chunks. Assigning a whole GroundFile also resets the fixture's textures,
    // shadow and priorities.
    ground = {{0, 0, 24 * TRN_CHUNK, TRN_CHUNK},
              [](const Vec2& p) { return 300 * std::sin(p.x / 400) * std::sin(p.y / 500); }};
    TrnTerrain& terrain = LoadTerrain();
    const auto moveCamera = [&](f32 x, u32 frameCount) {
        for (u32 frame = 0; frame < frameCount; ++frame)
            TrnUpdateView(terrain, {x, 1500, -400});
    };
    // A letter for each chunk: H = high detail, s = standard, ? = not built yet, . = doesn't exist
    const auto describeChunks = [&] {
        std::string text;
        for (u32 column = 0; column < 24; ++column) {
            const TrnChunk* chunk = terrain.Find(column, 0);
            text += !chunk ? '.' : !chunk->model.handle ? '?' : chunk->model.isHighDetail ? 'H' : 's';
        }
        return text;
    };
    // The first update builds its whole surroundings at once: x = 2900 is in column 0, which gives
    // high detail up to one column away and chunks up to eight columns away.
    moveCamera(2900, 1);
    EXPECT_EQ(describeChunks(), "HHsssssss...............");
    // x = 3300 is in column 1, so column 9 comes into range. It exists after one update but isn't
    // built, and column 2 hasn't changed to high detail yet.
    moveCamera(3300, 1);
    EXPECT_EQ(describeChunks(), "HHsssssss?..............") << "the work of a step takes several frames";
    moveCamera(3300, 40);
    EXPECT_EQ(describeChunks(), "HHHsssssss..............");
    for (u32 column = 1; column < 10; ++column)
        EXPECT_EQ(terrain.Find(column, 0)->shownMesh, terrain.Find(column, 0)->mesh);
    const auto countTriangles = [&] { return terrain.Find(9, 0)->shownMesh->BuildIndices().size() / 3; };
    const size_t usualCount = countTriangles();
    TrnLodSetFactor(&terrain, 10);
    EXPECT_GT(countTriangles(), usualCount) << "takes effect immediately";
    TrnLodSetFactor(&terrain, 1);
    moveCamera(4700, 1);
    moveCamera(6200, 2);
    // Column 20 keeps columns 12 to 23, none of which were in range before. The expected text has
    // no question mark, so such a jump is complete after one update.
    moveCamera(20.5f * TRN_CHUNK, 1);             // before the previous step is finished
    EXPECT_EQ(describeChunks(), "............sssssssHHHss");

    // Chunks still come and go with the camera, but updates no longer build them.
    TrnSetUpdatesEnabled(terrain, false);
    moveCamera(100, 1);
    EXPECT_EQ(describeChunks(), "?????????...............");
    std::vector<Vec3> points;
    // The line crosses the border at x = 3072, so it needs two chunks that aren't built yet.
    EXPECT_TRUE(TrnQueryLineProfile(terrain, {2900, 1000}, {3300, 1100}, points)) << "queries build what they need";
    EXPECT_GT(points.size(), 8u);
    EXPECT_EQ((Vec2{points.back().x, points.back().y}), (Vec2{3300, 1100}));
    for (const Vec3& p : points) {
        f32 altitude;
        TrnQueryAltitude(terrain, {p.x, p.y}, 0, &altitude);
        EXPECT_NEAR(p.z, altitude, 1);
    }
}

TEST_F(TerrainScene, GeosetsContainTheTrianglesUnderAShape) {
    TrnTerrain& terrain = LoadTerrain();
    TrnUpdateView(terrain, {0, 0, -400});
    HandlePtr<HGrGeoset> geoset;
    // `geoset` and `key` belong together and are passed on from query to query, which lets a query
    // recognise that the triangles are the same as last time.
    u32 key = 0;
    // The geoset has three vertices of its own for each triangle.
    const auto countTriangles = [&] { return geoset ? GrGeosetGetVertexCount(geoset.get()) / 3 : 0; };
    // The centre is a vertex where six triangles meet, and a radius of 20 doesn't reach beyond
    // them.
    EXPECT_TRUE(TrnQueryGeoDisc(terrain, {0, 0}, 20, geoset, key));
    EXPECT_EQ(countTriangles(), 6u);
    // Keeps a handle to the first geoset for the comparison, since the next query may replace
    // `geoset`.
    const HandlePtr<HGrGeoset> previous(HandleDuplicate(geoset.get()));
    TrnQueryGeoDisc(terrain, {1, 0}, 20, geoset, key);
    EXPECT_EQ(geoset->object, previous->object) << "reused for the same triangles";
    // The quad crosses the cell border at y = 96 and touches three triangles in the two cells.
    TrnQueryGeoQuad(terrain, {{10, 60}, {20, 60}, {20, 150}, {10, 150}}, geoset, key);
    EXPECT_EQ(countTriangles(), 3u);
    EXPECT_FALSE(TrnQueryGeoDisc(terrain, {9000, 0}, 20, geoset, key));
    EXPECT_EQ(countTriangles(), 0u);
}
