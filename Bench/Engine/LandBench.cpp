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

// What is asked of the ground in every frame, on a hilly map of 6 x 6 chunks with 1500 things in the way.

namespace {

constexpr f32  REACH = 3 * TRN_CHUNK;
constexpr Rect RECT = {-REACH, -REACH, REACH, REACH};
constexpr u32  QUERIES = 1000;

struct Land {
    Land() {
        TArray<u8> terrain;
        const auto height = [](const Vec2& p) { return -300 + 150 * std::sin(p.x / 700) * std::sin(p.y / 900); };
        TrnDataBloat(RECT, GroundWrite({RECT, height}), progress, terrain);
        map.params = {RECT, 0};
        map.props = PropsCreate(RECT);
        map.zones = ZnCreate(RECT);
        map.terrain = TrnImport(RECT, 0, terrain, {}, progress);
        map.collision = std::make_unique<Collision>();
        for (u32 i = 0; i < 1500; ++i) {
            const Vec2 at = Anywhere(), side = {random.NextFloat() * 120 + 30, random.NextFloat() * 120 + 30};
            const Vec2 other = {-side.y, side.x};
            auto& outline = map.collision->outlines.emplace_back();
            for (const Vec2& corner : {at, at + side, at + side + other, at + other, at})
                outline.push_back({corner, 0});
        }
        paths = BuildPaths();
    }
    Vec2 Anywhere() { return Vec2{random.NextFloat() * 2 - 1, random.NextFloat() * 2 - 1} * (REACH * 0.9f); }
    Vec2 Walkable() {
        while (true)
            if (const Vec2 p = Anywhere(); PathLocate(*paths, {p.x, p.y}))
                return p;
    }
    PathPtr BuildPaths() {
        TArray<u8> bloated;
        PathBloat(map, GroundWritePaths({{200 - REACH, 200 - REACH}}), progress, bloated);
        return PathImport({}, bloated, progress);
    }

    CRandomLcg random;
    MsProgress progress;
    MapRecord  map;
    PathPtr    paths;
};

// Heights in rows, mixed between the four nearest: the least that a query can cost. Ours looks under a disc.
class PlainHeights {
public:
    explicit PlainHeights(const TrnTerrain& terrain) {
        for (u32 row = 0; row < SIDE; ++row)
            for (u32 column = 0; column < SIDE; ++column)
                m_heights.push_back(TrnHeightAt(terrain, column, row));
    }
    f32 At(const Vec2& p) const {
        const f32 x = std::clamp((p.x + REACH) / TRN_CELL, 0.0f, SIDE - 2.0f);
        const f32 y = std::clamp((REACH - p.y) / TRN_CELL, 0.0f, SIDE - 2.0f);
        const f32* at = &m_heights[u32(y) * SIDE + u32(x)];
        const f32 right = x - f32(u32(x)), down = y - f32(u32(y));
        const f32 upper = at[0] + (at[1] - at[0]) * right, lower = at[SIDE] + (at[SIDE + 1] - at[SIDE]) * right;
        return upper + (lower - upper) * down;
    }

private:
    static constexpr u32 SIDE = 6 * TRN_CHUNK_CELLS + 1;
    std::vector<f32> m_heights;
};

void TerrainAltitude(benchmark::State& state) {
    Land land;
    const PlainHeights plain(*land.map.terrain);
    std::vector<Vec2> points(QUERIES);
    std::ranges::generate(points, [&] { return land.Anywhere(); });
    f32 altitude;
    BenchCompare(state, [&] {
        for (const Vec2& p : points)
            benchmark::DoNotOptimize(TrnQueryAltitude(*land.map.terrain, p, 0, &altitude));
    }, [&] {
        for (const Vec2& p : points)
            benchmark::DoNotOptimize(altitude = plain.At(p));
    });
}
BENCHMARK(TerrainAltitude)->UseManualTime();

// The mouse over the ground, beside steps of half a cell until they are under it
void TerrainRay(benchmark::State& state) {
    Land land;
    const PlainHeights plain(*land.map.terrain);
    std::vector<std::pair<Vec3, Vec3>> rays;
    for (u32 i = 0; i < QUERIES; ++i) {
        const Vec2 from = land.Anywhere() * 0.5f, way = land.Anywhere() * 0.4f;
        rays.push_back({{from.x, from.y, -900}, Vec3Normalize({way.x, way.y, 600})});
    }
    BenchCompare(state, [&] {
        for (const auto& [from, way] : rays) {
            f32 distance = 10'000;
            benchmark::DoNotOptimize(TrnIntersectRay(*land.map.terrain, from, way, distance));
        }
    }, [&] {
        for (auto [at, way] : rays) {
            while (at.z < plain.At({at.x, at.y}))
                at += way * (TRN_CELL / 2);
            benchmark::DoNotOptimize(at);
        }
    });
}
BENCHMARK(TerrainRay)->UseManualTime();

void PathBuilding(benchmark::State& state) {
    Land land;
    for (auto _ : state)
        benchmark::DoNotOptimize(land.BuildPaths());
    state.counters["trapezoids"] = f64(land.paths->trapezoids.size());
}
BENCHMARK(PathBuilding)->Unit(benchmark::kMillisecond);

// A* from cell to cell of the terrain, which knows nothing finer
class GridSearch {
public:
    explicit GridSearch(Land& land) {
        for (s32 i = 0; i < SIDE * SIDE; ++i) {
            const Vec2 p = Centre(i);
            const bool isBorder = std::max(std::fabs(p.x), std::fabs(p.y)) > REACH - TRN_CELL;
            m_isOpen.push_back(!isBorder && PathLocate(*land.paths, {p.x, p.y}));
        }
    }
    f32 Search(const Vec2& from, const Vec2& to) {
        const s32 goal = CellOf(to);
        std::priority_queue<std::pair<f32, s32>, std::vector<std::pair<f32, s32>>, std::greater<>> open;
        std::vector<f32> lengths(m_isOpen.size(), INFINITY);
        lengths[CellOf(from)] = 0;
        for (open.push({0, CellOf(from)}); !open.empty() && open.top().second != goal;) {
            const s32 at = open.top().second;
            open.pop();
            for (s32 step : {-SIDE - 1, -SIDE, -SIDE + 1, -1, 1, SIDE - 1, SIDE, SIDE + 1}) {
                const s32 next = at + step;
                const f32 length = lengths[at] + Vec2Length(Centre(next) - Centre(at));
                if ((m_isOpen[next] || next == goal) && length < lengths[next])
                    open.push({(lengths[next] = length) + Vec2Length(to - Centre(next)), next});
            }
        }
        return lengths[goal];
    }

private:
    static constexpr s32 SIDE = 6 * TRN_CHUNK_CELLS;
    static Vec2 Centre(s32 cell) {
        return {(f32(cell % SIDE) + 0.5f) * TRN_CELL - REACH, (f32(cell / SIDE) + 0.5f) * TRN_CELL - REACH};
    }
    static s32 CellOf(const Vec2& p) { return s32((p.y + REACH) / TRN_CELL) * SIDE + s32((p.x + REACH) / TRN_CELL); }

    std::vector<u8> m_isOpen;
};

#ifdef BENCH_DETOUR
// The same things in the way on level ground, as fine as 12 units. Its y is up.
class DetourSearch {
public:
    explicit DetourSearch(Land& land) {
        constexpr f32 cell = 12, low[] = {-REACH, -cell, -REACH}, high[] = {REACH, cell, REACH};
        constexpr int side = int(2 * REACH / cell), CORNERS = 6, nodes = 65535;
        rcContext context(false);
        const Own<rcHeightfield> field(rcAllocHeightfield(), rcFreeHeightField);
        const Own<rcCompactHeightfield> compact(rcAllocCompactHeightfield(), rcFreeCompactHeightfield);
        const Own<rcContourSet> contours(rcAllocContourSet(), rcFreeContourSet);
        const Own<rcPolyMesh> mesh(rcAllocPolyMesh(), rcFreePolyMesh);
        rcCreateHeightfield(&context, *field, side, side, low, high, cell, cell);
        for (int i = 0; i < side * side; ++i)
            rcAddSpan(&context, *field, i % side, i / side, 0, 1, RC_WALKABLE_AREA, 1);
        rcBuildCompactHeightfield(&context, 3, 1, *field, *compact);
        for (const auto& outline : land.map.collision->outlines) {
            std::vector<f32> corners;
            for (const CollPoint& point : std::span(outline).first(4))
                corners.insert(corners.end(), {point.position.x, 0, point.position.y});
            rcMarkConvexPolyArea(&context, corners.data(), 4, low[1], high[1], RC_NULL_AREA, *compact);
        }
        rcBuildDistanceField(&context, *compact);
        rcBuildRegions(&context, *compact, 0, 8, 400);
        rcBuildContours(&context, *compact, 1.3f, 0, *contours);
        rcBuildPolyMesh(&context, *contours, CORNERS, *mesh);
        std::fill_n(mesh->flags, mesh->npolys, 1);

        dtNavMeshCreateParams in = {};
        in.verts = mesh->verts;
        in.vertCount = mesh->nverts;
        in.polys = mesh->polys;
        in.polyAreas = mesh->areas;
        in.polyFlags = mesh->flags;
        in.polyCount = mesh->npolys;
        in.nvp = CORNERS;
        in.cs = in.ch = cell;
        in.buildBvTree = true;
        std::ranges::copy(low, in.bmin);
        std::ranges::copy(high, in.bmax);
        u8* data = nullptr;
        int size = 0;
        const bool isMade = dtCreateNavMeshData(&in, &data, &size) &&
                            dtStatusSucceed(m_mesh.init(data, size, DT_TILE_FREE_DATA)) &&
                            dtStatusSucceed(m_query.init(&m_mesh, nodes));
        ASSERT(isMade);
    }
    int Search(const Vec2& from, const Vec2& to) {
        constexpr int most = 256;
        constexpr f32 NEAR[] = {50, 50, 50};
        const f32 wanted[2][3] = {{from.x, 0, from.y}, {to.x, 0, to.y}};
        f32 ends[2][3], corners[most * 3];
        dtPolyRef polygons[2], way[most];
        int wayCount = 0, cornerCount = 0;
        for (u32 i = 0; i < 2; ++i)
            m_query.findNearestPoly(wanted[i], NEAR, &m_filter, &polygons[i], ends[i]);
        m_query.findPath(polygons[0], polygons[1], ends[0], ends[1], &m_filter, way, &wayCount, most);
        ASSERT(wayCount > 0);
        m_query.findStraightPath(ends[0], ends[1], way, wayCount, corners, nullptr, nullptr, &cornerCount, most);
        return cornerCount;
    }

private:
    template <typename T>
    using Own = std::unique_ptr<T, void (*)(T*)>;

    dtNavMesh      m_mesh;
    dtNavMeshQuery m_query;
    dtQueryFilter  m_filter;
};
#endif

// A hundred routes of about the given length
template <typename Peer>
void Routes(benchmark::State& state) {
    Land land;
    Peer peer(land);
    std::vector<std::pair<Vec2, Vec2>> routes;
    while (routes.size() < 100)
        if (const Vec2 from = land.Walkable(), to = land.Walkable();
            std::fabs(Vec2Length(to - from) / f32(state.range(0)) - 1) < 0.2f)
            routes.push_back({from, to});
    MapPoint corners[256];
    BenchCompare(state, [&] {
        for (const auto& [from, to] : routes)
            benchmark::DoNotOptimize(PathFindRoute(*land.paths, {from.x, from.y}, {to.x, to.y}, 1e5f, corners));
    }, [&] {
        for (const auto& [from, to] : routes)
            benchmark::DoNotOptimize(peer.Search(from, to));
    });
}
BENCHMARK(Routes<GridSearch>)->Name("PathRoutesBesideGrid")->Arg(1500)->Arg(10'000)->UseManualTime();
#ifdef BENCH_DETOUR
BENCHMARK(Routes<DetourSearch>)->Name("PathRoutesBesideDetour")->Arg(1500)->Arg(10'000)->UseManualTime();
#endif

} // namespace
