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

Outline Box(f32 left, f32 low, f32 right, f32 high) {
    return {{left, low}, {right, low}, {right, high}, {left, high}, {left, low}};
}

// A level map of one chunk around 0, 0, unless a test gives it other heights
class PathFinding : public testing::Test {
protected:
    static constexpr Rect RECT = {-1536, -1536, 1536, 1536};

    void Wall(const Outline& outline) {
        auto& points = collision.outlines.emplace_back();
        for (const Vec2& p : outline)
            points.push_back({p, 0});
    }
    // `links` has a number for each side of the outline that is a way into the other plane.
    void Side(u32 plane, const Outline& outline, const std::vector<u16>& links, u16 other) {
        for (size_t i = 0; i < outline.size(); ++i) {
            const u16 link = i < links.size() ? links[i] : 0;
            const u32 flags = i + 1 == outline.size() ? u32(PROP_PATH_END) : link ? u32(PROP_PATH_LINK) : 0;
            props.points.push_back({{outline[i].x, outline[i].y, 0}, plane, flags, link, other});
        }
    }
    // A plane of prop 7 with ways onto it over its second and fourth side
    void Bridge(const Outline& outline, const Vec2& inside) {
        Side(0, outline, {0, 1, 0, 2}, 1);
        Side(1, outline, {0, 1, 0, 2}, 0);
        props.points.push_back({{inside.x, inside.y, 0}, 1, PROP_PATH_SEED, 0, 0});
        props.planeProps = {0, 7};
    }

    bool Bloat(u32 checksum = 0) {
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
        if (!PathBloat(map, GroundWritePaths(seeds, checksum), progress, bloated))
            return false;
        paths = PathImport({}, bloated, progress);
        return paths != nullptr;
    }

    bool Has(const Vec2& p, u32 plane = 0) { return PathLocate(*paths, {p.x, p.y, plane}); }
    Corners Route(const MapPoint& from, const MapPoint& to, f32 limit = 1e5f, size_t room = 200) {
        Corners out(room);
        out.resize(PathFindRoute(*paths, from, to, limit, out));
        return out;
    }
    Corners Walk(const MapPoint& from, const Vec2& way, bool isStraight) {
        Corners out(200);
        out.resize(PathWalk(*paths, from, Vec2Normalize(way), Vec2Length(way), isStraight, out));
        return out;
    }
    static testing::AssertionResult Are(const Corners& found, const Corners& wanted) {
        const auto isNear = [](const MapPoint& a, const MapPoint& b) {
            return Vec2Length(a.Flat() - b.Flat()) < 1.5f && a.plane == b.plane;
        };
        if (std::ranges::equal(found, wanted, isNear))
            return testing::AssertionSuccess();
        auto failure = testing::AssertionFailure();
        for (const MapPoint& p : found)
            failure << "(" << p.x << ", " << p.y << ", " << p.plane << ") ";
        return failure;
    }

    std::function<f32(const Vec2&)> height = [](const Vec2&) { return -100.0f; };
    std::vector<Vec2> seeds = {{-1400, -1400}};
    Collision    collision;
    PropPathData props;
    MsProgress   progress;
    TArray<u8>   bloated;
    PathPtr      paths;
};

} // namespace

TEST_F(PathFinding, RoutesGoRoundWhatIsInTheWay) {
    Wall(Box(-100, -100, 100, 300));
    Wall({{400, 0}, {800, 0}});                   // without thickness
    ASSERT_TRUE(Bloat());
    const struct { const char* what; MapPoint from, to; Corners corners; } cases[] = {
        {"in plain sight", {-500, -500}, {500, -400}, {{500, -400}}},
        {"one corner", {-200, 100}, {-50, -150}, {{-100, -100}, {-50, -150}}},
        {"the way round that servers take", {-300, 0}, {300, 50}, {{-100, 300}, {100, 300}, {300, 50}}},
        {"round a thin wall", {450, -50}, {450, 50}, {{400, 0}, {450, 50}}},
        {"a goal just inside is moved out", {-300, 0}, {-70, 0}, {{-100, 0}}},
        {"a goal deep inside: up to the wall", {-300, 100}, {0, 100}, {{-100, 100}}},
        {"a start deep inside", {0, 100}, {500, 500}, {}},
        {"a plane that isn't there", {-300, 0, 5}, {300, 0}, {}},
        {"no number", {NAN, 0}, {300, 0}, {}},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(Are(Route(c.from, c.to), c.corners)) << c.what;
    EXPECT_TRUE(Are(Route({-300, 0}, {300, 50}, 1e5f, 2), {{-100, 300}, {100, 300}})) << "no more room";
    EXPECT_TRUE(Are(Route({-300, 90}, {300, 90}, 230), {{-100, 90}})) << "too far round";
}

TEST_F(PathFinding, WalksStopOrSlideAtWalls) {
    Wall({{-600, 0}, {0, 0}, {200, 50}, {300, 400}, {-600, 400}, {-600, 0}});
    Wall({{-600, -700}, {0, -700}, {0, -1000}});
    ASSERT_TRUE(Bloat());
    const struct { const char* what; MapPoint from; Vec2 way; bool isStraight; Corners corners; } cases[] = {
        {"in the open", {500, -500}, {300, 700}, true, {{800, 200}}},
        {"into a wall", {-300, -100}, {300, 300}, true, {{-200, 0}}},
        {"along it", {-300, -100}, {200, 200}, false, {{-200, 0}, {-58.6f, 0}}},
        {"round a bend and off it", {-200, -100}, {600, 600}, false, {{-100, 0}, {0, 0}, {200, 50}, {483.5f, 333.5f}}},
        {"the other way round", {-400, -100}, {-600, 600}, false, {{-500, 0}, {-600, 0}, {-1029.3f, 429.3f}}},
        {"into a corner", {-200, -800}, {500, 500}, false, {{-100, -700}, {0, -700}}},
        {"to the edge of the map", {1000, 0}, {5000, 0}, true, {{1536, 0}}},
        {"no direction", {1000, 0}, {NAN, 0}, true, {}},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(Are(Walk(c.from, c.way, c.isStraight), c.corners)) << c.what;
}

TEST_F(PathFinding, BridgesArePlanesOfTheirOwn) {
    for (const bool isAlongX : {true, false}) {   // the ways onto it are slanted sides, or level ones
        const auto p = [&](f32 x, f32 y, u32 plane = 0) {
            return isAlongX ? MapPoint{x, y, plane} : MapPoint{y, x, plane};
        };
        const auto turned = [&](Outline outline) {
            for (Vec2& corner : outline)
                corner = p(corner.x, corner.y).Flat();
            return outline;
        };
        collision = {};
        props = {};
        Wall(turned(Box(-100, -1600, 100, 1600)));
        Bridge(turned(Box(-200, -50, 200, 50)), {0, 0});
        seeds = {p(-1400, 0).Flat(), p(1400, 0).Flat()};
        ASSERT_TRUE(Bloat());
        EXPECT_EQ(PathFindPropMap(*paths, 7, 0), 1u);
        EXPECT_EQ(PathFindPropMap(*paths, 7, 1), 0u);
        EXPECT_EQ(PathGetProp(*paths, 1).prop, 7);
        EXPECT_EQ(PathGetProp(*paths, 2).prop, -1);
        EXPECT_TRUE(Are(Walk(p(-400, 0), p(800, 0).Flat(), true), {p(-200, 0, 1), p(200, 0), p(400, 0)}));
        EXPECT_TRUE(Are(Route(p(-400, 10), p(400, 10)), {p(-200, 10, 1), p(200, 10), p(400, 10)}));
        EXPECT_TRUE(Are(Route(p(-400, 500), p(0, 0, 1)), {p(-200, 50, 1), p(0, 0, 1)})) << "a corner on the seam";
        PathEnableMap(*paths, 1, false);
        EXPECT_TRUE(Are(Route(p(-400, 10), p(400, 10)), {p(-200, 10)}));
    }
}

TEST_F(PathFinding, OnlyGentleDryGroundIsWalkable) {
    height = [](const Vec2& p) {
        return p.x > 500 ? -100 - (p.x - 500) * 1.2f : p.x < -500 ? -100 + (-500 - p.x) * 0.3f : -100;
    };
    seeds = {{0, 0}};
    ASSERT_TRUE(Bloat());
    EXPECT_TRUE(Has({400, 0}));
    EXPECT_FALSE(Has({700, 0})) << "too steep";
    EXPECT_TRUE(Has({-850, 0}));
    EXPECT_FALSE(Has({-1200, 0})) << "too deep";
    const std::vector<u8> grid = PathFloodGrid(*paths, RECT);
    EXPECT_EQ(grid[16 * 32 + 16], 0);
    EXPECT_EQ(grid[16 * 32 + 30], 1);

    // Who stands on this slope comes off it, but nobody gets onto it.
    height = [](const Vec2& p) { return -100 - std::clamp(p.x - 96, 0.0f, 384.0f) * 0.65f; };
    for (const bool isAlsoAbove : {false, true}) {
        seeds = {{-1400, 0}};
        if (isAlsoAbove)
            seeds.push_back({300, 0});
        ASSERT_TRUE(Bloat());
        EXPECT_EQ(Has({1000, 0}), isAlsoAbove);
        EXPECT_LT(Walk({-400, 0}, {1400, 0}, true).back().x, 200);
    }
    height = [](const Vec2& p) { return p.x > 500 ? -100 - (p.x - 500) * 1.2f : -100; };
    seeds = {{0, 0}};

    props.linkPoints = {{300, 50}, {1000, 50}};
    ASSERT_TRUE(Bloat());
    EXPECT_TRUE(Has({900, 50})) << "a way onto a prop stays open";
}

// Outlines on a coarse grid cross, touch and overlap in every way.
TEST_F(PathFinding, AnyOutlinesGiveSoundPlanes) {
    for (u32 seed = 1; seed <= 100; ++seed) {
        CRandomLcg random(seed * 7919);
        const f32 step = seed % 2 ? 100 : 7;
        const auto any = [&](f32 most) { return std::round((random.NextFloat() * 2 - 1) * most / step) * step; };
        std::vector<Outline> solids;
        collision = {};
        for (u32 i = 0; i < 40; ++i) {
            const Vec2 at = {any(1000), any(1000)};
            solids.push_back(i % 2 ? Box(at.x, at.y, at.x + any(250), at.y + any(250))
                                   : Outline{at, at + Vec2{any(300), any(300)}, at + Vec2{any(300), any(300)}, at});
            Wall(solids.back());
        }
        ASSERT_TRUE(Bloat()) << seed;
        const auto crossesWall = [&](const Vec2& a, const Vec2& b) {
            const auto side = [](const Vec2& from, const Vec2& to, const Vec2& p) {
                const Vec2 way = Vec2Normalize(to - from);
                const f32 off = way.x * (p.y - from.y) - way.y * (p.x - from.x);
                return (off > 0.1f) - (off < -0.1f);
            };
            for (const Outline& s : solids)
                for (size_t i = 1; i < s.size(); ++i)
                    if (side(a, b, s[i - 1]) * side(a, b, s[i]) < 0 &&
                        side(s[i - 1], s[i], a) * side(s[i - 1], s[i], b) < 0)
                        return true;
            return false;
        };
        const auto isSound = [&](Vec2 last, const Corners& corners) {
            return !corners.empty() && std::ranges::all_of(corners, [&](const MapPoint& p) {
                return !crossesWall(std::exchange(last, p.Flat()), p.Flat()) && Has(p.Flat());
            });
        };
        const MapPoint home = {-1400, -1400};
        for (u32 i = 0; i < 150; ++i) {
            const MapPoint p = {random.NextFloat() * 2800 - 1400, random.NextFloat() * 2800 - 1400};
            const bool isInSolid =
                std::ranges::any_of(solids, [&](const Outline& s) { return PointInPolygon(p.Flat(), s); });
            if (!Has(p.Flat())) {                 // or they enclose it
                EXPECT_TRUE(isInSolid || crossesWall(home.Flat(), p.Flat())) << seed << ": " << p.x << ", " << p.y;
                continue;
            }
            EXPECT_FALSE(isInSolid) << seed << ": " << p.x << ", " << p.y;
            const Corners route = Route(home, p);
            ASSERT_TRUE(isSound(home.Flat(), route) && route.back() == p) << seed << ": to " << p.x << ", " << p.y;
            const Vec2 way = {any(2000) + 1, any(2000)};
            const Corners walk = Walk(p, way, false);           // one that turns in a wedge for ever fails
            ASSERT_TRUE(walk.empty() || isSound(p.Flat(), walk)) << seed << ": from " << p.x << ", " << p.y;
        }
    }
}

// Whoever ends up elsewhere than on the server is pulled back by it. Only a walk that just grazes a corner may end on
// its other side, by rounding.
TEST_F(PathFinding, LeadsWhereTheServersWalk) {
    constexpr u32 worlds = 40, each = 100;
    constexpr f32 same = 1;
    const auto isSame = [](const MapPoint& a, const MapPoint& b) {
        return Vec2Length(a.Flat() - b.Flat()) < same && a.plane == b.plane;
    };
    u32 walksElsewhere = 0;
    for (u32 seed = 1; seed <= worlds; ++seed) {
        CRandomLcg random(seed * 104'729);
        const auto any = [&](f32 most) { return (random.NextFloat() * 2 - 1) * most; };
        collision = {};
        props = {};
        for (u32 i = 0; i < 30; ++i) {
            const Vec2 at = {any(1200), any(1200)};
            Wall(i % 2 ? Box(at.x, at.y, at.x + any(250), at.y + any(250))
                       : Outline{at, at + Vec2{any(300), any(300)}, at + Vec2{any(300), any(300)}, at});
        }
        const bool hasBridge = seed % 2;
        if (hasBridge)
            Bridge(seed % 4 == 1 ? Box(-900, -100, 900, 100) : Box(-100, -900, 100, 900), {any(90), any(90)});
        ASSERT_TRUE(Bloat()) << seed;
        const PathReference servers(bloated);
        const auto anywhere = [&] {
            for (;;)
                if (const MapPoint p = {any(1500), any(1500), hasBridge && random.NextFloat() < 0.2f};
                    servers.Locate(p))
                    return p;
        };
        for (u32 i = 0; i < each; ++i) {
            const MapPoint from = anywhere(), to = anywhere();
            const Vec2 way = Vec2Normalize({any(1), any(1)}) * 1000;
            const Corners walk = Walk(from, way, false);
            const Corners theirWalk = servers.Walk(from, Vec2Normalize(way), Vec2Length(way), false);
            walksElsewhere += walk.empty() || theirWalk.empty() ? walk.empty() != theirWalk.empty()
                                                                : !isSame(walk.back(), theirWalk.back());
            Corners route = Route(from, to), theirRoute = servers.Route(from, to, 1e5f);
            for (Corners* corners : {&route, &theirRoute})    // of a seam and a corner at one spot the later one counts
                for (size_t c = corners->size(); c-- > 1;)
                    if (Vec2Length((*corners)[c].Flat() - (*corners)[c - 1].Flat()) < same)
                        corners->erase(corners->begin() + ptrdiff_t(c - 1));
            EXPECT_TRUE(Are(route, theirRoute)) << seed << ": from " << from.x << ", " << from.y << " to " << to.x
                                                << ", " << to.y;
        }
    }
    EXPECT_LT(walksElsewhere * 1000, worlds * each);
}

TEST_F(PathFinding, WhatStandsInASeamClosesItBelow) {
    Wall(Box(-100, -1600, 100, 1600));
    Wall(Box(-250, -10, -150, 10));               // a post in the middle of the bridge's foot
    Bridge(Box(-200, -50, 200, 50), {0, 0});
    seeds = {{-1400, 0}, {1400, 0}};
    ASSERT_TRUE(Bloat());
    EXPECT_TRUE(Are(Walk({-400, 30}, {300, 0}, true), {{-200, 30, 1}, {-100, 30, 1}}));
    EXPECT_TRUE(Are(Walk({-400, -30}, {300, 0}, true), {{-200, -30}}));
}

TEST_F(PathFinding, UnsoundMapsFailTheBloat) {
    for (const Vec2& seed : {Vec2{131'071, 0}, Vec2{NAN, 0}, Vec2{5000, 0}}) {
        seeds = {seed};
        EXPECT_FALSE(Bloat()) << seed.x;
    }
    seeds = {{0, 0}};
    props.planeProps = {0, 3};
    EXPECT_FALSE(Bloat()) << "a plane without an outline";
    Side(1, {{0, 0}, {100, 0}, {100, 100}}, {}, 0);
    ASSERT_TRUE(Bloat()) << "a plane without a seed is empty";
    EXPECT_FALSE(Has({90, 10}, 1));
    props.points.push_back({{90, 10, 0}, 1, PROP_PATH_SEED, 0, 0});
    EXPECT_FALSE(Bloat()) << "an open outline";
}

TEST_F(PathFinding, TheChecksumTellsWhetherServersAgree) {
    ASSERT_TRUE(Bloat(1));
    EXPECT_FALSE(PathIsInSync(*paths));
    ASSERT_TRUE(Bloat(GroundPathChecksum(bloated)));
    EXPECT_TRUE(PathIsInSync(*paths));
}

TEST_F(PathFinding, DamagedDataIsRefusedOrHarmless) {
    Wall(Box(-100, -1600, 100, 1600));
    Bridge(Box(-200, -50, 200, 50), {0, 0});
    seeds = {{-1400, 0}, {1400, 0}};
    ASSERT_TRUE(Bloat());
    u32 refused = 0;
    for (u32 i = 0; i < bloated.Count(); ++i) {
        EXPECT_FALSE(PathImport({}, {bloated.Data(), i}, progress)) << "cut at " << i;
        for (u8 change : {0x01, 0x40, 0xFF}) {
            TArray<u8> damaged = bloated;
            damaged[i] ^= change;
            if (!(paths = PathImport({}, damaged, progress))) {
                ++refused;
                continue;
            }
            Route({-400, 500}, {400, -500});
            Walk({-400, 0}, {900, 100}, false);
            PathFloodGrid(*paths, RECT);
        }
    }
    EXPECT_GT(refused, bloated.Count());
}

TEST(PathObstacles, AreMetByWhatMovesTowardsThem) {
    constexpr Rect RECT = {0, 0, 3072, 3072};
    std::vector<MapObstacle> circles = {{{1000, 500}, 30}, {{2500, 500}, 40}, {{1500, 500}, 0}, {{9000, 0}, 10}};
    circles.resize(circles.size() + 300, {{500, 2500}, 5});     // more than a cell holds
    TArray<u8> data;
    PathObstacleGrid::Write(RECT, circles, data);
    PathObstacleGrid grid;
    MsReader reader(data);
    ASSERT_TRUE(grid.Read(reader));
    EXPECT_TRUE(grid.Covers(RECT, {1029, 500}));
    EXPECT_FALSE(grid.Covers(RECT, {1030, 500}));
    EXPECT_TRUE(grid.Covers(RECT, {500, 2500}));

    const struct { Vec2 start, velocity; f32 seconds, radius; } cases[] = {
        {{100, 500}, {100, 0}, 8.5f, 30}, {{1100, 500}, {100, 0}, 13.4f, 40}, {{980, 500}, {100, 0}, 0, 30},
        {{980, 500}, {-100, 0}, INFINITY, 0}, {{100, 560}, {100, 0}, INFINITY, 0}, {{100, 500}, {0, 0}, INFINITY, 0}};
    for (const auto& c : cases) {
        MapObstacle hit;
        EXPECT_FLOAT_EQ(grid.Sweep(RECT, c.start, c.velocity, 20, RECT, hit), c.seconds) << c.start.x;
        EXPECT_EQ(hit.radius, c.radius);
    }
}
