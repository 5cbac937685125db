/*
 * Times height queries, ray casts, path building and route finding on a generated map. TestMap
 * creates the terrain, the obstacles and the path data in memory, and each benchmark makes its own
 * before the timing starts. Apart from PathBuilding, the benchmarks draw their random inputs first
 * and then give BenchCompare two lambdas: the engine's function and an alternative for the same
 * inputs. PlainHeights is the alternative for heights and rays. GridSearch and the optional
 * DetourSearch are peers for PathRoutes, which needs a constructor that takes a TestMap and a
 * FindRoute with two points.
 */
#include "Base/rtl/Random.h"
#include "Bench/Compare.h"
#include "Engine/Map/MapData.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Path/PathMap.h"
#include "Practice/Ground.h"

#include <queue>

#ifdef BENCH_DETOUR
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/DetourNavMeshQuery.h>
#include <recastnavigation/Recast.h>
#endif

// Terrain queries and path finding on a hilly map of 6 x 6 chunks with 1,500 obstacles.

namespace {

// The map is centred on the origin, so three chunks on each side make six across.
constexpr f32  HALF_WIDTH = 3 * TRN_CHUNK;
constexpr Rect BOUNDS = {-HALF_WIDTH, -HALF_WIDTH, HALF_WIDTH, HALF_WIDTH};
constexpr u32  QUERY_COUNT = 1000;

struct TestMap {
    TestMap() {
        TArray<u8> terrain;
        // Heights lie between -450 and -150. As z points down, -450 is the highest ground.
        const auto height = [](const Vec2& p) { return -300 + 150 * std::sin(p.x / 700) * std::sin(p.y / 900); };
        TrnDataBloat(BOUNDS, GroundWrite({BOUNDS, height}), progress, terrain);
        map.params = {BOUNDS, 0};
        map.props = PropsCreate(BOUNDS);
        map.zones = ZnCreate(BOUNDS);
        map.terrain = TrnImport(BOUNDS, 0, terrain, {}, progress);
        map.collision = std::make_unique<Collision>();
        for (u32 i = 0; i < 1500; ++i) {
            const Vec2 corner = GetRandomPoint();
            // With NextFloat between 0 and 1, each component is 30 to 150, so a side is about 42
            // to 212 units long.
            const Vec2 side = {random.NextFloat() * 120 + 30, random.NextFloat() * 120 + 30};
            // The side turned by 90 degrees, with the same length: (60, 40) becomes (-40, 60).
            // Every obstacle is therefore a square.
            const Vec2 otherSide = {-side.y, side.x};
            auto& outline = map.collision->outlines.emplace_back();
            // The first corner is repeated to close the outline. DetourSearch relies on this order
            // and takes only the first four points.
            for (const Vec2& p : {corner, corner + side, corner + side + otherSide, corner + otherSide, corner})
                outline.push_back({p, 0});
        }
        // Must come last, because the paths are built from the terrain and the outlines set above.
        paths = BuildPaths();
    }
    // The factor 0.9 keeps points away from the map's edge. GridSearch needs this, since it turns
    // points into cell indexes without a range check.
    Vec2 GetRandomPoint() { return Vec2{random.NextFloat() * 2 - 1, random.NextFloat() * 2 - 1} * (HALF_WIDTH * 0.9f); }
    Vec2 GetRandomWalkablePoint() {
        // Draws points until one lies on walkable ground. It would never end on a map that is
        // completely blocked.
        while (true) {
            const Vec2 p = GetRandomPoint();
            if (PathLocate(*paths, {p.x, p.y}))
                return p;
        }
    }
    PathPtr BuildPaths() {
        // Does the whole work from the map to imported path data. PathBuilding times this function
        // and drops the result, so `paths` keeps the version made by the constructor.
        TArray<u8> bloated;
        PathBloat(map, GroundWritePaths({{200 - HALF_WIDTH, 200 - HALF_WIDTH}}), progress, bloated);
        return PathImport({}, bloated, progress);
    }

    CRandomLcg random;
    MsProgress progress;
    MapRecord  map;
    PathPtr    paths;
};

// The cheapest possible height query: interpolates between the four nearest heights. The client's query covers the area
// of a disc.
class PlainHeights {
public:
    explicit PlainHeights(const TrnTerrain& terrain) {
        // Copies the heights row by row into one array, so that a query needs no call into the
        // terrain.
        for (u32 row = 0; row < SIDE; ++row)
            for (u32 column = 0; column < SIDE; ++column)
                m_heights.push_back(TrnHeightAt(terrain, column, row));
    }
    f32 GetHeight(const Vec2& p) const {
        // Clamping to SIDE - 2 keeps the neighbours at +1 and +SIDE inside the array, even for a
        // point outside the map.
        const f32 x = std::clamp((p.x + HALF_WIDTH) / TRN_CELL, 0.0f, SIDE - 2.0f);
        // Row 0 is the edge with the largest y, so y is measured downwards from there.
        const f32 y = std::clamp((HALF_WIDTH - p.y) / TRN_CELL, 0.0f, SIDE - 2.0f);
        const f32* heights = &m_heights[u32(y) * SIDE + u32(x)];
        // The whole part selects the cell and the rest is the weight. With x = 2.25 and heights of
        // 100 and 140 in columns 2 and 3, `upper` is 100 + 40 * 0.25 = 110.
        const f32 fractionX = x - f32(u32(x)), fractionY = y - f32(u32(y));
        const f32 upper = heights[0] + (heights[1] - heights[0]) * fractionX;
        const f32 lower = heights[SIDE] + (heights[SIDE + 1] - heights[SIDE]) * fractionX;
        return upper + (lower - upper) * fractionY;
    }

private:
    // A row of cells has one more corner than it has cells.
    static constexpr u32 SIDE = 6 * TRN_CHUNK_CELLS + 1;
    std::vector<f32> m_heights;
};

void TerrainAltitude(benchmark::State& state) {
    TestMap testMap;
    const PlainHeights plainHeights(*testMap.map.terrain);
    std::vector<Vec2> points(QUERY_COUNT);
    // The points are drawn before the timing, and both sides query the same ones.
    std::ranges::generate(points, [&] { return testMap.GetRandomPoint(); });
    f32 altitude;
    BenchCompare(state, [&] {
        for (const Vec2& p : points)
            benchmark::DoNotOptimize(TrnQueryAltitude(*testMap.map.terrain, p, 0, &altitude));
    }, [&] {
        for (const Vec2& p : points)
            benchmark::DoNotOptimize(altitude = plainHeights.GetHeight(p));
    });
}
BENCHMARK(TerrainAltitude)->UseManualTime();

// Finds the point of the ground under the mouse. The alternative moves along the ray in steps of half a cell until it
// is below the ground. The z axis points down.
void TerrainRay(benchmark::State& state) {
    TestMap testMap;
    const PlainHeights plainHeights(*testMap.map.terrain);
    std::vector<std::pair<Vec3, Vec3>> rays;
    for (u32 i = 0; i < QUERY_COUNT; ++i) {
        // Rays start at z = -900, above all ground, and fall 600 for each `direction` of sideways
        // movement. Down to the lowest ground at -150 they move 1.25 times `direction`, at most
        // 0.45 * HALF_WIDTH on each axis. With an origin within 0.45 * HALF_WIDTH they meet the
        // ground well inside the map.
        const Vec2 origin = testMap.GetRandomPoint() * 0.5f, direction = testMap.GetRandomPoint() * 0.4f;
        rays.push_back({{origin.x, origin.y, -900}, Vec3Normalize({direction.x, direction.y, 600})});
    }
    BenchCompare(state, [&] {
        for (const auto& [origin, direction] : rays) {
            f32 distance = 10'000;
            benchmark::DoNotOptimize(TrnIntersectRay(*testMap.map.terrain, origin, direction, distance));
        }
    }, [&] {
        // Copies each pair, because the loop moves `point` and the rays are needed again for the
        // next repetition.
        for (auto [point, direction] : rays) {
            // Ends because each step increases z. The result can lie up to one step behind the
            // surface.
            while (point.z < plainHeights.GetHeight({point.x, point.y}))
                point += direction * (TRN_CELL / 2);
            benchmark::DoNotOptimize(point);
        }
    });
}
BENCHMARK(TerrainRay)->UseManualTime();

void PathBuilding(benchmark::State& state) {
    TestMap testMap;
    for (auto _ : state)
        benchmark::DoNotOptimize(testMap.BuildPaths());
    // Shows how large the path data is, taken from the map's own copy.
    state.counters["trapezoids"] = f64(testMap.paths->trapezoids.size());
}
BENCHMARK(PathBuilding)->Unit(benchmark::kMillisecond);

// An A* search on a grid of the terrain's cells.
class GridSearch {
public:
    // Asks once for each cell whether its centre is walkable, so that searches only read an array.
    // An obstacle that misses the centre leaves the cell open.
    explicit GridSearch(TestMap& testMap) {
        for (s32 i = 0; i < SIDE * SIDE; ++i) {
            const Vec2 p = GetCentre(i);
            // The outermost centres are half a cell from the edge and count as border. The next
            // ring, at one and a half cells, doesn't.
            const bool isBorder = std::max(std::fabs(p.x), std::fabs(p.y)) > HALF_WIDTH - TRN_CELL;
            m_isOpen.push_back(!isBorder && PathLocate(*testMap.paths, {p.x, p.y}));
        }
    }
    // Returns the length of the shortest route (A*). The cells at the edge are never open, so a route can't leave the
    // grid.
    f32 FindRoute(const Vec2& from, const Vec2& to) {
        const s32 start = GetCell(from), goal = GetCell(to);
        using Candidate = std::pair<f32, s32>;            // the estimated length of a route through the cell, the cell
        // std::greater puts the smallest estimate on top; by default a priority_queue has the
        // largest there.
        std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> candidates;
        std::vector<f32> lengths(m_isOpen.size(), INFINITY);
        lengths[start] = 0;
        candidates.push({0, start});
        // The straight distance never overestimates the rest of a route, so the goal's length is
        // final once it reaches the top. If the goal can't be reached, the queue runs empty.
        while (!candidates.empty() && candidates.top().second != goal) {
            // A cell is queued again whenever a shorter way to it is found. Its older entries do
            // no harm: they use the current length, so the check below rejects their neighbours.
            const s32 cell = candidates.top().second;
            candidates.pop();
            // The eight neighbours. A step of SIDE is one row.
            for (s32 step : {-SIDE - 1, -SIDE, -SIDE + 1, -1, 1, SIDE - 1, SIDE, SIDE + 1}) {
                const s32 next = cell + step;
                const f32 length = lengths[cell] + Vec2Length(GetCentre(next) - GetCentre(cell));
                // The goal is allowed even if its cell is closed, because a walkable point can lie
                // in a cell whose centre is blocked. The start is never checked, for the same
                // reason.
                if ((!m_isOpen[next] && next != goal) || length >= lengths[next])
                    continue;
                lengths[next] = length;
                candidates.push({length + Vec2Length(to - GetCentre(next)), next});
            }
        }
        // INFINITY if there is no route.
        return lengths[goal];
    }

private:
    static constexpr s32 SIDE = 6 * TRN_CHUNK_CELLS;
    static Vec2 GetCentre(s32 cell) {
        // Cells are numbered row by row from the corner with the smallest x and y. Cell SIDE + 2
        // has its centre 2.5 cells along x and 1.5 cells along y from there.
        return {(f32(cell % SIDE) + 0.5f) * TRN_CELL - HALF_WIDTH, (f32(cell / SIDE) + 0.5f) * TRN_CELL - HALF_WIDTH};
    }
    static s32 GetCell(const Vec2& p) {
        // The casts round down only because points on the map give positive sums.
        return s32((p.y + HALF_WIDTH) / TRN_CELL) * SIDE + s32((p.x + HALF_WIDTH) / TRN_CELL);
    }

    std::vector<u8> m_isOpen;
};

#ifdef BENCH_DETOUR
// Detour with the same obstacles on flat ground, in cells of 12 units. Its y axis points up.
class DetourSearch {
public:
    explicit DetourSearch(TestMap& testMap) {
        const Owned<rcPolyMesh> mesh = BuildPolygons(testMap);
        dtNavMeshCreateParams parameters = {};
        parameters.verts = mesh->verts;
        parameters.vertCount = mesh->nverts;
        parameters.polys = mesh->polys;
        parameters.polyAreas = mesh->areas;
        parameters.polyFlags = mesh->flags;
        parameters.polyCount = mesh->npolys;
        // Must be the same limit that BuildPolygons gave to Recast, as it sets the layout of
        // `polys`.
        parameters.nvp = MAX_CORNERS;
        parameters.cs = parameters.ch = CELL;
        parameters.buildBvTree = true;
        std::ranges::copy(MINIMUM, parameters.bmin);
        std::ranges::copy(MAXIMUM, parameters.bmax);
        // Detour's node indexes have 16 bits by default, so this is the largest pool for a search.
        constexpr int maxNodes = 65535;
        u8* data = nullptr;
        int size = 0;
        // With DT_TILE_FREE_DATA, m_mesh takes ownership of `data` and frees it. m_query keeps a
        // pointer to m_mesh, so this object must stay where it is.
        const bool isCreated = dtCreateNavMeshData(&parameters, &data, &size) &&
                               dtStatusSucceed(m_mesh.init(data, size, DT_TILE_FREE_DATA)) &&
                               dtStatusSucceed(m_query.init(&m_mesh, maxNodes));
        ASSERT(isCreated);
    }
    int FindRoute(const Vec2& from, const Vec2& to) {
        constexpr int maxCount = 256;
        constexpr f32 searchExtent[] = {50, 50, 50};
        // The map's y becomes Detour's z, and the height is 0 on the flat ground.
        const f32 requested[2][3] = {{from.x, 0, from.y}, {to.x, 0, to.y}};
        f32 ends[2][3], corners[maxCount * 3];
        dtPolyRef endPolygons[2], route[maxCount];
        int routeCount = 0, cornerCount = 0;
        // Moves both ends to the nearest polygon within 50 units on each axis. findPath then
        // returns a chain of polygons, and findStraightPath turns it into corners.
        for (u32 i = 0; i < 2; ++i)
            m_query.findNearestPoly(requested[i], searchExtent, &m_filter, &endPolygons[i], ends[i]);
        m_query.findPath(endPolygons[0], endPolygons[1], ends[0], ends[1], &m_filter, route, &routeCount, maxCount);
        ASSERT(routeCount > 0);
        m_query.findStraightPath(ends[0], ends[1], route, routeCount, corners, nullptr, nullptr, &cornerCount,
                                 maxCount);
        // The number of corners, where GridSearch returns a length. PathRoutes doesn't compare the
        // results.
        return cornerCount;
    }

private:
    template <typename T>
    using Owned = std::unique_ptr<T, void (*)(T*)>;

    static constexpr int MAX_CORNERS = 6;             // of a polygon
    // The height range is one cell below and one above zero, so a span from 0 to 1 has its top at
    // -12 + 12 = 0.
    static constexpr f32 CELL = 12, MINIMUM[] = {-HALF_WIDTH, -CELL, -HALF_WIDTH},
                         MAXIMUM[] = {HALF_WIDTH, CELL, HALF_WIDTH};

    // Returns the polygons of the ground around the obstacles, built by Recast.
    static Owned<rcPolyMesh> BuildPolygons(TestMap& testMap) {
        constexpr int side = int(2 * HALF_WIDTH / CELL), characterHeight = 3, maxStep = 1;        // in cells
        constexpr int minRegionCells = 8, mergedRegionCells = 400;
        constexpr f32 maxContourError = 1.3f;                                                     // in cells
        rcContext context(false);
        const Owned<rcHeightfield> field(rcAllocHeightfield(), rcFreeHeightField);
        const Owned<rcCompactHeightfield> compact(rcAllocCompactHeightfield(), rcFreeCompactHeightfield);
        const Owned<rcContourSet> contours(rcAllocContourSet(), rcFreeContourSet);
        Owned<rcPolyMesh> mesh(rcAllocPolyMesh(), rcFreePolyMesh);
        rcCreateHeightfield(&context, *field, side, side, MINIMUM, MAXIMUM, CELL, CELL);
        // Gives each column one walkable span directly, without rasterizing triangles.
        for (int i = 0; i < side * side; ++i)
            rcAddSpan(&context, *field, i % side, i / side, 0, 1, RC_WALKABLE_AREA, 1);
        rcBuildCompactHeightfield(&context, characterHeight, maxStep, *field, *compact);
        // Obstacles must be cut out before the distance field and the regions are built, since
        // both follow the walkable area.
        for (const auto& outline : testMap.map.collision->outlines) {
            std::vector<f32> corners;
            // Leaves out the repeated fifth point, as the call expects four distinct corners.
            for (const CollPoint& point : std::span(outline).first(4))
                corners.insert(corners.end(), {point.position.x, 0, point.position.y});
            rcMarkConvexPolyArea(&context, corners.data(), 4, MINIMUM[1], MAXIMUM[1], RC_NULL_AREA, *compact);
        }
        rcBuildDistanceField(&context, *compact);
        rcBuildRegions(&context, *compact, 0, minRegionCells, mergedRegionCells);
        rcBuildContours(&context, *compact, maxContourError, 0, *contours);
        rcBuildPolyMesh(&context, *contours, MAX_CORNERS, *mesh);
        // Detour's default filter rejects polygons without any flag, so they all get one.
        std::fill_n(mesh->flags, mesh->npolys, 1);
        return mesh;
    }

    dtNavMesh      m_mesh;
    dtNavMeshQuery m_query;
    dtQueryFilter  m_filter;
};
#endif

// Finds 100 routes. The benchmark's argument is the approximate distance between the ends of each.
template <typename Peer>
void PathRoutes(benchmark::State& state) {
    TestMap testMap;
    Peer peer(testMap);
    std::vector<std::pair<Vec2, Vec2>> routes;
    while (routes.size() < 100) {
        const Vec2 from = testMap.GetRandomWalkablePoint(), to = testMap.GetRandomWalkablePoint();
        // Accepts pairs within 20% of the requested distance: 1,200 to 1,800 for an argument of
        // 1,500.
        if (std::fabs(Vec2Length(to - from) / f32(state.range(0)) - 1) < 0.2f)
            routes.push_back({from, to});
    }
    // Has room for as many corners as DetourSearch allows.
    MapPoint corners[256];
    BenchCompare(state, [&] {
        for (const auto& [from, to] : routes)
            benchmark::DoNotOptimize(PathFindRoute(*testMap.paths, {from.x, from.y}, {to.x, to.y}, 1e5f, corners));
    }, [&] {
        for (const auto& [from, to] : routes)
            benchmark::DoNotOptimize(peer.FindRoute(from, to));
    });
}
BENCHMARK(PathRoutes<GridSearch>)->Name("PathRoutesVersusGrid")->Arg(1500)->Arg(10'000)->UseManualTime();
#ifdef BENCH_DETOUR
BENCHMARK(PathRoutes<DetourSearch>)->Name("PathRoutesVersusDetour")->Arg(1500)->Arg(10'000)->UseManualTime();
#endif

} // namespace
