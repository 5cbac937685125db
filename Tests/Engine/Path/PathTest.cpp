/*
 * Tests the walkable area, walks and routes on small maps made of wall outlines, a bridge, height
 * functions and seeds. A test fills the fixture's inputs, calls `BuildPaths` and then queries
 * `paths`; changed inputs have no effect until the next build. Outlines accumulate between builds,
 * so loops that start over have to reset `collision` and `props`. Results are compared with fixed
 * corners, with geometric rules on random maps, or with `PathReference`, which reads the same
 * `bloated` data. The last test stands apart and sweeps a circle through a grid of obstacles.
 */
#include "Base/rtl/Random.h"
#include "Engine/Map/MapData.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Path/PathObstacle.h"
#include "Engine/Services/GridWalker.h"
#include "Practice/Ground.h"
#include "Tests/Engine/Path/PathReference.h"

#include <gtest/gtest.h>

namespace {

using Outline = std::vector<Vec2>;
using Corners = std::vector<MapPoint>;

// The first corner is repeated at the end, because an outline is closed only if it returns to its
// start. Counted from 0, side 1 is the right one and side 3 the left one, which `AddBridge` relies
// on.
Outline Box(f32 left, f32 bottom, f32 right, f32 top) {
    return {{left, bottom}, {right, bottom}, {right, top}, {left, top}, {left, bottom}};
}

// A level map of one chunk around 0, 0, unless a test sets other heights.
class PathTest : public testing::Test {
protected:
    static constexpr Rect RECT = {-1536, -1536, 1536, 1536};

    void AddWall(const Outline& outline) {
        auto& points = collision.outlines.emplace_back();
        for (const Vec2& p : outline)
            points.push_back({p, 0});
    }
    // `links` has a number for each side of the outline. Sides whose number isn't 0 lead to the other plane.
    void AddOutline(u32 plane, const Outline& outline, const std::vector<u16>& links, u16 otherPlane) {
        for (size_t i = 0; i < outline.size(); ++i) {
            const u16 link = i < links.size() ? links[i] : 0;
            // A point describes the side that starts at it. No side starts at the last point, so
            // it gets the end flag whatever its link is.
            const u32 flags = i + 1 == outline.size() ? u32(PROP_PATH_END) : link ? u32(PROP_PATH_LINK) : 0;
            props.points.push_back({{outline[i].x, outline[i].y, 0}, plane, flags, link, otherPlane});
        }
    }
    // Adds plane 1, which belongs to prop 7. Its second and fourth side lead to the ground.
    void AddBridge(const Outline& outline, const Vec2& seed) {
        // Both planes get the same outline with the same link numbers, and each names the other
        // plane as its target. For a `Box`, link 1 is the right side and link 2 the left one.
        AddOutline(0, outline, {0, 1, 0, 2}, 1);
        AddOutline(1, outline, {0, 1, 0, 2}, 0);
        // Without a seed, plane 1 would be valid but have no walkable area.
        props.points.push_back({{seed.x, seed.y, 0}, 1, PROP_PATH_SEED, 0, 0});
        props.planeProps = {0, 7};
    }

    // Computes and imports the walkable area. Returns false if the map is invalid.
    bool BuildPaths(u32 checksum = 0) {
        // The map gets copies of `props` and `collision`, so a test can add to them and build
        // again.
        MapRecord map;
        map.params = {RECT, 0};
        map.props = PropsCreate(RECT);
        map.props->pathData = props;
        map.zones = ZnCreate(RECT);
        map.collision = std::make_unique<Collision>(collision);
        TArray<u8> terrain;
        EXPECT_TRUE(TrnDataBloat(RECT, GroundWrite({RECT, height}), progress, terrain));
        map.terrain = TrnImport(RECT, 0, terrain, {}, progress);
        bloated.Clear();
        // After a failure here, `paths` still holds the result of the previous build.
        if (!PathBloat(map, GroundWritePaths(seeds, checksum), progress, bloated))
            return false;
        paths = PathImport({}, bloated, progress);
        return paths != nullptr;
    }

    bool IsWalkable(const Vec2& p, u32 plane = 0) { return PathLocate(*paths, {p.x, p.y, plane}); }
    Corners FindRoute(const MapPoint& from, const MapPoint& to, f32 lengthLimit = 1e5f, size_t maxCorners = 200) {
        // The size of the buffer limits the number of corners. The returned count then cuts off
        // the unused entries.
        Corners corners(maxCorners);
        corners.resize(PathFindRoute(*paths, from, to, lengthLimit, corners));
        return corners;
    }
    Corners Walk(const MapPoint& from, const Vec2& movement, bool isStraight) {
        Corners corners(200);
        corners.resize(PathWalk(*paths, from, Vec2Normalize(movement), Vec2Length(movement), isStraight, corners));
        return corners;
    }
    // Positions may differ by less than 1.5 units, but the planes and the number of corners must
    // be equal. A failure prints the actual corners.
    static testing::AssertionResult AreSimilar(const Corners& corners, const Corners& expected) {
        const auto isSimilar = [](const MapPoint& a, const MapPoint& b) {
            return Vec2Length(a.Flat() - b.Flat()) < 1.5f && a.plane == b.plane;
        };
        if (std::ranges::equal(corners, expected, isSimilar))
            return testing::AssertionSuccess();
        auto failure = testing::AssertionFailure();
        for (const MapPoint& p : corners)
            failure << "(" << p.x << ", " << p.y << ", " << p.plane << ") ";
        return failure;
    }

    // Heights grow downwards: -100 is dry ground, and large positive values are deep water.
    std::function<f32(const Vec2&)> height = [](const Vec2&) { return -100.0f; };
    // The walkable area spreads from these points. Ground that they can't reach isn't walkable,
    // even if nothing stands on it.
    std::vector<Vec2> seeds = {{-1400, -1400}};
    Collision    collision;
    PropPathData props;
    MsProgress   progress;
    TArray<u8>   bloated;
    PathPtr      paths;
};

} // namespace

TEST_F(PathTest, RoutesLeadAroundWalls) {
    AddWall(Box(-100, -100, 100, 300));
    AddWall({{400, 0}, {800, 0}});                // without thickness
    ASSERT_TRUE(BuildPaths());
    // The third route is not the shortest one: over the top it is about 361 + 200 + 320 = 881
    // units long, below the wall it would be about 674. Targets inside a wall still give a route,
    // but an invalid start gives none.
    const struct { const char* description; MapPoint from, to; Corners corners; } cases[] = {
        {"no wall in between", {-500, -500}, {500, -400}, {{500, -400}}},
        {"one corner", {-200, 100}, {-50, -150}, {{-100, -100}, {-50, -150}}},
        {"the side that servers choose", {-300, 0}, {300, 50}, {{-100, 300}, {100, 300}, {300, 50}}},
        {"around a thin wall", {450, -50}, {450, 50}, {{400, 0}, {450, 50}}},
        {"target just inside a wall: to the nearest point outside", {-300, 0}, {-70, 0}, {{-100, 0}}},
        {"target deep inside a wall: up to the wall", {-300, 100}, {0, 100}, {{-100, 100}}},
        {"start deep inside a wall", {0, 100}, {500, 500}, {}},
        {"plane doesn't exist", {-300, 0, 5}, {300, 0}, {}},
        {"not a number", {NAN, 0}, {300, 0}, {}},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(AreSimilar(FindRoute(c.from, c.to), c.corners)) << c.description;
    // With too little space, the first corners are kept and the target is missing.
    EXPECT_TRUE(AreSimilar(FindRoute({-300, 0}, {300, 50}, 1e5f, 2), {{-100, 300}, {100, 300}}))
        << "only two corners fit";
    // The first leg of either way around is already longer than 230 (about 276 or 290), while the
    // wall is 200 units straight ahead.
    EXPECT_TRUE(AreSimilar(FindRoute({-300, 90}, {300, 90}, 230), {{-100, 90}}))
        << "the route is too long, so it leads straight to the wall";
}

TEST_F(PathTest, CharactersStopOrSlideAtWalls) {
    // The first outline returns to its start and is a solid area. The second one is open: just two
    // sides that form a corner at 0, -700.
    AddWall({{-600, 0}, {0, 0}, {200, 50}, {300, 400}, {-600, 400}, {-600, 0}});
    AddWall({{-600, -700}, {0, -700}, {0, -1000}});
    ASSERT_TRUE(BuildPaths());
    // Sliding uses up the full remaining distance, not its projection onto the wall. "Along the
    // wall" covers 282.8 units: 141.4 to the wall and 141.4 along it, so x ends at -200 + 141.4 =
    // -58.6. In the next case, 848.5 - 141.4 - 100 - 206.2 = 400.9 units are left at 200, 50,
    // where the wall turns away. The original diagonal direction then adds 283.5 to both x and y.
    const struct {
        const char* description;
        MapPoint from;
        Vec2 movement;
        bool isStraight;
        Corners corners;
    } cases[] = {
        {"no wall", {500, -500}, {300, 700}, true, {{800, 200}}},
        {"up to a wall", {-300, -100}, {300, 300}, true, {{-200, 0}}},
        {"along the wall", {-300, -100}, {200, 200}, false, {{-200, 0}, {-58.6f, 0}}},
        {"along two walls, then free", {-200, -100}, {600, 600}, false,
         {{-100, 0}, {0, 0}, {200, 50}, {483.5f, 333.5f}}},
        {"to the left, then free", {-400, -100}, {-600, 600}, false, {{-500, 0}, {-600, 0}, {-1029.3f, 429.3f}}},
        {"into a corner", {-200, -800}, {500, 500}, false, {{-100, -700}, {0, -700}}},
        {"to the edge of the map", {1000, 0}, {5000, 0}, true, {{1536, 0}}},
        {"not a number", {1000, 0}, {NAN, 0}, true, {}},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(AreSimilar(Walk(c.from, c.movement, c.isStraight), c.corners)) << c.description;
}

TEST_F(PathTest, PathsLeadOverBridges) {
    for (const bool isAlongX : {true, false}) {   // its ends are then left and right or top and bottom sides
        // These exchange x and y if the bridge leads along y.
        const auto toPoint = [&](f32 x, f32 y, u32 plane = 0) {
            // The exchange also reverses the winding of outlines, so both orders are tested.
            return isAlongX ? MapPoint{x, y, plane} : MapPoint{y, x, plane};
        };
        const auto toOutline = [&](Outline outline) {
            for (Vec2& corner : outline)
                corner = toPoint(corner.x, corner.y).Flat();
            return outline;
        };
        // Otherwise the wall and bridge of the first pass would remain.
        collision = {};
        props = {};
        // The wall extends beyond both edges of the map at 1536, so the bridge is the only
        // connection between the two halves.
        AddWall(toOutline(Box(-100, -1600, 100, 1600)));
        AddBridge(toOutline(Box(-200, -50, 200, 50)), {0, 0});
        // The wall splits the ground, so each half has a seed of its own.
        seeds = {toPoint(-1400, 0).Flat(), toPoint(1400, 0).Flat()};
        ASSERT_TRUE(BuildPaths());
        EXPECT_EQ(PathFindPropMap(*paths, 7, 0), 1u);
        EXPECT_EQ(PathFindPropMap(*paths, 7, 1), 0u);
        EXPECT_EQ(PathGetProp(*paths, 1).prop, 7);
        // There are only planes 0 and 1, so plane 2 has no prop.
        EXPECT_EQ(PathGetProp(*paths, 2).prop, -1);
        // A corner where the plane changes has the plane that is entered: 1 at the start of the
        // bridge, 0 at its end.
        const MapPoint bridgeStart = toPoint(-200, 0, 1), bridgeEnd = toPoint(200, 0);
        EXPECT_TRUE(AreSimilar(Walk(toPoint(-400, 0), toPoint(800, 0).Flat(), true),
                               {bridgeStart, bridgeEnd, toPoint(400, 0)}));
        // The line is straight, but the changes of plane still appear as corners.
        EXPECT_TRUE(AreSimilar(FindRoute(toPoint(-400, 10), toPoint(400, 10)),
                               {toPoint(-200, 10, 1), toPoint(200, 10), toPoint(400, 10)}));
        EXPECT_TRUE(
            AreSimilar(FindRoute(toPoint(-400, 500), toPoint(0, 0, 1)), {toPoint(-200, 50, 1), toPoint(0, 0, 1)}))
            << "the route turns where it enters the bridge";
        // This acts on the imported paths without a new build. The route then ends at the bridge's
        // outline at -200, not at the wall at -100.
        PathEnableMap(*paths, 1, false);
        EXPECT_TRUE(AreSimilar(FindRoute(toPoint(-400, 10), toPoint(400, 10)), {toPoint(-200, 10)}))
            << "the bridge is disabled";
    }
}

TEST_F(PathTest, SteepGroundAndDeepWaterAreNotWalkable) {
    // To the right of 500 the ground rises by 1.2 per unit. To the left of -500 it sinks by 0.3
    // per unit: the height is 5 at x = -850, which is still walkable, and 110 at x = -1200.
    height = [](const Vec2& p) {
        return p.x > 500 ? -100 - (p.x - 500) * 1.2f : p.x < -500 ? -100 + (-500 - p.x) * 0.3f : -100;
    };
    seeds = {{0, 0}};
    ASSERT_TRUE(BuildPaths());
    EXPECT_TRUE(IsWalkable({400, 0}));
    EXPECT_FALSE(IsWalkable({700, 0})) << "too steep";
    EXPECT_TRUE(IsWalkable({-850, 0}));
    EXPECT_FALSE(IsWalkable({-1200, 0})) << "too deep";
    // A row has 32 cells, each 3072 / 32 = 96 units wide. Column 16 starts at x = 0 on level
    // ground, column 30 at x = 1344 on the steep slope. 0 means walkable and 1 blocked.
    const std::vector<u8> grid = PathFloodGrid(*paths, RECT);
    EXPECT_EQ(grid[16 * 32 + 16], 0);
    EXPECT_EQ(grid[16 * 32 + 30], 1);
}

TEST_F(PathTest, SlopesCanBeWalkableDownwardsOnly) {
    // The ground rises from x = 96 to x = 480 by 384 * 0.65, about 250 units, and is level again
    // behind that.
    height = [](const Vec2& p) { return -100 - std::clamp(p.x - 96, 0.0f, 384.0f) * 0.65f; };
    // From the low seed alone, the area can't spread up the slope, so the high ground is missing.
    // A seed on the slope adds it, but walking up from below must fail in both cases.
    for (const bool hasSeedOnSlope : {false, true}) {
        seeds = {{-1400, 0}};
        if (hasSeedOnSlope)
            seeds.push_back({300, 0});
        ASSERT_TRUE(BuildPaths());
        EXPECT_EQ(IsWalkable({1000, 0}), hasSeedOnSlope);
        EXPECT_LT(Walk({-400, 0}, {1400, 0}, true).back().x, 200) << "walks up the slope";
    }
}

TEST_F(PathTest, SteepGroundIsWalkableWhereItLeadsOntoProp) {
    height = [](const Vec2& p) { return p.x > 500 ? -100 - (p.x - 500) * 1.2f : -100; };
    seeds = {{0, 0}};
    // The same slope isn't walkable in the test of steep ground. Here the link points make the
    // ground between them walkable: 900, 50 lies on the line from 300, 50 to 1000, 50.
    props.linkPoints = {{300, 50}, {1000, 50}};
    ASSERT_TRUE(BuildPaths());
    EXPECT_TRUE(IsWalkable({900, 50}));
}

// Outlines on a coarse grid cross, touch and overlap in every possible way.
TEST_F(PathTest, RandomWallsAreNeverCrossed) {
    for (u32 seed = 1; seed <= 100; ++seed) {
        CRandomLcg random(seed * 7919);
        // Rounding to a coarse grid makes walls share corners and sides. Offsets can also become
        // 0, which turns a box into a line.
        const f32 gridSize = seed % 2 ? 100 : 7;
        const auto randomUpTo = [&](f32 maximum) {
            return std::round((random.NextFloat() * 2 - 1) * maximum / gridSize) * gridSize;
        };
        std::vector<Outline> walls;
        collision = {};
        for (u32 i = 0; i < 40; ++i) {
            const Vec2 p = {randomUpTo(1000), randomUpTo(1000)};
            walls.push_back(i % 2 ? Box(p.x, p.y, p.x + randomUpTo(250), p.y + randomUpTo(250))
                                  : Outline{p, p + Vec2{randomUpTo(300), randomUpTo(300)},
                                            p + Vec2{randomUpTo(300), randomUpTo(300)}, p});
            AddWall(walls.back());
        }
        ASSERT_TRUE(BuildPaths()) << seed;
        // Only true crossings count: the ends of each segment must be on opposite sides of the
        // other one. Points within 0.1 of a line give 0, so a path may touch a wall or run along
        // it.
        const auto crossesWall = [&](const Vec2& a, const Vec2& b) {
            const auto getSide = [](const Vec2& from, const Vec2& to, const Vec2& p) {          // -1, 0 or 1
                const Vec2 direction = Vec2Normalize(to - from);
                const f32 distance = direction.x * (p.y - from.y) - direction.y * (p.x - from.x);
                return (distance > 0.1f) - (distance < -0.1f);
            };
            for (const Outline& wall : walls)
                for (size_t i = 1; i < wall.size(); ++i)
                    if (getSide(a, b, wall[i - 1]) * getSide(a, b, wall[i]) < 0 &&
                        getSide(wall[i - 1], wall[i], a) * getSide(wall[i - 1], wall[i], b) < 0)
                        return true;
            return false;
        };
        // Corners don't include the start, so the first leg is checked from there. An empty path
        // isn't valid.
        const auto isValidPath = [&](const Vec2& start, const Corners& corners) {
            Vec2 previous = start;
            for (const MapPoint& corner : corners) {
                if (crossesWall(previous, corner.Flat()) || !IsWalkable(corner.Flat()))
                    return false;
                previous = corner.Flat();
            }
            return !corners.empty();
        };
        // This is also the fixture's default seed. Walls reach to about -1300 at most, so they
        // can't cover it.
        const MapPoint start = {-1400, -1400};
        for (u32 i = 0; i < 150; ++i) {
            const MapPoint p = {random.NextFloat() * 2800 - 1400, random.NextFloat() * 2800 - 1400};
            const bool isInWall =
                std::ranges::any_of(walls, [&](const Outline& wall) { return PointInPolygon(p.Flat(), wall); });
            if (!IsWalkable(p.Flat())) {          // in a wall, or surrounded by walls
                // An unwalkable point needs a reason: if it isn't inside a wall, at least one wall
                // must separate it from the seed.
                EXPECT_TRUE(isInWall || crossesWall(start.Flat(), p.Flat())) << seed << ": " << p.x << ", " << p.y;
                continue;
            }
            EXPECT_FALSE(isInWall) << seed << ": " << p.x << ", " << p.y;
            const Corners route = FindRoute(start, p);
            // A walkable target must be reached exactly, without a tolerance.
            ASSERT_TRUE(isValidPath(start.Flat(), route) && route.back() == p)
                << seed << ": to " << p.x << ", " << p.y;
            // Both values can be rounded to 0. The 1 keeps the movement from having no direction,
            // because no multiple of 100 or 7 is -1.
            const Vec2 movement = {randomUpTo(2000) + 1, randomUpTo(2000)};
            const Corners walk = Walk(p, movement, false);      // empty if it got caught between two walls
            ASSERT_TRUE(walk.empty() || isValidPath(p.Flat(), walk)) << seed << ": from " << p.x << ", " << p.y;
        }
    }
}

// The server moves characters back if it has another path for them. Only walks that just touch a corner may end on its
// other side, because of rounding.
TEST_F(PathTest, FindsTheSamePathsAsTheServers) {
    constexpr u32 mapCount = 40, pathsPerMap = 100;
    constexpr f32 tolerance = 1;
    const auto isSimilar = [](const MapPoint& a, const MapPoint& b) {
        return Vec2Length(a.Flat() - b.Flat()) < tolerance && a.plane == b.plane;
    };
    // Where a route enters another plane at a corner, only the second of the two points matters.
    const auto removeDuplicates = [](Corners& corners) {
        // Going backwards keeps the indices valid: after an erasure, the later point moves to `i -
        // 1` and is compared with its new predecessor next.
        for (size_t i = corners.size(); i-- > 1;)
            if (Vec2Length(corners[i].Flat() - corners[i - 1].Flat()) < tolerance)
                corners.erase(corners.begin() + ptrdiff_t(i - 1));
    };
    u32 differentWalks = 0;
    for (u32 seed = 1; seed <= mapCount; ++seed) {
        CRandomLcg random(seed * 104'729);
        // Unlike in the previous test, nothing is rounded to a grid here.
        const auto randomUpTo = [&](f32 maximum) { return (random.NextFloat() * 2 - 1) * maximum; };
        collision = {};
        props = {};
        for (u32 i = 0; i < 30; ++i) {
            const Vec2 p = {randomUpTo(1200), randomUpTo(1200)};
            AddWall(i % 2 ? Box(p.x, p.y, p.x + randomUpTo(250), p.y + randomUpTo(250))
                          : Outline{p, p + Vec2{randomUpTo(300), randomUpTo(300)},
                                    p + Vec2{randomUpTo(300), randomUpTo(300)}, p});
        }
        const bool hasBridge = seed % 2;
        // Seeds 1, 5, 9 and so on get a bridge whose linked sides are its short ends (200 units).
        // Seeds 3, 7, 11 and so on get one whose linked sides are the long ones (1800 units).
        if (hasBridge)
            AddBridge(seed % 4 == 1 ? Box(-900, -100, 900, 100) : Box(-100, -900, 100, 900),
                      {randomUpTo(90), randomUpTo(90)});
        ASSERT_TRUE(BuildPaths()) << seed;
        const PathReference server(bloated);
        // Repeats until the reference finds a trapezoid at the point, so at least one such place
        // must exist. With a bridge, about a fifth of the tries are on plane 1.
        const auto getRandomPoint = [&] {
            for (;;) {
                const MapPoint p = {randomUpTo(1500), randomUpTo(1500), hasBridge && random.NextFloat() < 0.2f};
                if (server.Locate(p))
                    return p;
            }
        };
        for (u32 i = 0; i < pathsPerMap; ++i) {
            const MapPoint from = getRandomPoint(), to = getRandomPoint();
            const Vec2 movement = Vec2Normalize({randomUpTo(1), randomUpTo(1)}) * 1000;
            const Corners walk = Walk(from, movement, false);
            const Corners serverWalk = server.Walk(from, Vec2Normalize(movement), Vec2Length(movement), false);
            // Only the ends of walks are compared, while routes must match in all corners. If one
            // walk is empty, the other must be too.
            const bool isSameWalk = walk.empty() || serverWalk.empty() ? walk.empty() == serverWalk.empty()
                                                                       : isSimilar(walk.back(), serverWalk.back());
            differentWalks += !isSameWalk;
            Corners route = FindRoute(from, to), serverRoute = server.FindRoute(from, to, 1e5f);
            removeDuplicates(route);
            removeDuplicates(serverRoute);
            EXPECT_TRUE(AreSimilar(route, serverRoute))
                << seed << ": from " << from.x << ", " << from.y << " to " << to.x << ", " << to.y;
        }
    }
    // Fewer than one in a thousand: at most 3 of the 40 * 100 walks may differ.
    EXPECT_LT(differentWalks * 1000, mapCount * pathsPerMap);
}

TEST_F(PathTest, ObstacleInBridgeEntranceBlocksOneHalf) {
    AddWall(Box(-100, -1600, 100, 1600));
    AddWall(Box(-250, -10, -150, 10));            // in the middle of one end of the bridge
    AddBridge(Box(-200, -50, 200, 50), {0, 0});
    seeds = {{-1400, 0}, {1400, 0}};
    ASSERT_TRUE(BuildPaths());
    // The obstacle covers y from -10 to 10 of an entrance that spans -50 to 50. At y = 30 the walk
    // enters the bridge and uses all of its 300 units; at y = -30 it ends at the entrance and
    // stays on the ground.
    EXPECT_TRUE(AreSimilar(Walk({-400, 30}, {300, 0}, true), {{-200, 30, 1}, {-100, 30, 1}}));
    EXPECT_TRUE(AreSimilar(Walk({-400, -30}, {300, 0}, true), {{-200, -30}}));
}

TEST_F(PathTest, RejectsInvalidMaps) {
    // These seeds are outside the map or not a number.
    for (const Vec2& seed : {Vec2{131'071, 0}, Vec2{NAN, 0}, Vec2{5000, 0}}) {
        seeds = {seed};
        EXPECT_FALSE(BuildPaths()) << seed.x;
    }
    seeds = {{0, 0}};
    // From here on the steps build on each other, because `props` keeps what was added.
    props.planeProps = {0, 3};
    EXPECT_FALSE(BuildPaths()) << "plane 1 has no outline";
    // The outline lacks the side back to 0, 0. This is only noticed once a seed inside it has to
    // be spread.
    AddOutline(1, {{0, 0}, {100, 0}, {100, 100}}, {}, 0);
    ASSERT_TRUE(BuildPaths()) << "a plane without a seed is valid, but empty";
    EXPECT_FALSE(IsWalkable({90, 10}, 1));
    props.points.push_back({{90, 10, 0}, 1, PROP_PATH_SEED, 0, 0});
    EXPECT_FALSE(BuildPaths()) << "the outline isn't closed";
}

TEST_F(PathTest, ChecksumDetectsMapMismatchWithServer) {
    ASSERT_TRUE(BuildPaths(1));
    EXPECT_FALSE(PathIsInSync(*paths));
    // The checksum is taken from the data of the first build, before `BuildPaths` clears it. It
    // must therefore not depend on the checksum stored in that data, which is a different one
    // here.
    ASSERT_TRUE(BuildPaths(GroundPathChecksum(bloated)));
    EXPECT_TRUE(PathIsInSync(*paths));
}

TEST_F(PathTest, CorruptDataIsRejectedOrHarmless) {
    AddWall(Box(-100, -1600, 100, 1600));
    AddBridge(Box(-200, -50, 200, 50), {0, 0});
    seeds = {{-1400, 0}, {1400, 0}};
    ASSERT_TRUE(BuildPaths());
    u32 rejectedCount = 0;
    for (u32 i = 0; i < bloated.Count(); ++i) {
        EXPECT_FALSE(PathImport({}, {bloated.Data(), i}, progress)) << "truncated after " << i << " bytes";
        // Changes the lowest bit, a high bit or all bits of the byte, in a copy, so that errors
        // don't add up.
        for (u8 changedBits : {0x01, 0x40, 0xFF}) {
            TArray<u8> corrupt = bloated;
            corrupt[i] ^= changedBits;
            paths = PathImport({}, corrupt, progress);
            if (!paths) {
                ++rejectedCount;
                continue;
            }
            // The results don't matter. Data that is accepted must merely let these calls return.
            FindRoute({-400, 500}, {400, -500});
            Walk({-400, 0}, {900, 100}, false);
            PathFloodGrid(*paths, RECT);
        }
    }
    // There are three attempts per byte, so more than a third of them must be rejected.
    EXPECT_GT(rejectedCount, bloated.Count());
}

TEST(PathObstacles, SweepFindsTheFirstObstacle) {
    constexpr Rect RECT = {0, 0, 3072, 3072};
    // The third circle has no radius and the fourth is outside the area. Neither may stop a sweep.
    std::vector<MapObstacle> circles = {{{1000, 500}, 30}, {{2500, 500}, 40}, {{1500, 500}, 0}, {{9000, 0}, 10}};
    circles.resize(circles.size() + 300, {{500, 2500}, 5});     // more than a cell can have
    TArray<u8> data;
    PathObstacleGrid::Write(RECT, circles, data);
    PathObstacleGrid grid;
    MsReader reader(data);
    ASSERT_TRUE(grid.Read(reader));
    // The first circle reaches from 970 to 1030, and its border isn't part of it.
    EXPECT_TRUE(grid.Covers(RECT, {1029, 500}));
    EXPECT_FALSE(grid.Covers(RECT, {1030, 500}));
    EXPECT_TRUE(grid.Covers(RECT, {500, 2500}));

    // The moving circle has a radius of 20. The first case touches at 1000 - 30 - 20 = 950, which
    // is 850 units or 8.5 seconds away. The second passes the circle without radius and touches at
    // 2440 after 13.4 seconds. An overlap counts as a hit at 0 seconds, but not when moving out of
    // it. At y = 560 the second obstacle is exactly 40 + 20 units away, and such a graze is no
    // hit.
    const struct { Vec2 start, velocity; f32 seconds, obstacleRadius; } cases[] = {
        {{100, 500}, {100, 0}, 8.5f, 30},     {{1100, 500}, {100, 0}, 13.4f, 40}, {{980, 500}, {100, 0}, 0, 30},
        {{980, 500}, {-100, 0}, INFINITY, 0}, {{100, 560}, {100, 0}, INFINITY, 0}, {{100, 500}, {0, 0}, INFINITY, 0}};
    for (const auto& c : cases) {
        MapObstacle hit;
        EXPECT_FLOAT_EQ(grid.Sweep(RECT, c.start, c.velocity, 20, RECT, hit), c.seconds) << c.start.x;
        EXPECT_EQ(hit.radius, c.obstacleRadius);
    }
}
