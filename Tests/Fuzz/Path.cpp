/*
 * Corrupts path data before or after its expansion, imports the result, and runs route, walk and
 * walkability queries on it. The downloaded sample is written and expanded once; an input changes
 * one of the two forms, or is imported as it is.
 */
#include "Engine/Map/MapData.h"
#include "Engine/Map/PrInt.h"
#include "Practice/Ground.h"
#include "Tests/Fuzz/Fuzz.h"

// The walkable areas of a map: as they are downloaded, and as the client expands them with the outlines of obstacles.

static constexpr Rect RECT = {-1536, -1536, 1536, 1536};

static TArray<u8> Expand(Bytes downloaded) {
    static MapRecord map;
    MsProgress progress;
    // The first call builds the map and later ones reuse it, since inputs change the paths and not
    // the terrain.
    if (!map.terrain) {
        map.params = {RECT, 0};
        map.props = PropsCreate(RECT);
        map.zones = ZnCreate(RECT);
        map.collision = std::make_unique<Collision>();
        auto& wall = map.collision->outlines.emplace_back();
        // A closed outline that repeats its first corner. It runs from y = -1600, beyond the
        // border at -1536, to y = 1000. With intact data, a route from x = -400 to x = 400 has to
        // use the gap between 1000 and 1536, where (0, 1200) lies.
        for (const Vec2& corner : {Vec2{-100, -1600}, {100, -1600}, {100, 1000}, {-100, 1000}, {-100, -1600}})
            wall.push_back({corner, 0});
        TArray<u8> terrain;
        const GroundFile flatGround{.rect = RECT, .height = [](const Vec2&) { return 0.f; }};
        ASSERT(TrnDataBloat(RECT, GroundWrite(flatGround), progress, terrain));
        map.terrain = TrnImport(RECT, 0, terrain, {}, progress);
    }
    TArray<u8> out;
    // A failed expansion gives an empty array and not a partial one.
    if (!PathBloat(map, downloaded, progress, out))
        out.Clear();
    return out;
}

static void UsePaths(Bytes data) {
    MsProgress progress;
    const PathPtr paths = PathImport({}, data, progress);
    if (!paths)
        return;
    MapPoint corners[32];
    PathFindRoute(*paths, {-400, 0, 0}, {400, 0, 0}, 10'000, corners);
    PathWalk(*paths, {-400, 0, 0}, {1, 0}, 900, false, corners);
    PathIsWalkable(*paths, RECT, {0, 1200, 0});
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const TArray<u8> downloaded = GroundWritePaths({{-1400, 0}, {1400, 0}}),
                            expanded = Expand(downloaded);
    ASSERT(!expanded.IsEmpty());
    return FuzzOneOf({[](Bytes changes) { UsePaths(FuzzCorrupt(expanded, changes)); },
                      [](Bytes changes) { UsePaths(Expand(FuzzCorrupt(downloaded, changes))); }, UsePaths},
                     data, size);
}
