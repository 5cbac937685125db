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

// A map of its own ground, red where y is below 0 and green elsewhere, with a shadow between x = 300 and 600
class TerrainScene : public GrScene {
protected:
    enum File : u32 { RED_FILE = 500, GREEN_FILE, BROKEN_FILE };

    void SetUp() override {
        GrScene::SetUp();
        const auto plain = [](const Vec3& color) {
            return GroundWriteTexture([=](const Vec2&, u32) { return color; }, [](const Vec2&) { return 0.5f; });
        };
        const std::u16string path = folder.Path(u"Ground.dat");
        ASSERT_TRUE(ContentWriteArchive(
            path.c_str(),
            {{{RED_FILE}, plain({255, 0, 0})}, {{GREEN_FILE}, plain({0, 255, 0})}, {{BROKEN_FILE}, {1, 2, 3}}},
            nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        ground.priorities = {0, 1};
    }
    void TearDown() override {
        MapRelease();
        MapSetDetailSetting(MAP_DETAIL_TERRAIN, 2);
    }

    TrnTerrain& Load() {
        MapLoad(u"(null)");
        MsProgress progress;
        TArray<u8> bloated;
        MapRecord& map = *MapGetCurrent();
        EXPECT_TRUE(TrnDataBloat(ground.rect, GroundWrite(ground), progress, bloated));
        map.params.rect = ground.rect;
        map.terrain = TrnImport(
            ground.rect, 0, bloated,
            {FileIdToName(RED_FILE).text, FileIdToName(GREEN_FILE).text, FileIdToName(BROKEN_FILE).text}, progress);
        return *map.terrain;
    }

    // From above: 1 on the picture is 1000 units, with the larger x to the left and the larger y below
    void Look(const std::string& name) {
        const Vec3 eye = {0, 1, -1100}, target = {0, 0, -100};
        Vec3 direction;
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 1.5708f, 1, 10'000);
        MapUpdateView(eye, target, 0, {0, 0, -1}, direction);
        std::vector<HGrModel> models;
        MapDraw(models, nullptr, 0);
        Begin();
        GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
        Capture("Terrain-" + name);
    }
    Color32 Seen(f32 x, f32 y) const { return Color32::FromArgb(At(-x / 1000, -y / 1000)); }

    GroundFile ground = {{-3072, -3072, 3072, 3072},
                         [](const Vec2&) { return -100.0f; },
                         [](const Vec2& p) { return u8(p.y >= 0); },
                         [](const Vec2& p) { return p.x > 300 && p.x < 600; }};
    TestFolder folder;
    HandlePtr<HArchive> archive;
};

} // namespace

// Where two chunks meet, so do their pictures of the light.
TEST_F(TerrainScene, AShadowThatEndsBetweenChunksHasASoftEdge) {
    ground.isInShadow = [](const Vec2& p) { return p.x > 0; };
    Load();
    for (u32 coarser : {0, 2}) {                  // as the option for textures has them
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_TEXTURE_DETAIL, coarser);
        GrDevValidate(nullptr);
        Look("Seam" + std::to_string(coarser));
        const int dark = Seen(60, -300).r, lit = Seen(-60, -300).r;
        EXPECT_GT(lit, dark + 60) << coarser;
        EXPECT_NEAR(Seen(6, -300).r, Seen(-6, -300).r, (lit - dark) / 5) << coarser;
    }
}

TEST_F(TerrainScene, TexturesAndShadowsLieWhereTheMapSays) {
    TrnTerrain& terrain = Load();
    for (u32 detail : {2, 0, 4}) {
        MapSetDetailSetting(MAP_DETAIL_TERRAIN, detail);
        MapApplyTerrainPrefs();
        Look("Detail" + std::to_string(detail));
        EXPECT_EQ(terrain.Find(0, 0)->model.isHighDetail, detail >= 2);
        EXPECT_GT(Seen(-500, -120).r, Seen(-500, -120).g + 80) << detail;
        EXPECT_GT(Seen(-500, 10).g, Seen(-500, 10).r + 80) << detail;
        EXPECT_GT(Seen(250, 500).g, Seen(350, 500).g + 25) << detail;
        EXPECT_GT(Seen(650, -500).r, Seen(550, -500).r + 25) << detail;
    }
    EXPECT_TRUE(TrnQueryLightOpaque(terrain, {450, 800}));
    EXPECT_FALSE(TrnQueryLightOpaque(terrain, {800, 450}));
    EXPECT_TRUE(std::ranges::equal(MapGetTerrainTextureInfo(), std::array{0xF800, 0x07E0, 0xFFFF}));

    const HandlePtr<HFile> file(FileOpenId(RED_FILE, ExeFileLoad));
    u32 size;
    void* bytes = FileLoad(file.get(), &size);
    EXPECT_EQ(std::string(static_cast<char*>(bytes) + size - 4, 4), "XTTA") << "it is kept bloated";
    FileFreeLoaded(file.get(), bytes);

    MapTogglePathDisplay();                       // on this map one can walk nowhere
    Look("Paths");
    EXPECT_GT(Seen(-500, 500).r, 90);
    MapTogglePathDisplay();
    Look("NoPaths");
    EXPECT_LT(Seen(-500, 500).r, 60);
}

TEST_F(TerrainScene, TheLastTextureIsSoonSeen) {
    ground.rect = {-6144, -6144, 6144, 6144};
    const DelayedFile red(RED_FILE), green(GREEN_FILE);
    Load();
    Look("White");
    red.Arrive();
    Look("First");
    green.Arrive();
    for (u32 frame = 0; frame < 10; ++frame)
        Look("Last");
    EXPECT_GT(Seen(-500, -120).r, Seen(-500, -120).g + 80);
    EXPECT_GT(Seen(-500, 10).g, Seen(-500, 10).r + 80);
}

TEST_F(TerrainScene, LowGroundIsWet) {
    ground.height = [](const Vec2& p) { return p.x > 0 ? -200.0f : -100.0f; };
    ground.isInShadow = nullptr;
    ground.wetUpTo = 150;
    for (u32 detail : {0, 2, 3}) {
        MapSetDetailSetting(MAP_DETAIL_TERRAIN, detail);
        Load();
        Look("Wet" + std::to_string(detail));
        EXPECT_GT(Seen(-500, 500).b, Seen(500, 500).b + 50) << detail;
    }
}

TEST_F(TerrainScene, WetGroundDriesAcrossTheEdgeOfAChunk) {
    ground.height = [](const Vec2& p) { return p.x > -300 ? -151.0f : -100.0f; };
    ground.isInShadow = nullptr;
    ground.wetUpTo = 150;
    Load();
    Look("WetEdge");
    EXPECT_GT(Seen(-60, 500).b, 15);
    EXPECT_NEAR(Seen(-60, 500).b, Seen(60, 500).b, 5);
}

TEST_F(TerrainScene, ChunksFollowTheEye) {
    ground = {{0, 0, 24 * TRN_CHUNK, TRN_CHUNK},
              [](const Vec2& p) { return 300 * std::sin(p.x / 400) * std::sin(p.y / 500); }};
    TrnTerrain& terrain = Load();
    const auto goTo = [&](f32 x, u32 frames) {
        while (frames--)
            TrnUpdateView(terrain, {x, 1500, -400});
    };
    const auto shown = [&] {                      // high detail, standard, waiting, not there
        std::string text;
        for (u32 column = 0; column < 24; ++column) {
            const TrnChunk* chunk = terrain.Find(column, 0);
            text += !chunk ? '.' : !chunk->model.handle ? '?' : chunk->model.isHighDetail ? 'H' : 's';
        }
        return text;
    };
    goTo(2900, 1);
    EXPECT_EQ(shown(), "HHsssssss...............");
    goTo(3300, 1);
    EXPECT_EQ(shown(), "HHsssssss?..............") << "a step's work is spread";
    goTo(3300, 40);
    EXPECT_EQ(shown(), "HHHsssssss..............");
    for (u32 column = 1; column < 10; ++column)
        EXPECT_EQ(terrain.Find(column, 0)->shownMesh, terrain.Find(column, 0)->mesh);
    const auto countTriangles = [&] { return terrain.Find(9, 0)->shownMesh->BuildIndices().size() / 3; };
    const size_t usual = countTriangles();
    TrnLodSetFactor(&terrain, 10);
    EXPECT_GT(countTriangles(), usual) << "at once";
    TrnLodSetFactor(&terrain, 1);
    goTo(4700, 1);
    goTo(6200, 2);                                // and away in the middle of it
    goTo(20.5f * TRN_CHUNK, 1);
    EXPECT_EQ(shown(), "............sssssssHHHss");

    TrnSetUpdatesEnabled(terrain, false);
    goTo(100, 1);
    EXPECT_EQ(shown(), "?????????...............");
    std::vector<Vec3> points;
    EXPECT_TRUE(TrnQueryLineProfile(terrain, {2900, 1000}, {3300, 1100}, points)) << "a query doesn't wait";
    EXPECT_GT(points.size(), 8u);
    EXPECT_EQ((Vec2{points.back().x, points.back().y}), (Vec2{3300, 1100}));
    for (const Vec3& p : points) {
        f32 altitude;
        TrnQueryAltitude(terrain, {p.x, p.y}, 0, &altitude);
        EXPECT_NEAR(p.z, altitude, 1);
    }
}

TEST_F(TerrainScene, GeosetsHoldTheTrianglesThatAreTouched) {
    TrnTerrain& terrain = Load();
    TrnUpdateView(terrain, {0, 0, -400});
    HandlePtr<HGrGeoset> geoset;
    u32 key = 0;
    const auto triangles = [&] { return geoset ? GrGeosetGetVertexCount(geoset.get()) / 3 : 0; };
    EXPECT_TRUE(TrnQueryGeoDisc(terrain, {0, 0}, 20, geoset, key));
    EXPECT_EQ(triangles(), 6u);
    const HandlePtr<HGrGeoset> held(HandleDuplicate(geoset.get()));
    TrnQueryGeoDisc(terrain, {1, 0}, 20, geoset, key);
    EXPECT_EQ(geoset->object, held->object);
    TrnQueryGeoQuad(terrain, {{10, 60}, {20, 60}, {20, 150}, {10, 150}}, geoset, key);
    EXPECT_EQ(triangles(), 3u);
    EXPECT_FALSE(TrnQueryGeoDisc(terrain, {9000, 0}, 20, geoset, key));
    EXPECT_EQ(triangles(), 0u);
}
