#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvShadow.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Map/Map.h"
#include "Engine/Map/MapDebug.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Map/MapOverlay.h"
#include "Engine/Map/MapWater.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Map/StApi.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlTex.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndFilter.h"
#include "Engine/Terrain/TrnInt.h"
#include "Practice/ContentArchive.h"
#include "Practice/ModelFile.h"
#include "Practice/World.h"
#include "Practice/WorldPictures.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

namespace {

// Draws the practice maps, which are loaded from an archive.
class MapScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        std::vector<ContentFile> files;
        ContentAddWorld(files);
        WorldAddWaves(files);
        const std::u16string path = folder.Path(u"World.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
    }
    void TearDown() override {
        MapRelease();
        ModelFlushCaches();
    }

    void SetCamera(const Vec3& eye, const Vec3& target, f32 seconds) {
        constexpr Vec3 up{0, 0, -1};
        Vec3 direction;
        ModelAdvanceTime(seconds);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 1.2f, 1, 48'000);
        GrTransIdentity(GR_TRANS_VIEW);
        GrTransLookAt(GR_TRANS_VIEW, eye, target, up);
        MapUpdateView(eye, target, seconds, up, direction);
        ModelViewChanged(eye, direction);
    }
    u32 DrawFrame(const Vec3& eye, const Vec3& target, f32 seconds) {
        SetCamera(eye, target, seconds);
        MapRenderReflection({}, seconds);
        std::vector<HGrModel> models;
        const GrColor fog = MapDraw(models, nullptr, seconds);
        Begin(fog);
        GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
        return u32(models.size());
    }
    // Draws frames until all textures are loaded, then saves a screenshot.
    void DrawUntilLoaded(const Vec3& eye, const Vec3& target, const std::string& name, f32 seconds = 0.02f) {
        u32 modelCount = 0, unchangedFrames = 0;
        for (u32 i = 0; i < 5000 && unchangedFrames < 50; ++i) {    // until the number of models is stable
            const u32 newCount = DrawFrame(eye, target, seconds);
            unchangedFrames = newCount == modelCount ? unchangedFrames + 1 : 0;
            modelCount = newCount;
            WaitForThreads();
        }
        Capture("Map-" + name);
    }

    // Returns true if this channel of the colour is stronger than the other two.
    static bool IsMostly(u32 color, u32 shift) {
        const u32 channel = color >> shift & 0xFF;
        return channel > (color >> (shift + 8) % 24 & 0xFF) && channel > (color >> (shift + 16) % 24 & 0xFF);
    }
    enum MapStream : u8 { RECEIVED, CONVERTED };  // as from a file server, and as the client stores it
    std::vector<u8> ReadMap(MapStream stream) {
        const HandlePtr<HFile> file(FileOpenInArchive(archive.get(), WORLD_MAP, stream, ExeFileLoad));
        const MdlFileData data(file.get());
        return {data.data, data.data + data.size};
    }
    void WriteMap(MapStream stream, const std::vector<u8>& map) {
        const HandlePtr<HFile> file(FileOpenInArchive(archive.get(), WORLD_MAP, stream, ExeFileWrite));
        ASSERT_TRUE(file);
        FileWrite(file.get(), map.data(), u32(map.size()));
    }
    // Replaces the practice map. The client converts the new one when it is loaded.
    void ReplaceMap(const std::vector<u8>& map) {
        WriteMap(RECEIVED, map);
        WriteMap(CONVERTED, {});
    }

    static constexpr u32 RED = 16, GREEN = 8, BLUE = 0;
    TestFolder folder;
    HandlePtr<HArchive> archive;
};

class MapSceneOnBothDrivers : public MapScene, public testing::WithParamInterface<GrDriver> {
    GrDriver Driver() const override { return GetParam(); }
};
GR_ON_BOTH_DRIVERS(MapSceneOnBothDrivers);

} // namespace

TEST_P(MapSceneOnBothDrivers, DrawsPracticeMap) {
    ASSERT_TRUE(MapLoad(FileIdToName(WORLD_MAP)));
    EXPECT_EQ(MapGetRect(), (Rect{-3072, -3072, 3072, 3072}));
    DrawUntilLoaded({0, -620, -290}, {0, 180, -140}, "Green");
    EXPECT_TRUE(IsMostly(At(0, 0.6f), BLUE)) << "the sky";
    EXPECT_TRUE(IsMostly(At(0.4f, -0.8f), GREEN)) << "the ground";
    EXPECT_TRUE(IsMostly(At(-0.13f, 0.24f), RED)) << "a roof";
    DrawUntilLoaded({0, -620, -190}, {-700, -620, -550}, "Sky");
    EXPECT_TRUE(IsMostly(At(0, 0.62f), RED)) << "the sun";
}

TEST_F(MapScene, DrawsMapFromSecondCamera) {
    MapLoad(FileIdToName(WORLD_MAP));
    const Vec3 eye = {0, -620, -290}, target = {0, 180, -140};
    DrawUntilLoaded(eye, target, "Here");
    const std::vector<u32> originalPixels = pixels;
    // Look down from above at the well in the grass, on the screen and in a texture.
    const auto drawAbove = [](HGrTexture targetTexture) {
        MapRenderAlternateView({0, 1, -900}, {0, 0, -100}, {0, 0, -1}, targetTexture);
    };
    const auto checkView = [&](const std::string& name) {
        Capture("Map-Above-" + name);
        EXPECT_TRUE(IsMostly(At(0.02f, -0.38f), RED)) << name;
        EXPECT_TRUE(IsMostly(At(-0.8f, 0.8f), GREEN) && IsMostly(At(0.8f, 0.8f), GREEN)) << name;
    };
    Begin();
    drawAbove(nullptr);
    checkView("Screen");
    const HandlePtr<HGrTexture> texture(GrTextureCreateRenderTarget({SIZE, SIZE}, 0));
    drawAbove(texture.get());
    SetFlatView();
    Begin();
    const HandlePtr<HGrMaterial> material = MakeMaterial(texture.get());
    const HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 50, material.get()));
    Draw({quad.get()});
    checkView("Texture");

    DrawFrame(eye, target, 0);
    Capture("Map-Here-Again");
    size_t changed = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        changed += !Near(pixels[i], originalPixels[i]);
    EXPECT_LT(changed, pixels.size() / 50);
}

TEST_F(MapScene, GrassSwaysInTheWind) {
    constexpr u32 groundCover[] = {940'051, 940'052};
    const auto countChangedPixels = [&](const std::string& name) {
        const Vec3 eye = {-250, -420, -170}, target = {-200, -300, -120};
        MapLoad(FileIdToName(WORLD_MAP));
        DrawUntilLoaded(eye, target, name);
        const std::vector<u32> before = pixels;
        DrawFrame(eye, target, 1.5f);
        Capture("Map-" + name + "-Later");
        size_t changed = 0;
        for (size_t i = pixels.size() / 2; i < pixels.size(); ++i)              // below the horizon
            changed += !Near(pixels[i], before[i]);
        return changed;
    };
    EXPECT_GT(countChangedPixels("Grass"), pixels.size() / 100);
    MapRelease();
    ModelFlushCaches();
    // White placeholders replace the missing models. They don't sway.
    for (u32 id : groundCover)
        FileArchiveDelete(archive.get(), id);
    EXPECT_LT(countChangedPixels("Cards"), pixels.size() / 1000);
    EXPECT_GT(std::ranges::count_if(pixels, [](u32 pixel) { return Near(pixel, 0xFFFFFFFF); }), 100);
}

// Parts of the world are white until their files arrive.
TEST_F(MapScene, MissingPartsAppearWhenTheirFilesArrive) {
    struct FileGroup { const char* name; u32 firstId, endId; f32 minDifference; };
    constexpr FileGroup groups[] = {
        {"Ground", 911'500, 911'505, 0.3f}, {"Props", 940'041, 940'046, 0.08f}, {"Cover", 940'051, 940'053, 0.08f}};
    const Vec3 eye = {-250, -620, -290}, target = {-100, 180, -100};
    const auto getDifference = [&](const std::vector<u32>& other) {
        u32 count = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            count += !Near(pixels[i], other[i]);
        return f32(count) / f32(pixels.size());
    };
    MapLoad(FileIdToName(WORLD_MAP));
    DrawUntilLoaded(eye, target, "Whole");
    const std::vector<u32> completePixels = pixels;
    for (const FileGroup& group : groups) {
        MapRelease();
        ModelFlushCaches();
        std::vector<DelayedFile> files;
        for (u32 id = group.firstId; id < group.endId; ++id)
            files.emplace_back(id);
        MapLoad(FileIdToName(WORLD_MAP));
        DrawUntilLoaded(eye, target, std::string("Late-") + group.name + "-Before");
        EXPECT_GT(getDifference(completePixels), group.minDifference) << group.name;
        for (const DelayedFile& file : files)
            file.Arrive();
        u32 remainingTries = 20;                  // the ground is rebuilt over several frames
        do
            DrawUntilLoaded(eye, target, std::string("Late-") + group.name);
        while (getDifference(completePixels) > 0.05f && --remainingTries);     // clouds and grass still move
        EXPECT_TRUE(remainingTries) << group.name;
    }
}

TEST_F(MapScene, GrassIsGreenAtLowestShaderLevel) {
    GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 0);
    GrDevValidate(nullptr);
    MapLoad(FileIdToName(WORLD_MAP));
    DrawUntilLoaded({-250, -420, -170}, {-200, -300, -120}, "Grass-Level0");
    EXPECT_EQ(std::ranges::count_if(pixels, [](u32 pixel) { return Near(pixel, 0); }), 0);
}

TEST_F(MapScene, WaterIsVisibleAtLowestShaderLevel) {
    GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 0);
    GrDevValidate(nullptr);
    MapLoad(FileIdToName(LANDING_MAP));
    DrawUntilLoaded({-1000, 600, -400}, {-1100, 600, -70}, "Water-Level0");
    const auto soilPixels = std::ranges::count_if(pixels, [](u32 pixel) { return IsMostly(pixel, RED); });
    EXPECT_LT(soilPixels, pixels.size() / 10);
}

// Maps of type 3 or later store the light of the ground at half its brightness, and double it when they are drawn.
TEST_P(MapSceneOnBothDrivers, GroundIsEquallyBrightInOldAndNewMapTypes) {
    std::vector<f32> brightness;                  // of the meadow
    for (u32 type : {1, 3}) {
        ReplaceMap(WorldWriteOfType(type));
        MapLoad(FileIdToName(WORLD_MAP));
        DrawUntilLoaded({-250, -420, -170}, {-200, -300, -120}, "Type" + std::to_string(type));
        f32 sum = 0;
        for (size_t i = pixels.size() / 2; i < pixels.size(); ++i)
            sum += f32(pixels[i] >> GREEN & 0xFF);
        brightness.push_back(sum / f32(pixels.size() / 2));
    }
    EXPECT_NEAR(brightness[0], brightness[1], 10);              // doubled light can exceed white
}

TEST_F(MapScene, UnderwaterPlantsAreVisibleThroughWater) {
    MapLoad(FileIdToName(LANDING_MAP));
    const auto countGreenPixels = [&](const std::string& name) {
        DrawUntilLoaded({-780, -380, -130}, {-860, -420, -40}, name);
        return std::ranges::count_if(pixels, [](u32 pixel) { return (pixel >> GREEN & 0xFF) > (pixel & 0xFF) + 16; });
    };
    const auto underWaterCount = countGreenPixels("Weeds");
    for (auto& [position, cluster] : MapGetCurrent()->zones->clusters) {
        cluster.usesGroundLight = false;          // makes LightClusters build the materials again
        for (ZnCluster::Part& part : cluster.parts)
            part.isUnderWater = false;
    }
    EXPECT_GT(countGreenPixels("Weeds-Above"), underWaterCount + 1000);
}

TEST_F(MapScene, DrawsDebugOverlays) {
    MapLoad(FileIdToName(WORLD_MAP));
    const auto drawDisplay = [&](const std::string& name) {
        DrawFrame({0, -620, -490}, {0, 180, -140}, 0);
        Capture("Map-Developer-" + name);
        return pixels;
    };
    DrawUntilLoaded({0, -620, -490}, {0, 180, -140}, "Developer");
    const std::vector<u32> plain = drawDisplay("Plain");
    for (u32 step = 1; step <= 6; ++step) {
        MapCyclePropDisplayMode();
        drawDisplay("Props" + std::to_string(step));
        size_t changed = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            changed += !Near(pixels[i], plain[i]);
        const bool isPlain = changed < pixels.size() / 20;
        EXPECT_TRUE(step < 5 || isPlain == (step == 6)) << step;
    }
    MapSetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY, 1);
    drawDisplay("Visibility");
    MapSetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY, 0);
    EXPECT_TRUE(Near(At(-0.98f, -0.98f), 0x102828)) << "the area outside the map on the chart";
    EXPECT_GT(At(0.3f, -0.6f) >> 8 & 0xFF, 0xA0u) << "a visible square";
}

TEST_F(MapScene, PracticeMapIsWalkable) {
    MapLoad(FileIdToName(WORLD_MAP));
    EXPECT_TRUE(MapIsPathDataInSync());
    EXPECT_EQ(MapQueryAltitudeValue({0, 0}, 850), WORLD_GROUND);
    EXPECT_TRUE(MapIsWalkable({0, 0}));
    EXPECT_FALSE(MapIsWalkable({0, 180})) << "the well";
    MapPoint corners[10];
    EXPECT_EQ(MapFindPath({0, 0}, {100, -1500}, 5000, corners), 1u);
    EXPECT_GT(MapFindPath({0, 0}, {0, 400}, 5000, corners), 1u);
    EXPECT_NEAR(MapGetWalkDistance({0, 0}, {0, 400}, 1000), 415, 10);
}

TEST_F(MapScene, PropsOfPracticeMapsBlockCharacters) {
    for (u32 id : {WORLD_MAP, TOWN_MAP, CAMP_MAP, HALL_MAP}) {
        MapLoad(FileIdToName(id));
        EXPECT_TRUE(MapIsPathDataInSync()) << id;
        u32 walkableCount = 0;
        for (const Prop& prop : MapGetCurrent()->props->list)
            walkableCount += MapIsWalkable({prop.position.x, prop.position.y});
        EXPECT_EQ(walkableCount, 0u) << id;
    }
}

// In all directions, the path ends at cliffs or deep water.
TEST_F(MapScene, EdgesOfPracticeMapsAreUnreachable) {
    constexpr f32 edge = 2900;
    for (u32 id : {WORLD_MAP, LANDING_MAP}) {
        MapLoad(FileIdToName(id));
        for (f32 angle = 0; angle < 6.3f; angle += 0.1f)
            for (const MapPoint& goal : {MapPoint{edge * std::cos(angle), edge * std::sin(angle)},
                                         MapPoint{edge * std::cos(angle), angle < 3.15f ? edge : -edge}}) {
                MapPoint corners[10];
                const u32 count = MapFindPath({0, 0}, goal, 20'000, corners);
                ASSERT_GT(count, 0u);
                const MapPoint& end = corners[count - 1];
                EXPECT_LT(std::max(std::fabs(end.x), std::fabs(end.y)), 2750) << id << ": " << goal.x << "," << goal.y;
            }
    }
}

// In first person, objects closer than the near plane aren't drawn. A camera in front of a cliff must not look through
// it.
TEST_F(MapScene, CliffsOfPracticeMapsAreNeverCutByNearPlane) {
    constexpr f32 eyeLevel = 67, nearPlane = 48'000.f / 1024, halfWidth = 48, halfHeight = 27, outside = 2900;
    for (u32 id : {WORLD_MAP, LANDING_MAP}) {
        MapLoad(FileIdToName(id));
        u32 positionCount = 0, cutCount = 0;
        for (f32 coordinate = -outside; coordinate < outside; coordinate += 50)
            for (const Vec2& goal :
                 {Vec2{coordinate, outside}, {coordinate, -outside}, {outside, coordinate}, {-outside, coordinate}}) {
                MapPoint corners[10];
                const u32 count = MapFindPath({0, 0}, {goal.x, goal.y}, 20'000, corners);
                ASSERT_GT(count, 0u);
                const Vec2 position = corners[count - 1].Flat();
                const f32 lowestVisible = MapGetTerrainAltitude(position) - eyeLevel + halfHeight;
                bool isCut = false;
                for (f32 yaw = 0; yaw < 6.3f; yaw += 0.2f) {
                    const Vec2 ahead = {std::cos(yaw), std::sin(yaw)}, right = {ahead.y, -ahead.x};
                    for (f32 side : {-halfWidth, 0.f, halfWidth})
                        isCut |= MapGetTerrainAltitude(position + ahead * nearPlane + right * side) < lowestVisible;
                }
                ++positionCount;
                cutCount += isCut;
            }
        EXPECT_EQ(cutCount, 0u) << id << ": of " << positionCount;
    }
}

// Objects are opaque as soon as they enter the view, even if the player approached them backwards, or if they were
// transparent when last visible.
TEST_F(MapScene, ObjectsEnteringViewAreOpaque) {
    MapLoad(FileIdToName(WORLD_MAP));
    constexpr Vec3 eye = {-300, 0, -500}, offset = {0, 100, 0};
    DrawUntilLoaded(eye, eye + offset, "Back");
    const MapRecord& map = *MapGetCurrent();
    const auto forEachObject = [&](auto visit) {
        for (Prop& prop : map.props->list)
            visit(prop, map.props->pass);
        for (ZnLevel& level : map.zones->levels)
            for (auto& [position, cell] : level.cells)
                for (ZnPlant& plant : cell.plants)
                    visit(plant, map.zones->pass);
    };
    forEachObject([](auto& object, u32 pass) { object.alpha = object.pass == pass ? 1 : 0.2f; });
    DrawFrame(eye, eye - offset, 0.05f);
    u32 visibleCount = 0, transparentCount = 0;
    forEachObject([&](auto& object, u32 pass) {
        visibleCount += object.pass == pass;
        transparentCount += object.pass == pass && object.alpha < 1;
    });
    EXPECT_GT(visibleCount, 100u);
    EXPECT_EQ(transparentCount, 0u);
}

TEST_F(MapScene, GreatHallOccludesObjectsBehindIt) {
    constexpr Vec3 eye = {-110, 350, -190}, target = {-110, 450, -180};
    const auto countDraws = [&] {
        for (u32 frame = 0; frame < 3; ++frame)
            DrawFrame(eye, target, 0);
        Capture("Map-Hall");
        return GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME);
    };
    MapLoad(FileIdToName(HALL_MAP));
    DrawUntilLoaded(eye, target, "Hall");
    const u32 occludedDraws = countDraws();
    const std::vector<u32> occludedPixels = pixels;
    MapGetCurrent()->occluders = std::make_unique<Occluders>();
    EXPECT_GT(countDraws(), occludedDraws + 5);
    EXPECT_EQ(pixels, occludedPixels);
}

// When a house fades because it hides the player, everything behind it must be visible.
TEST_F(MapScene, FadedHouseOccludesNothing) {
    constexpr Vec3 eye = {-110, 350, -190}, behind = {-110, 1500, -190};
    const auto countDraws = [&] {
        for (u32 frame = 0; frame < 30; ++frame)
            DrawFrame(eye, behind, 0.1f);
        Capture("Map-HallSeenThrough");
        return GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME);
    };
    MapLoad(FileIdToName(HALL_MAP));
    DrawUntilLoaded(eye, behind, "HallSeenThrough");
    const u32 drawCalls = countDraws();
    MapGetCurrent()->occluders = std::make_unique<Occluders>();
    EXPECT_EQ(countDraws(), drawCalls);
}

// Some trees are next to the cell that they belong to, which can be outside the view.
TEST_F(MapScene, TreesInFrontOfCameraAreDrawn) {
    constexpr u32 level = 4, sides = 8;
    constexpr f32 width = 1536, distance = 150;
    MapLoad(FileIdToName(WORLD_MAP));
    DrawFrame({0, 0, -500}, {0, 100, -500}, 0);
    const Zones& zones = *MapGetCurrent()->zones;
    u32 viewCount = 0, missingCount = 0;
    for (const auto& [cellPosition, cell] : zones.levels[level].cells)
        for (const ZnPlant& tree : cell.plants) {
            const Vec3& position = tree.position;
            if (std::floor(position.x / width) == f32(cellPosition.first) &&
                std::floor(position.y / width) == f32(cellPosition.second))
                continue;
            for (u32 side = 0; side < sides; ++side) {
                const f32 angle = TURN * f32(side) / sides;
                SetCamera(position + Vec3{distance * std::cos(angle), distance * std::sin(angle), -100},
                          position - Vec3{0, 0, 100}, 0);
                std::vector<HGrModel> models;
                MapDraw(models, nullptr, 0);
                ++viewCount;
                missingCount += tree.pass != zones.pass;
            }
        }
    EXPECT_GT(viewCount, 0u);
    EXPECT_EQ(missingCount, 0u) << "of " << viewCount;
}

TEST_F(MapScene, GroundIsVisibleFromOutsideMap) {
    MapLoad(u"(null)");
    const f32 half = MapGetRect().right;
    const auto countVisibleSquares = [&](const Vec2& eye) {
        for (u32 frame = 0; frame < 2; ++frame)   // everything is visible in the first frame of a map
            DrawFrame({eye.x, eye.y, -400}, {0, 0, -100}, 0.1f);
        const MapVisibilityBits bits = MapGetVisibilityBits(0, 0);
        u32 count = 0;
        for (s32 i = 0; i < 32 * 32; ++i)
            count += bits.Test(i % 32, i / 32);
        return count;
    };
    for (f32 distance : {half - 1, half, half + 400})
        for (f32 offset : {0.f, distance}) {
            const u32 expectedCount = countVisibleSquares({-distance, -offset});
            EXPECT_GT(expectedCount, 400u);
            for (const Vec2& eye :
                 {Vec2{distance, -offset}, {distance, offset}, {-offset, distance}, {offset, -distance}})
                EXPECT_NEAR(countVisibleSquares(eye), expectedCount, 20) << eye.x << "," << eye.y;
        }
}

TEST_F(MapScene, SoundsBelowGroundStayMuffled) {
    PropTable* table = PropTableCreate(PropInteractive);
    PropSetThreadTable(table);
    TimeSetSimulated(1000, 1);
    TimeUseSimulatedClock();
    ASSERT_TRUE(MapLoad(FileIdToName(WORLD_MAP)));
    SndDevSetLoopback(true);
    SndSetDeviceChoice(SND_OUTPUT_HARDWARE);
    SndSetHardwareAccel(true);
    SndSetQualityLevel(4);
    SndInit(1);
    SndSetEaxEnabled(true);
    constexpr Vec3 ear{10, 20, -1000}, underground{10, 20, 2000};
    SndSetListener(ear, {0, 1, 0});
    const CSndCategory category;
    SndOcclusion sounds[40];
    s32 maxOcclusion = -10000;
    for (u32 ms = 0; ms < 8000; ms += 40) {
        TimeAdvanceSimulated(40);
        SndUpdate();
        for (SndOcclusion& sound : sounds)
            maxOcclusion = std::max(maxOcclusion, SndOcclude(sound, underground, category).occlusion);
    }
    EXPECT_LT(maxOcclusion, -600);
    SndShutdown();
    SndResetOptions();
    SndSetDeviceChoice(SND_OUTPUT_AUTO);
    SndDevSetLoopback(false);
    MapRelease();
    TimeUseRealClock();
    PropSetThreadTable(nullptr);
    PropTableDestroy(table);
}

TEST_F(MapScene, FireworksLightUpNightSky) {
    constexpr u32 SPARK = 940'033;                // the texture of the sun
    MapLoad(FileIdToName(WORLD_MAP));
    const FileStreamName spark = FileIdToName(SPARK);
    const auto countBrightPixels = [&](const char* name, u32 frames) {
        while (frames--)
            DrawFrame({0, 600, -200}, {0, 0, -600}, 0.1f);
        Capture(std::string("Map-Fireworks-") + name);
        return std::ranges::count_if(pixels,
                                     [](u32 pixel) { return (pixel >> 8 & 0xFF) > 110 || (pixel >> 16 & 0xFF) > 110; });
    };
    RandomSeed(1, 2);
    MapEnvStartFireworks({{spark, spark, spark}, nullptr, nullptr, 0});
    const auto nightCount = countBrightPixels("Night", 1);
    EXPECT_GT(countBrightPixels("Bursts", 45), nightCount + 300);
    MapEnvStopFireworks();
    EXPECT_GT(countBrightPixels("Day", 1), nightCount + SIZE * SIZE / 2);
}

TEST_F(MapScene, CorruptConvertedMapIsConvertedAgain) {
    MapLoad(FileIdToName(WORLD_MAP));
    DrawUntilLoaded({0, -620, -290}, {0, 180, -140}, "Ready");
    const std::vector<u32> originalPixels = pixels;
    // Returns the distance to the wall of the first hut, from a point next to it.
    const auto getDistanceToWall = [] {
        const Vec3 hut = {WORLD_HUTS[0].x, WORLD_HUTS[0].y, WORLD_GROUND - 50};
        f32 fraction = 1;
        MapTestLineOfSight(hut + Vec3{300, 0, 0}, hut, SIGHT_CAMERA, &fraction);
        return 300 * fraction;
    };
    const f32 wallDistance = getDistanceToWall();
    EXPECT_NEAR(wallDistance, 140, 20) << "a camera stays out of houses";
    MapRelease();

    WriteMap(CONVERTED, {1, 2, 3});
    MapLoad(FileIdToName(WORLD_MAP));
    EXPECT_TRUE(MapIsPathDataInSync());
    DrawUntilLoaded({0, -620, -290}, {0, 180, -140}, "Converted-Again");
    u32 changed = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        changed += !Near(pixels[i] & 0xFFFFFF, originalPixels[i] & 0xFFFFFF);
    EXPECT_LT(changed, pixels.size() / 50) << "only the clouds have moved";
    EXPECT_NEAR(getDistanceToWall(), wallDistance, 1);
}

TEST_P(MapSceneOnBothDrivers, WaterReflectsSky) {
    ReplaceMap(WorldWriteFlooded(125));
    MapLoad(FileIdToName(WORLD_MAP));
    DrawUntilLoaded({0, -620, -290}, {0, 180, -140}, "Water");
    EXPECT_NEAR(MapGetWaterHeight(), -125, 4);
    const auto getBlue = [&](f32 x, f32 y) { return int(At(x, y) & 0xFF); };
    EXPECT_GT(getBlue(-0.13f, -0.29f), getBlue(-0.8f, -0.5f) + 12) << "the reflections of the sky and of a tree";
    EXPECT_GT(getBlue(0, -0.47f), getBlue(0, -0.6f) + 40) << "surf";
}

// Far from the centre of the map, near the border of an environment whose water has a larger pattern.
TEST_F(MapScene, WaterPatternDoesNotMoveWhileItsScaleChanges) {
    GrTransIdentity(GR_TRANS_VIEW);
    WaterSurface water;
    EnvSettings settings;
    constexpr Vec3 eye = {15'000, -9'000, -100};
    const auto getPatternPosition = [&](const Vec3& point, f32 scale) {
        settings.water.patternScale = settings.water.detailScale = scale;
        water.Update(settings, eye, 0, {0, 0, 1}, {1, 0});
        std::vector<HGrModel> models;
        water.CollectModels(models);
        return GrModelGet(models.at(0))->texTransforms.at(0).TransformPoint(point);
    };
    for (const Vec3& point : {eye, eye + Vec3{100, 0, 0}}) {
        Vec3 previous = getPatternPosition(point, 4);
        for (f32 scale = 4; scale <= 5; scale += 0.1f) {
            const Vec3 current = getPatternPosition(point, scale), change = current - previous;
            EXPECT_LT(std::hypot(std::remainder(change.x, 1.f), std::remainder(change.y, 1.f)), 0.01f) << scale;
            previous = current;
        }
    }
}

TEST_P(MapSceneOnBothDrivers, WaterWithoutRipplesShowsWaveTextures) {
    constexpr u32 frames = 64;                    // during the three seconds in which the 32 textures are shown
    const Vec3 eye = {0, -620, -290}, target = {0, 180, -140};
    ReplaceMap(WorldWriteFlooded(125, true));
    MapLoad(FileIdToName(WORLD_MAP));
    // No time passes until everything has loaded, so that the waves are the same in each run. Models can't fade in
    // during that time, so drawing has to wait for their textures.
    ModelForceImmediateMaterials(true);
    DrawUntilLoaded(eye, target, "Waves", 0);
    ModelForceImmediateMaterials(false);
    std::vector<u32> previousPixels = pixels;
    u32 changes = 0;
    for (u32 i = 0; i < frames; ++i) {
        DrawFrame(eye, target, 3.0f / frames);
        Capture("Map-Waves-" + std::to_string(i / 8));
        const size_t firstNearby = pixels.size() * 3 / 4;       // the water near the camera
        size_t changedPixels = 0;
        for (size_t k = firstNearby; k < pixels.size(); ++k)
            changedPixels += !Near(pixels[k], previousPixels[k]);
        changes += changedPixels > firstNearby / 30;            // reflected clouds change fewer pixels
        previousPixels = pixels;
    }
    EXPECT_NEAR(changes, 32, 1);
}

TEST_F(MapScene, OverlaysAreDrawnOnGround) {
    MapLoad(u"(null)");
    // The camera looks down. Larger x values are on the left, and larger y values at the bottom.
    const auto draw = [&](const char* name) {
        DrawFrame({0, 1, -600}, {0, 0, -100}, 0.1f);
        Capture(std::string("Map-Overlay-") + name);
    };
    const HandlePtr<HGrTexture> texture = MakeTexture(2, 1, {0xFFFF0000, 0xFF0000FF});
    const HGrTexture textures[] = {texture.get()};
    HandlePtr<HMapOverlay> disc(MapOverlayCreate(textures, 100));
    MapOverlaySetPosition(disc.get(), {100, 0, 0}, {1, 0});
    const HandlePtr<HMapOverlay> strip(MapOverlayCreateRect({-200, -40, -100, 40}, textures));
    MapOverlaySetPosition(strip.get(), {0, 0, 0}, {1, 0});
    draw("Both");
    EXPECT_TRUE(IsMostly(At(-0.5f, 0), BLUE));
    EXPECT_TRUE(IsMostly(At(-0.05f, 0), RED));
    EXPECT_TRUE(IsMostly(At(0.55f, 0), RED));
    EXPECT_TRUE(IsMostly(At(0.35f, 0), BLUE));
    EXPECT_TRUE(Near(At(0.95f, 0), At(0, 0.8f))) << "bare ground";
    MapOverlayHide(strip.get());
    MapOverlaySetPosition(disc.get(), {100, 0, 0}, {0, 1});
    draw("Turned");
    EXPECT_TRUE(IsMostly(At(-0.3f, 0.2f), RED));
    EXPECT_TRUE(IsMostly(At(-0.3f, -0.2f), BLUE));
    EXPECT_TRUE(Near(At(0.35f, 0), At(0, 0.8f)));
    disc.reset();
}

TEST_F(MapScene, CharacterShadowsPointAwayFromSun) {
    constexpr u32 SAPLING = 940'054;
    constexpr f32 degree = 0.01745329f;
    constexpr Vec3 position = {0, 0, 0};
    for (f32 angle : {50, 130}) {
        MapLoad(u"(null)");
        MapGetCurrent()->env->defaultEnv.settings.light.sunAngle = angle * degree;
        IAgentView::CShadow::Init();
        {
            const HandlePtr<HModel> model(ModelCreate(FileIdToName(SAPLING), position, MODEL_SHOW_AT_ONCE));
            IAgentView::CShadow shadow(model.get(), position, true);
            for (u32 frame = 0; frame < 40; ++frame) {          // until its file is loaded
                DrawFrame({0, 1, -400}, {0, 0, -100}, 0.1f);
                shadow.Update(model.get(), position, 0, 0.1f, 1, 0);
                WaitForThreads();
            }
            DrawFrame({0, 1, -400}, {0, 0, -100}, 0.1f);
            Capture("Map-Shadow-" + std::to_string(int(angle)));
        }
        IAgentView::CShadow::Shutdown();
        const auto getBrightness = [&](f32 x) { return int(At(x, 0) >> GREEN & 0xFF); };
        const int left = getBrightness(0.2f), right = getBrightness(-0.2f);
        EXPECT_GT(std::abs(left - right), 20);
        EXPECT_EQ(left < right, angle > 90);
    }
}

TEST_F(MapScene, HazeCoversGrass) {
    MapLoad(FileIdToName(WORLD_MAP));
    const auto countGreenPixels = [&](const std::string& name) {
        DrawUntilLoaded({-250, -420, -1500}, {-250, -419, 0}, name);
        return std::ranges::count_if(pixels, [](u32 pixel) { return IsMostly(pixel, GREEN); });
    };
    EXPECT_GT(countGreenPixels("Clear"), pixels.size() / 2);
    GrDevSetHaze(nullptr, -700, -100);
    EXPECT_LT(countGreenPixels("Mist"), pixels.size() / 20) << "only the tops of trees are visible";
}

TEST_F(MapScene, MissingAndCorruptMapsLoadAsEmptyPlain) {
    const Rect emptyPlainRect{-3072, -3072, 3072, 3072};
    for (const std::u16string& name : std::vector<std::u16string>{u"(null)", u"no such map",
                                                                  FileIdToName(123'456).text}) {
        EXPECT_TRUE(MapLoad(name.c_str()));
        EXPECT_EQ(MapGetRect(), emptyPlainRect);
        EXPECT_GT(DrawFrame({0, 0, -300}, {300, 0, -100}, 0.1f), 0u);
    }
    MapLoad(FileIdToName(WORLD_MAP));               // converts the map
    const std::vector<u8> originals[] = {ReadMap(RECEIVED), ReadMap(CONVERTED)};
    WriteMap(RECEIVED, {});
    for (MapStream stream : {CONVERTED, RECEIVED})
        for (size_t i = 0; i < 50; ++i) {
            std::vector<u8> map = originals[stream];
            if (i % 2)
                map.resize(map.size() * i / 50);
            else
                map[i * 7919 % map.size()] ^= u8(0x80 + i);
            WriteMap(CONVERTED, {});
            WriteMap(stream, map);
            EXPECT_TRUE(MapLoad(FileIdToName(WORLD_MAP)));
            DrawFrame({0, -620, -290}, {0, 180, -140}, 0.1f);
        }
}

// The client computes from the stripped map that the bridge is walkable.
TEST_F(MapScene, BridgeIsWalkable) {
    constexpr Vec2 bridge = LANDING_BRIDGE;
    constexpr f32 HEIGHT = BRIDGE_HEIGHT;
    MapLoad(FileIdToName(LANDING_MAP));
    const Vec3 eye = {bridge.x, bridge.y - 320, -330}, target = {bridge.x, bridge.y, -120};
    DrawUntilLoaded(eye, target, "BridgeBare");            // until it is loaded

    MapPoint corners[10];
    ASSERT_EQ(MapFindPath({0, bridge.y}, {bridge.x, bridge.y, 1}, 5000, corners), 2u)
        << "to the end of the bridge, then to its centre";
    EXPECT_NEAR(corners[0].x, bridge.x + BRIDGE_HALF_LENGTH, 2);
    EXPECT_EQ(corners[0].plane, 1u);

    struct { f32 x; f32 height; } slope[] = {{-140, 5.6f}, {-100, 27.8f}, {0, HEIGHT}, {100, 27.8f}, {140, 5.6f}};
    for (f32 radius : {0, 5})
        for (const auto& sample : slope) {
            f32 z = 0;
            EXPECT_TRUE(MapQueryAltitude({bridge.x + sample.x, bridge.y, 1}, radius, z)) << sample.x;
            EXPECT_NEAR(z, WORLD_GROUND - sample.height, 1.5f) << sample.x << ", with radius " << radius;
        }

    Vec3 point;
    u32 plane = 0;
    ASSERT_TRUE(MapPickPoint(eye, Vec3Normalize(target - eye), point, plane));
    EXPECT_EQ(plane, 1u);
    EXPECT_NEAR(point.z, WORLD_GROUND - HEIGHT, 1);

    // Overlays below characters are drawn on the deck of the bridge, and move with them.
    const HandlePtr<HGrTexture> texture = MakeTexture(2, 1, {0xFFFF0000, 0xFF0000FF});
    const HGrTexture textures[] = {texture.get()};
    const HandlePtr<HMapOverlay> disc(MapOverlayCreate(textures, 30));
    for (f32 x : {-5, 0}) {
        MapOverlaySetPosition(disc.get(), {point.x + x, point.y, plane}, {1, 0});
        DrawFrame(eye, target, 0.02f);
        Capture("Map-Bridge");
        EXPECT_TRUE(IsMostly(At(-0.03f, 0), RED)) << x;
        EXPECT_TRUE(IsMostly(At(0.03f, 0), BLUE)) << x;
    }
}

TEST_F(MapScene, WetShoreReflectsSunset) {
    MapLoad(FileIdToName(LANDING_MAP));
    const Vec3 eye = {-610, -90, -150}, target = {-690, -100, -76};
    DrawUntilLoaded(eye, target, "WetShore");
    const auto drawShore = [&](u32 detail, f32 strength) {
        MapGetCurrent()->terrain->texturing.shine.strength = strength;
        for (u32 value : {detail ? 0u : 1u, detail}) {          // two changes, so that the ground is always rebuilt
            MapSetDetailSetting(MAP_DETAIL_TERRAIN, value);
            MapApplyTerrainPrefs();
        }
        DrawUntilLoaded(eye, target, "WetShore" + std::to_string(detail) + (strength ? "" : "Dry"));
        return Color32::FromArgb(At(0.075f, 0.52f));
    };
    for (u32 detail : {0, 2, 4}) {
        const Color32 wet = drawShore(detail, 0.5f), dry = drawShore(detail, 0);
        EXPECT_GT(wet.r - dry.r, 40) << detail;
        EXPECT_GT(wet.r - dry.r, wet.b - dry.b + 15) << detail;
    }
    MapSetDetailSetting(MAP_DETAIL_TERRAIN, 2);
}

TEST_F(MapScene, GrassIsDrawnInFrontOfLake) {
    MapLoad(FileIdToName(LANDING_MAP));
    DrawUntilLoaded({-1130, -200, -190}, {-1500, -260, -30}, "LakeGrass");
    const auto isBlossom = [](u32 pixel) { return s32(pixel >> RED & 0xFF) > s32(pixel & 0xFF) + 60; };
    EXPECT_GT(std::ranges::count_if(pixels, isBlossom), 25);
}

// Trees fade if they hide the player.
TEST_F(MapScene, TreesFadeEvenIfTheirFileArrivesLater) {
    constexpr u32 FIR = 940'041;
    const DelayedFile missingFile(FIR);
    MapLoad(FileIdToName(WORLD_MAP));
    DrawFrame({0, 0, -500}, {0, 100, -500}, 0.1f);
    const ZnPlant* tree = nullptr;
    for (const auto& [cellPosition, cell] : MapGetCurrent()->zones->levels[3].cells)
        for (const ZnPlant& plant : cell.plants)
            tree = &plant;
    ASSERT_TRUE(tree);
    const Vec3 treeCentre = tree->position + Vec3{0, 0, -300};
    const auto getAlphaAfterDelay = [&] {
        for (u32 frame = 0; frame < 25; ++frame) {
            DrawFrame(treeCentre - Vec3{0, 300, 0}, treeCentre + Vec3{0, 300, 0}, 0.1f);
            WaitForThreads();
        }
        return tree->alpha;
    };
    EXPECT_EQ(getAlphaAfterDelay(), 1);
    missingFile.Arrive();
    EXPECT_LT(getAlphaAfterDelay(), 0.5f);
}

// Plants of the finest levels never fade. On the practice map, all of them are too short to hide the player.
TEST_F(MapScene, OnlyShortPlantsNeverFade) {
    constexpr f32 kneeHeight = 40;
    MapLoad(FileIdToName(WORLD_MAP));
    DrawFrame({0, 0, -500}, {0, 100, -500}, 0.1f);
    Zones& zones = *MapGetCurrent()->zones;
    EXPECT_FALSE(zones.levels[1].cells.empty());
    for (const auto& [position, cell] : zones.levels[1].cells)
        for (const ZnPlant& plant : cell.plants)
            EXPECT_LT(zones.GetModelInfo(plant.layer->models[plant.modelIndex].name).radius * plant.scale, kneeHeight);
}

TEST_F(MapScene, SurfIsResizedWhenItsTextureArrives) {
    constexpr u32 FOAM = 940'038;
    MapLoad(FileIdToName(LANDING_MAP));
    const auto getSurfRadius = [&] {              // of the surf around the small island
        DrawFrame({0, 0, -200}, {-100, 0, -200}, 0.1f);
        std::vector<HGrModel> models;
        MapGetCurrent()->shore->CollectModels(MapGetRect(), models);
        f32 smallest = 1e9f;
        for (const HGrModel model : models)
            for (u32 part = 0; part < GrModelGet(model)->parts.size(); ++part)
                smallest = std::min(smallest, GrModelGet(model)->GetPartBounds(part).radius);
        return smallest;
    };
    const f32 expectedRadius = getSurfRadius();
    const DelayedFile missingFile(FOAM);
    MapLoad(FileIdToName(LANDING_MAP));
    EXPECT_GT(getSurfRadius(), expectedRadius + 20);
    missingFile.Arrive();
    EXPECT_FLOAT_EQ(getSurfRadius(), expectedRadius);
}

TEST_P(MapSceneOnBothDrivers, DrawsSunsetOverLake) {
    constexpr u32 fog = 0xC89468;
    MapLoad(FileIdToName(LANDING_MAP));
    DrawUntilLoaded({-500, 100, -190}, {-600, 120, -190}, "Landing");
    EXPECT_TRUE(Near(At(0.4f, 0.1f), fog)) << "the sky above the horizon";
    EXPECT_LT(At(0.4f, 0) >> RED, fog >> RED) << "the opposite shore";
    u32 brightest = 0;
    for (f32 x = -0.4f; x < -0.2f; x += 0.01f)
        brightest = std::max(brightest, At(x, -0.29f) >> RED);
    EXPECT_TRUE(GetParam() == GR_DRIVER_DX8 || brightest > 0x70) << "the reflection of the sun";
    EXPECT_LT(At(0.05f, -0.29f) >> RED, 0x6Cu) << "the water next to the reflection of the sun";
    DrawUntilLoaded({-1000, 600, -400}, {-1100, 600, -70}, "LandingWater");
    EXPECT_TRUE(IsMostly(At(0, 0), BLUE)) << "the water, seen from above";
}
