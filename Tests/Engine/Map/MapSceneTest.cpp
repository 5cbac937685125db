#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Riff.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvShadow.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Map/Map.h"
#include "Engine/Map/MapDebug.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Map/MapOverlay.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Map/MapWater.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Map/StApi.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlLoad.h"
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

// The practice map out of an archive, drawn on a small window.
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

    void LookFrom(const Vec3& eye, const Vec3& target, f32 seconds) {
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
        LookFrom(eye, target, seconds);
        MapRenderReflection({}, seconds);
        std::vector<HGrModel> models;
        const GrColor fog = MapDraw(models, nullptr, seconds);
        Begin(fog);
        GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
        return u32(models.size());
    }
    void Show(const Vec3& eye, const Vec3& target, const std::string& name) {
        u32 count = 0, same = 0;
        for (u32 i = 0; i < 5000 && same < 50; ++i) {        // until all textures have come from the disk
            const u32 now = DrawFrame(eye, target, 0.02f);
            same = now == count ? same + 1 : 0;
            count = now;
            WaitForThreads();
        }
        Capture("Map-" + name);
    }

    // Redder, greener or bluer than the other two channels
    static bool Is(u32 color, u32 shift) {
        const u32 channel = color >> shift & 0xFF;
        return channel > (color >> (shift + 8) % 24 & 0xFF) && channel > (color >> (shift + 16) % 24 & 0xFF);
    }
    void Store(u8 stream, const std::vector<u8>& map) {
        const HandlePtr<HFile> file(FileOpenInArchive(archive.get(), WORLD_MAP, stream, ExeFileWrite));
        ASSERT_TRUE(file);
        FileWrite(file.get(), map.data(), u32(map.size()));
    }

    static constexpr u32 RED = 16, GREEN = 8, BLUE = 0;
    TestFolder folder;
    HandlePtr<HArchive> archive;
};

class MapSceneOnBoth : public MapScene, public testing::WithParamInterface<GrDriver> {
    GrDriver Driver() const override { return GetParam(); }
};
GR_ON_BOTH_DRIVERS(MapSceneOnBoth);

} // namespace

TEST_P(MapSceneOnBoth, ThePracticeMapIsDrawn) {
    ASSERT_TRUE(MapLoad(FileIdToName(WORLD_MAP)));
    EXPECT_EQ(MapGetRect(), (Rect{-3072, -3072, 3072, 3072}));
    Show({0, -620, -290}, {0, 180, -140}, "Green");
    EXPECT_TRUE(Is(At(0, 0.6f), BLUE)) << "the sky";
    EXPECT_TRUE(Is(At(0.4f, -0.8f), GREEN)) << "the ground";
    EXPECT_TRUE(Is(At(-0.13f, 0.24f), RED)) << "a roof";
    Show({0, -620, -190}, {-700, -620, -550}, "Sky");
    EXPECT_TRUE(Is(At(0, 0.62f), RED)) << "the sun";
}

TEST_F(MapScene, IsDrawnFromSomewhereElseToo) {
    MapLoad(FileIdToName(WORLD_MAP));
    const Vec3 eye = {0, -620, -290}, target = {0, 180, -140};
    Show(eye, target, "Here");
    const std::vector<u32> here = pixels;
    // From above, on the screen and in a texture: the well among the grass
    const auto drawAbove = [](HGrTexture into) {
        MapRenderAlternateView({0, 1, -900}, {0, 0, -100}, {0, 0, -1}, into);
    };
    const auto check = [&](const std::string& name) {
        Capture("Map-Above-" + name);
        EXPECT_TRUE(Is(At(0.02f, -0.38f), RED)) << name;
        EXPECT_TRUE(Is(At(-0.8f, 0.8f), GREEN) && Is(At(0.8f, 0.8f), GREEN)) << name;
    };
    Begin();
    drawAbove(nullptr);
    check("Screen");
    const HandlePtr<HGrTexture> picture(GrTextureCreateRenderTarget({SIZE, SIZE}, 0));
    drawAbove(picture.get());
    SetFlatView();
    Begin();
    const HandlePtr<HGrMaterial> material = MakeMaterial(picture.get());
    const HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 50, material.get()));
    Draw({quad.get()});
    check("Texture");

    DrawFrame(eye, target, 0);
    Capture("Map-Here-Again");
    size_t others = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        others += !Near(pixels[i], here[i]);
    EXPECT_LT(others, pixels.size() / 50);
}

TEST_F(MapScene, GrassSwaysInTheWind) {
    constexpr u32 groundCover[] = {940'051, 940'052};
    const auto changes = [&](const std::string& name) {
        const Vec3 eye = {-250, -420, -170}, target = {-200, -300, -120};
        MapLoad(FileIdToName(WORLD_MAP));
        Show(eye, target, name);
        const std::vector<u32> before = pixels;
        DrawFrame(eye, target, 1.5f);
        Capture("Map-" + name + "-Later");
        size_t changed = 0;
        for (size_t i = pixels.size() / 2; i < pixels.size(); ++i)              // below the horizon
            changed += !Near(pixels[i], before[i]);
        return changed;
    };
    EXPECT_GT(changes("Grass"), pixels.size() / 100);
    MapRelease();
    ModelFlushCaches();
    // White cards stand in for what is missing, and stand still.
    for (u32 id : groundCover)
        FileWrite(HandlePtr<HFile>(FileOpenInArchive(archive.get(), id, 2, ExeFileWrite)).get(), "none", 4);
    EXPECT_LT(changes("Cards"), pixels.size() / 1000);
    EXPECT_GT(std::ranges::count_if(pixels, [](u32 pixel) { return Near(pixel, 0xFFFFFFFF); }), 100);
}

// A white world, until its files have come
TEST_F(MapScene, WhatComesAfterTheMapIsShown) {
    struct Kind { const char* name; u32 first, end; f32 least; };
    constexpr Kind kinds[] = {
        {"Ground", 911'500, 911'505, 0.3f}, {"Props", 940'041, 940'046, 0.08f}, {"Cover", 940'051, 940'053, 0.08f}};
    const Vec3 eye = {-250, -620, -290}, target = {-100, 180, -100};
    const auto differences = [&](const std::vector<u32>& other) {
        u32 count = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            count += !Near(pixels[i], other[i]);
        return f32(count) / f32(pixels.size());
    };
    MapLoad(FileIdToName(WORLD_MAP));
    Show(eye, target, "Whole");
    const std::vector<u32> whole = pixels;
    for (const Kind& kind : kinds) {
        MapRelease();
        ModelFlushCaches();
        std::vector<DelayedFile> files;
        for (u32 id = kind.first; id < kind.end; ++id)
            files.emplace_back(id);
        MapLoad(FileIdToName(WORLD_MAP));
        Show(eye, target, std::string("Late-") + kind.name + "-Before");
        EXPECT_GT(differences(whole), kind.least) << kind.name;
        for (const DelayedFile& file : files)
            file.Arrive();
        u32 looks = 20;
        do                                        // the ground takes its time
            Show(eye, target, std::string("Late-") + kind.name);
        while (differences(whole) > 0.05f && --looks);          // clouds drift and grass sways
        EXPECT_TRUE(looks) << kind.name;
    }
}

TEST_F(MapScene, GrassIsGreenAtTheLowestShaderLevel) {
    GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 0);
    GrDevValidate(nullptr);
    MapLoad(FileIdToName(WORLD_MAP));
    Show({-250, -420, -170}, {-200, -300, -120}, "Grass-Level0");
    EXPECT_EQ(std::ranges::count_if(pixels, [](u32 pixel) { return Near(pixel, 0); }), 0);
}

TEST_F(MapScene, WaterIsThereAtTheLowestShaderLevel) {
    GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 0);
    GrDevValidate(nullptr);
    MapLoad(FileIdToName(LANDING_MAP));
    Show({-1000, 600, -400}, {-1100, 600, -70}, "Water-Level0");
    const auto soil = std::ranges::count_if(pixels, [](u32 pixel) { return Is(pixel, RED); });
    EXPECT_LT(soil, pixels.size() / 10);
}

// Half the light, taken twice
TEST_P(MapSceneOnBoth, AMapOfALaterTypeIsAsBright) {
    std::vector<f32> brightness;                  // of the meadow
    for (u32 type : {1, 3}) {
        Store(1, WorldWriteOfType(type));
        MapLoad(FileIdToName(WORLD_MAP));
        Show({-250, -420, -170}, {-200, -300, -120}, "Type" + std::to_string(type));
        f32 sum = 0;
        for (size_t i = pixels.size() / 2; i < pixels.size(); ++i)
            sum += f32(pixels[i] >> GREEN & 0xFF);
        brightness.push_back(sum / f32(pixels.size() / 2));
    }
    EXPECT_NEAR(brightness[0], brightness[1], 10);              // the latter can surpass white
}

TEST_F(MapScene, WeedsAreSeenThroughTheWater) {
    MapLoad(FileIdToName(LANDING_MAP));
    const auto countGreen = [&](const std::string& name) {
        Show({-780, -380, -130}, {-860, -420, -40}, name);
        return std::ranges::count_if(pixels, [](u32 pixel) { return (pixel >> GREEN & 0xFF) > (pixel & 0xFF) + 16; });
    };
    const auto below = countGreen("Weeds");
    for (auto& [place, cluster] : MapGetCurrent()->zones->clusters) {
        cluster.isLit = false;                    // so that their materials are made again
        for (ZnCluster::Part& part : cluster.parts)
            part.isUnderWater = false;
    }
    EXPECT_GT(countGreen("Weeds-Above"), below + 1000);
}

TEST_F(MapScene, DevelopersSeeWhatItIsMadeOf) {
    MapLoad(FileIdToName(WORLD_MAP));
    const auto look = [&](const std::string& name) {
        DrawFrame({0, -620, -490}, {0, 180, -140}, 0);
        Capture("Map-Developer-" + name);
        return pixels;
    };
    Show({0, -620, -490}, {0, 180, -140}, "Developer");
    const std::vector<u32> plain = look("Plain");
    for (u32 step = 1; step <= 6; ++step) {
        MapCyclePropDisplayMode();
        look("Props" + std::to_string(step));
        size_t changed = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            changed += !Near(pixels[i], plain[i]);
        const bool isPlain = changed < pixels.size() / 20;
        EXPECT_TRUE(step < 5 || isPlain == (step == 6)) << step;
    }
    MapSetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY, 1);
    look("Visibility");
    MapSetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY, 0);
    EXPECT_TRUE(Near(At(-0.98f, -0.98f), 0x102828)) << "beyond the map on the chart";
    EXPECT_GT(At(0.3f, -0.6f) >> 8 & 0xFF, 0xA0u) << "a square that is seen";
}

TEST_F(MapScene, ThePracticeMapCanBeWalked) {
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

TEST_F(MapScene, NobodyWalksThroughWhatStandsOnThePracticeMaps) {
    for (u32 id : {WORLD_MAP, TOWN_MAP, CAMP_MAP, HALL_MAP}) {
        MapLoad(FileIdToName(id));
        EXPECT_TRUE(MapIsPathDataInSync()) << id;
        u32 open = 0;
        for (const Prop& prop : MapGetCurrent()->props->list)
            open += MapIsWalkable({prop.position.x, prop.position.y});
        EXPECT_EQ(open, 0u) << id;
    }
}

// Wherever one runs, there are cliffs or deep water before it.
TEST_F(MapScene, NobodyReachesTheEdgeOfThePracticeMaps) {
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

// In first person, what is nearer than the near plane isn't drawn. Whoever stands before a cliff must not look through
// it.
TEST_F(MapScene, TheCliffsOfThePracticeMapsAreNeverNearerThanTheEyeSees) {
    constexpr f32 eyeLevel = 67, nearPlane = 48'000.f / 1024, halfWidth = 48, halfHeight = 27, beyond = 2900;
    for (u32 id : {WORLD_MAP, LANDING_MAP}) {
        MapLoad(FileIdToName(id));
        u32 places = 0, cut = 0;
        for (f32 along = -beyond; along < beyond; along += 50)
            for (const Vec2& goal : {Vec2{along, beyond}, {along, -beyond}, {beyond, along}, {-beyond, along}}) {
                MapPoint corners[10];
                const u32 count = MapFindPath({0, 0}, {goal.x, goal.y}, 20'000, corners);
                ASSERT_GT(count, 0u);
                const Vec2 at = corners[count - 1].Flat();
                const f32 lowest = MapGetTerrainAltitude(at) - eyeLevel + halfHeight;
                bool isCut = false;
                for (f32 yaw = 0; yaw < 6.3f; yaw += 0.2f) {
                    const Vec2 ahead = {std::cos(yaw), std::sin(yaw)}, right = {ahead.y, -ahead.x};
                    for (f32 side : {-halfWidth, 0.f, halfWidth})
                        isCut |= MapGetTerrainAltitude(at + ahead * nearPlane + right * side) < lowest;
                }
                ++places;
                cut += isCut;
            }
        EXPECT_EQ(cut, 0u) << id << ": of " << places;
    }
}

// What one ran up to with one's back to it, and what had faded before one
TEST_F(MapScene, WhatComesIntoViewIsThereAtOnce) {
    MapLoad(FileIdToName(WORLD_MAP));
    constexpr Vec3 eye = {-300, 0, -500}, way = {0, 100, 0};
    Show(eye, eye + way, "Back");
    const MapRecord& map = *MapGetCurrent();
    const auto forEach = [&](auto visit) {
        for (Prop& prop : map.props->list)
            visit(prop, map.props->pass);
        for (ZnLevel& level : map.zones->levels)
            for (auto& [place, cell] : level.cells)
                for (ZnPlant& plant : cell.plants)
                    visit(plant, map.zones->pass);
    };
    forEach([](auto& thing, u32 pass) { thing.alpha = thing.pass == pass ? 1 : 0.2f; });
    DrawFrame(eye, eye - way, 0.05f);
    u32 seen = 0, faint = 0;
    forEach([&](auto& thing, u32 pass) {
        seen += thing.pass == pass;
        faint += thing.pass == pass && thing.alpha < 1;
    });
    EXPECT_GT(seen, 100u);
    EXPECT_EQ(faint, 0u);
}

TEST_F(MapScene, TheGreatHallHidesWhatLiesBehindIt) {
    constexpr Vec3 eye = {-110, 350, -190}, target = {-110, 450, -180};
    const auto countDraws = [&] {
        for (u32 frame = 0; frame < 3; ++frame)
            DrawFrame(eye, target, 0);
        Capture("Map-Hall");
        return GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME);
    };
    MapLoad(FileIdToName(HALL_MAP));
    Show(eye, target, "Hall");
    const u32 few = countDraws();
    const std::vector<u32> seen = pixels;
    MapGetCurrent()->occluders = std::make_unique<Occluders>();
    EXPECT_GT(countDraws(), few + 5);
    EXPECT_EQ(pixels, seen);
}

// Who is watched from the other side of it is seen, and so are all around him.
TEST_F(MapScene, AHouseThatIsSeenThroughHidesNothing) {
    constexpr Vec3 eye = {-110, 350, -190}, behind = {-110, 1500, -190};
    const auto countDraws = [&] {
        for (u32 frame = 0; frame < 30; ++frame)
            DrawFrame(eye, behind, 0.1f);
        Capture("Map-HallSeenThrough");
        return GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME);
    };
    MapLoad(FileIdToName(HALL_MAP));
    Show(eye, behind, "HallSeenThrough");
    const u32 seen = countDraws();
    MapGetCurrent()->occluders = std::make_unique<Occluders>();
    EXPECT_EQ(countDraws(), seen);
}

// Some stand beside the cell that they belong to, which may lie beside the picture.
TEST_F(MapScene, NoTreeVanishesBeforeOnesEyes) {
    constexpr u32 level = 4, sides = 8;
    constexpr f32 width = 1536, away = 150;
    MapLoad(FileIdToName(WORLD_MAP));
    DrawFrame({0, 0, -500}, {0, 100, -500}, 0);
    const Zones& zones = *MapGetCurrent()->zones;
    u32 looks = 0, unseen = 0;
    for (const auto& [place, cell] : zones.levels[level].cells)
        for (const ZnPlant& tree : cell.plants) {
            const Vec3& at = tree.position;
            if (std::floor(at.x / width) == f32(place.first) && std::floor(at.y / width) == f32(place.second))
                continue;
            for (u32 side = 0; side < sides; ++side) {
                const f32 angle = TURN * f32(side) / sides;
                LookFrom(at + Vec3{away * std::cos(angle), away * std::sin(angle), -100}, at - Vec3{0, 0, 100}, 0);
                std::vector<HGrModel> models;
                MapDraw(models, nullptr, 0);
                ++looks;
                unseen += tree.pass != zones.pass;
            }
        }
    EXPECT_GT(looks, 0u);
    EXPECT_EQ(unseen, 0u) << "of " << looks;
}

TEST_F(MapScene, TheLandIsSeenFromBeyondItsEdges) {
    MapLoad(u"(null)");
    const f32 half = MapGetRect().right;
    const auto countSeen = [&](const Vec2& eye) {
        for (u32 frame = 0; frame < 2; ++frame)   // the first one of a map shows everything
            DrawFrame({eye.x, eye.y, -400}, {0, 0, -100}, 0.1f);
        const MapVisibilityBits bits = MapGetVisibilityBits(0, 0);
        u32 count = 0;
        for (s32 i = 0; i < 32 * 32; ++i)
            count += bits.Test(i % 32, i / 32);
        return count;
    };
    for (f32 away : {half - 1, half, half + 400})
        for (f32 along : {0.f, away}) {
            const u32 seen = countSeen({-away, -along});
            EXPECT_GT(seen, 400u);
            for (const Vec2& eye : {Vec2{away, -along}, {away, along}, {-along, away}, {along, -away}})
                EXPECT_NEAR(countSeen(eye), seen, 20) << eye.x << "," << eye.y;
        }
}

TEST_F(MapScene, ManySoundsBehindTheGroundStayMuffled) {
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
    constexpr Vec3 ear{10, 20, -1000}, under{10, 20, 2000};
    SndSetListener(ear, {0, 1, 0});
    const CSndCategory category;
    SndOcclusion sounds[40];
    s32 loudest = -10000;
    for (u32 ms = 0; ms < 8000; ms += 40) {
        TimeAdvanceSimulated(40);
        SndUpdate();
        for (SndOcclusion& sound : sounds)
            loudest = std::max(loudest, SndOcclude(sound, under, category).occlusion);
    }
    EXPECT_LT(loudest, -600);
    SndShutdown();
    SndResetOptions();
    SndSetDeviceChoice(SND_OUTPUT_AUTO);
    SndDevSetLoopback(false);
    MapRelease();
    TimeUseRealClock();
    PropSetThreadTable(nullptr);
    PropTableDestroy(table);
}

TEST_F(MapScene, FireworksBurstInANightSky) {
    constexpr u32 SPARK = 940'033;                // the sun's picture
    MapLoad(FileIdToName(WORLD_MAP));
    const FileStreamName spark = FileIdToName(SPARK);
    const auto brightPixels = [&](const char* name, u32 frames) {
        while (frames--)
            DrawFrame({0, 600, -200}, {0, 0, -600}, 0.1f);
        Capture(std::string("Map-Fireworks-") + name);
        return std::ranges::count_if(pixels,
                                     [](u32 pixel) { return (pixel >> 8 & 0xFF) > 110 || (pixel >> 16 & 0xFF) > 110; });
    };
    RandomSeed(1, 2);
    MapEnvStartFireworks({{spark, spark, spark}, nullptr, nullptr, 0});
    const auto night = brightPixels("Night", 1);
    EXPECT_GT(brightPixels("Bursts", 45), night + 300);
    MapEnvStopFireworks();
    EXPECT_GT(brightPixels("Day", 1), night + SIZE * SIZE / 2);
}

TEST_F(MapScene, AShippedMapIsMadeReadyFirst) {
    MapLoad(FileIdToName(WORLD_MAP));
    Show({0, -620, -290}, {0, 180, -140}, "Ready");
    const std::vector<u32> ready = pixels;
    const auto toTheWall = [] {                   // of the first hut, on the way from beside it to its middle
        const Vec3 hut = {WORLD_HUTS[0].x, WORLD_HUTS[0].y, WORLD_GROUND - 50};
        f32 fraction = 1;
        MapTestLineOfSight(hut + Vec3{300, 0, 0}, hut, SIGHT_CAMERA, &fraction);
        return 300 * fraction;
    };
    const f32 wall = toTheWall();
    EXPECT_NEAR(wall, 140, 20) << "a camera stays out of houses";
    MapRelease();

    Store(0, WorldWriteShipped());
    Store(1, {1, 2, 3});
    MapLoad(FileIdToName(WORLD_MAP));
    EXPECT_TRUE(MapIsPathDataInSync());
    Show({0, -620, -290}, {0, 180, -140}, "Shipped");
    u32 others = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        others += !Near(pixels[i] & 0xFFFFFF, ready[i] & 0xFFFFFF);
    EXPECT_LT(others, pixels.size() / 50) << "the clouds have moved on, nothing else";
    EXPECT_NEAR(toTheWall(), wall, 1);
}

TEST_P(MapSceneOnBoth, WaterMirrorsWhatStandsInIt) {
    Store(1, WorldWriteFlooded(125));
    MapLoad(FileIdToName(WORLD_MAP));
    Show({0, -620, -290}, {0, 180, -140}, "Water");
    EXPECT_NEAR(MapGetWaterHeight(), -125, 4);
    const auto blue = [&](f32 x, f32 y) { return int(At(x, y) & 0xFF); };
    EXPECT_GT(blue(-0.13f, -0.29f), blue(-0.8f, -0.5f) + 12) << "the sky in the water, and a tree before it";
    EXPECT_GT(blue(0, -0.47f), blue(0, -0.6f) + 40) << "surf";
}

// Far from the map's middle, where one environment passes into another whose water has a larger pattern
TEST_F(MapScene, WaterStaysWhereItIsWhileItsPatternGrows) {
    GrTransIdentity(GR_TRANS_VIEW);
    WaterSurface water;
    EnvSettings settings;
    constexpr Vec3 eye = {15'000, -9'000, -100};
    const auto patternAt = [&](const Vec3& point, f32 scale) {
        settings.water.patternScale = settings.water.detailScale = scale;
        water.Update(settings, eye, 0, {0, 0, 1}, {1, 0});
        std::vector<HGrModel> models;
        water.CollectModels(models);
        return GrModelGet(models.at(0))->texTransforms.at(0).TransformPoint(point);
    };
    for (const Vec3& point : {eye, eye + Vec3{100, 0, 0}}) {
        Vec3 before = patternAt(point, 4);
        for (f32 scale = 4; scale <= 5; scale += 0.1f) {
            const Vec3 now = patternAt(point, scale), way = now - before;
            EXPECT_LT(std::hypot(std::remainder(way.x, 1.f), std::remainder(way.y, 1.f)), 0.01f) << scale;
            before = now;
        }
    }
}

TEST_P(MapSceneOnBoth, StillWaterShowsPaintedWaves) {
    constexpr u32 frames = 64;                    // in the three seconds that the 32 pictures take
    const Vec3 eye = {0, -620, -290}, target = {0, 180, -140};
    Store(1, WorldWriteFlooded(125, true));
    MapLoad(FileIdToName(WORLD_MAP));
    Show(eye, target, "Waves");
    std::vector<u32> last = pixels;
    u32 changes = 0;
    for (u32 i = 0; i < frames; ++i) {
        DrawFrame(eye, target, 3.0f / frames);
        Capture("Map-Waves-" + std::to_string(i / 8));
        const size_t nearby = pixels.size() * 3 / 4;
        size_t others = 0;
        for (size_t k = nearby; k < pixels.size(); ++k)
            others += !Near(pixels[k], last[k]);
        changes += others > nearby / 30;          // mirrored clouds change less
        last = pixels;
    }
    EXPECT_NEAR(changes, 32, 1);
}

TEST_F(MapScene, OverlaysLieOnTheGround) {
    MapLoad(u"(null)");
    // Seen from above: larger x lies to the left, larger y below
    const auto look = [&](const char* name) {
        DrawFrame({0, 1, -600}, {0, 0, -100}, 0.1f);
        Capture(std::string("Map-Overlay-") + name);
    };
    const HandlePtr<HGrTexture> texture = MakeTexture(2, 1, {0xFFFF0000, 0xFF0000FF});
    const HGrTexture textures[] = {texture.get()};
    HandlePtr<HMapOverlay> disc(MapOverlayCreate(textures, 100));
    MapOverlaySetPosition(disc.get(), {100, 0, 0}, {1, 0});
    const HandlePtr<HMapOverlay> strip(MapOverlayCreateRect({-200, -40, -100, 40}, textures));
    MapOverlaySetPosition(strip.get(), {0, 0, 0}, {1, 0});
    look("Both");
    EXPECT_TRUE(Is(At(-0.5f, 0), BLUE));
    EXPECT_TRUE(Is(At(-0.05f, 0), RED));
    EXPECT_TRUE(Is(At(0.55f, 0), RED));
    EXPECT_TRUE(Is(At(0.35f, 0), BLUE));
    EXPECT_TRUE(Near(At(0.95f, 0), At(0, 0.8f))) << "bare ground";
    MapOverlayHide(strip.get());
    MapOverlaySetPosition(disc.get(), {100, 0, 0}, {0, 1});
    look("Turned");
    EXPECT_TRUE(Is(At(-0.3f, 0.2f), RED));
    EXPECT_TRUE(Is(At(-0.3f, -0.2f), BLUE));
    EXPECT_TRUE(Near(At(0.35f, 0), At(0, 0.8f)));
    disc.reset();
}

TEST_F(MapScene, AFiguresShadowFallsAwayFromTheSun) {
    constexpr u32 SAPLING = 940'054;
    constexpr f32 degree = 0.01745329f;
    constexpr Vec3 place = {0, 0, 0};
    for (f32 angle : {50, 130}) {
        MapLoad(u"(null)");
        MapGetCurrent()->env->defaultEnv.settings.light.sunAngle = angle * degree;
        IAgentView::CShadow::Init();
        {
            const HandlePtr<HModel> figure(ModelCreate(FileIdToName(SAPLING), place, MODEL_SHOW_AT_ONCE));
            IAgentView::CShadow shadow(figure.get(), place, true);
            for (u32 frame = 0; frame < 40; ++frame) {          // until its file has come
                DrawFrame({0, 1, -400}, {0, 0, -100}, 0.1f);
                shadow.Update(figure.get(), place, 0, 0.1f, 1, 0);
                WaitForThreads();
            }
            DrawFrame({0, 1, -400}, {0, 0, -100}, 0.1f);
            Capture("Map-Shadow-" + std::to_string(int(angle)));
        }
        IAgentView::CShadow::Shutdown();
        const auto light = [&](f32 x) { return int(At(x, 0) >> GREEN & 0xFF); };
        const int left = light(0.2f), right = light(-0.2f);
        EXPECT_GT(std::abs(left - right), 20);
        EXPECT_EQ(left < right, angle > 90);
    }
}

TEST_F(MapScene, MistLiesOverTheGrassToo) {
    MapLoad(FileIdToName(WORLD_MAP));
    const auto countGreen = [&](const std::string& name) {
        Show({-250, -420, -1500}, {-250, -419, 0}, name);
        return std::ranges::count_if(pixels, [](u32 pixel) { return Is(pixel, GREEN); });
    };
    EXPECT_GT(countGreen("Clear"), pixels.size() / 2);
    GrDevSetHaze(nullptr, -700, -100);
    EXPECT_LT(countGreen("Mist"), pixels.size() / 20) << "only the tops of trees";
}

TEST_F(MapScene, AMissingOrDamagedMapIsAnEmptyPlain) {
    const Rect plain{-3072, -3072, 3072, 3072};
    for (const std::u16string& name : std::vector<std::u16string>{u"(null)", u"no such map",
                                                                  FileIdToName(123'456).text}) {
        EXPECT_TRUE(MapLoad(name.c_str()));
        EXPECT_EQ(MapGetRect(), plain);
        EXPECT_GT(DrawFrame({0, 0, -300}, {300, 0, -100}, 0.1f), 0u);
    }
    std::vector<ContentFile> files;
    ContentAddWorld(files);
    for (const ContentFile& good : files) {         // as it is shipped, and as the client has prepared it
        if (good.ids[0] != WORLD_MAP)
            continue;
        for (size_t i = 0; i < 50; ++i) {
            std::vector<u8> map = good.bytes;
            if (i % 2)
                map.resize(map.size() * i / 50);
            else
                map[i * 7919 % map.size()] ^= u8(0x80 + i);
            Store(1, {});
            Store(good.stream, map);
            EXPECT_TRUE(MapLoad(FileIdToName(WORLD_MAP)));
            DrawFrame({0, -620, -290}, {0, 180, -140}, 0.1f);
        }
    }
}

// From the shipped landing the client works out that one can walk over its bridge.
TEST_F(MapScene, OneWalksOverABridge) {
    constexpr Vec2 place = LANDING_BRIDGE;
    constexpr f32 HEIGHT = BRIDGE_HEIGHT;
    MapLoad(FileIdToName(LANDING_MAP));
    const Vec3 eye = {place.x, place.y - 320, -330}, target = {place.x, place.y, -120};
    Show(eye, target, "BridgeBare");                       // until it is loaded

    MapPoint way[10];
    ASSERT_EQ(MapFindPath({0, place.y}, {place.x, place.y, 1}, 5000, way), 2u)
        << "over its end, then to the middle";
    EXPECT_NEAR(way[0].x, place.x + BRIDGE_HALF_LENGTH, 2);
    EXPECT_EQ(way[0].plane, 1u);

    struct { f32 x; f32 height; } slope[] = {{-140, 5.6f}, {-100, 27.8f}, {0, HEIGHT}, {100, 27.8f}, {140, 5.6f}};
    for (f32 radius : {0, 5})
        for (const auto& at : slope) {
            f32 z = 0;
            EXPECT_TRUE(MapQueryAltitude({place.x + at.x, place.y, 1}, radius, z)) << at.x;
            EXPECT_NEAR(z, WORLD_GROUND - at.height, 1.5f) << at.x << ", under feet that are " << radius << " wide";
        }

    Vec3 point;
    u32 plane = 0;
    ASSERT_TRUE(MapPickPoint(eye, Vec3Normalize(target - eye), point, plane));
    EXPECT_EQ(plane, 1u);
    EXPECT_NEAR(point.z, WORLD_GROUND - HEIGHT, 1);

    // What lies at somebody's feet lies on the deck, also while they go on.
    const HandlePtr<HGrTexture> texture = MakeTexture(2, 1, {0xFFFF0000, 0xFF0000FF});
    const HGrTexture textures[] = {texture.get()};
    const HandlePtr<HMapOverlay> disc(MapOverlayCreate(textures, 30));
    for (f32 x : {-5, 0}) {
        MapOverlaySetPosition(disc.get(), {point.x + x, point.y, plane}, {1, 0});
        DrawFrame(eye, target, 0.02f);
        Capture("Map-Bridge");
        EXPECT_TRUE(Is(At(-0.03f, 0), RED)) << x;
        EXPECT_TRUE(Is(At(0.03f, 0), BLUE)) << x;
    }
}

TEST_F(MapScene, TheWetShoreMirrorsTheSunset) {
    MapLoad(FileIdToName(LANDING_MAP));
    const Vec3 eye = {-610, -90, -150}, target = {-690, -100, -76};
    Show(eye, target, "WetShore");
    const auto look = [&](u32 detail, f32 strength) {
        MapGetCurrent()->terrain->texturing.shine.strength = strength;
        for (u32 value : {detail ? 0u : 1u, detail}) {          // makes all of it again
            MapSetDetailSetting(MAP_DETAIL_TERRAIN, value);
            MapApplyTerrainPrefs();
        }
        Show(eye, target, "WetShore" + std::to_string(detail) + (strength ? "" : "Dry"));
        return Color32::FromArgb(At(0.075f, 0.52f));
    };
    for (u32 detail : {0, 2, 4}) {
        const Color32 wet = look(detail, 0.5f), dry = look(detail, 0);
        EXPECT_GT(wet.r - dry.r, 40) << detail;
        EXPECT_GT(wet.r - dry.r, wet.b - dry.b + 15) << detail;
    }
    MapSetDetailSetting(MAP_DETAIL_TERRAIN, 2);
}

TEST_F(MapScene, GrassStandsBeforeTheLake) {
    MapLoad(FileIdToName(LANDING_MAP));
    Show({-1130, -200, -190}, {-1500, -260, -30}, "LakeGrass");
    const auto isBlossom = [](u32 pixel) { return s32(pixel >> RED & 0xFF) > s32(pixel & 0xFF) + 60; };
    EXPECT_GT(std::ranges::count_if(pixels, isBlossom), 25);
}

// What hides the player becomes see-through.
TEST_F(MapScene, ATreeThatComesLateFadesToo) {
    constexpr u32 FIR = 940'041;
    const DelayedFile late(FIR);
    MapLoad(FileIdToName(WORLD_MAP));
    DrawFrame({0, 0, -500}, {0, 100, -500}, 0.1f);
    const ZnPlant* tree = nullptr;
    for (const auto& [place, cell] : MapGetCurrent()->zones->levels[3].cells)
        for (const ZnPlant& plant : cell.plants)
            tree = &plant;
    ASSERT_TRUE(tree);
    const Vec3 at = tree->position + Vec3{0, 0, -300};
    const auto alphaAfterAWhile = [&] {
        for (u32 frame = 0; frame < 25; ++frame) {
            DrawFrame(at - Vec3{0, 300, 0}, at + Vec3{0, 300, 0}, 0.1f);
            WaitForThreads();
        }
        return tree->alpha;
    };
    EXPECT_EQ(alphaAfterAWhile(), 1);
    late.Arrive();
    EXPECT_LT(alphaAfterAWhile(), 0.5f);
}

// Plants of the finer grids stay as they are: on the practice map only those that nobody stands behind.
TEST_F(MapScene, NothingThatHidesThePlayerStaysInTheWay) {
    constexpr f32 kneeHigh = 40;
    MapLoad(FileIdToName(WORLD_MAP));
    DrawFrame({0, 0, -500}, {0, 100, -500}, 0.1f);
    Zones& zones = *MapGetCurrent()->zones;
    EXPECT_FALSE(zones.levels[1].cells.empty());
    for (const auto& [place, cell] : zones.levels[1].cells)
        for (const ZnPlant& plant : cell.plants)
            EXPECT_LT(zones.GetSingle(plant.layer->models[plant.model].name).radius * plant.scale, kneeHigh);
}

TEST_F(MapScene, SurfIsAsWideAsItsPictureAlsoWhenThatComesLate) {
    constexpr u32 FOAM = 940'038;
    MapLoad(FileIdToName(LANDING_MAP));
    const auto reach = [&] {                      // of the islet's surf, which is around it
        DrawFrame({0, 0, -200}, {-100, 0, -200}, 0.1f);
        std::vector<HGrModel> models;
        MapGetCurrent()->shore->CollectModels(MapGetRect(), models);
        f32 smallest = 1e9f;
        for (const HGrModel model : models)
            for (u32 part = 0; part < GrModelGet(model)->parts.size(); ++part)
                smallest = std::min(smallest, GrModelGet(model)->GetPartBounds(part).radius);
        return smallest;
    };
    const f32 whole = reach();
    const DelayedFile late(FOAM);
    MapLoad(FileIdToName(LANDING_MAP));
    EXPECT_GT(reach(), whole + 20);
    late.Arrive();
    EXPECT_FLOAT_EQ(reach(), whole);
}

TEST_P(MapSceneOnBoth, TheSunSetsOverTheLake) {
    constexpr u32 fog = 0xC89468;
    MapLoad(FileIdToName(LANDING_MAP));
    Show({-500, 100, -190}, {-600, 120, -190}, "Landing");
    EXPECT_TRUE(Near(At(0.4f, 0.1f), fog)) << "the sky's foot";
    EXPECT_LT(At(0.4f, 0) >> RED, fog >> RED) << "the far shore";
    u32 brightest = 0;
    for (f32 x = -0.4f; x < -0.2f; x += 0.01f)
        brightest = std::max(brightest, At(x, -0.29f) >> RED);
    EXPECT_TRUE(GetParam() == GR_DRIVER_DX8 || brightest > 0x70) << "the sun in the water";
    EXPECT_LT(At(0.05f, -0.29f) >> RED, 0x6Cu) << "beside it";
    Show({-1000, 600, -400}, {-1100, 600, -70}, "LandingWater");
    EXPECT_TRUE(Is(At(0, 0), BLUE)) << "the water, seen from above";
}
