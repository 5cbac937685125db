#include "Engine/AgentView/AvFootprint.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Map/MapQuery.h"

#include <algorithm>
#include <deque>
#include <map>

namespace IAgentView {

namespace {

constexpr f32 CELL = 3072, TERRAIN_SQUARE = 96;
constexpr u32 MOST_VERTICES = 512, MOST_CELLS = 256;
constexpr f32 TRAIL_STEPS = 63;
constexpr u32 HARD_GROUNDS[] = {8, 12, 28, 40}, SOFT_GROUNDS[] = {24, 44, 48};          // surface kinds

using Polygon = std::vector<TexturedVertex>;

struct Cell {
    std::deque<std::vector<Polygon>> prints;            // the oldest first
    HandlePtr<HGrDynaset> geometry;
    HandlePtr<HGrModel> model;
    u64 usedAt = 0;
};

struct Footprints {
    HandlePtr<HGrMaterial> material;
    std::map<std::pair<s32, s32>, Cell> cells;
    u64  clock = 0;
    Vec2 last = {NEVER, NEVER};
    Rect map;
    u32  columns = 0, rows = 0;
    std::vector<u16> trail;
} s;

// Along the lines on which x * normal.x + y * normal.y is a multiple of the terrain's squares.
void CutAlong(std::vector<Polygon>& pieces, Vec2 normal) {
    constexpr f32 ON_LINE = 1e-4f;
    const Vec2 origin = {s.map.left, s.map.top};
    const auto place = [&](const TexturedVertex& v) { return Vec2Dot(Flat(v.position) - origin, normal); };
    for (size_t i = 0; i < pieces.size(); ++i) {
        const auto [low, high] = std::ranges::minmax(pieces[i], {}, place);
        const f32 line = (std::floor((place(low) + 0.01f) / TERRAIN_SQUARE) + 1) * TERRAIN_SQUARE;
        if (line >= place(high) - 0.01f)
            continue;
        Polygon before, behind;
        for (size_t k = 0; k < pieces[i].size(); ++k) {
            const TexturedVertex &a = pieces[i][k], &b = pieces[i][(k + 1) % pieces[i].size()];
            const f32 da = place(a) - line, db = place(b) - line;
            if (da <= ON_LINE)
                before.push_back(a);
            if (da >= -ON_LINE)
                behind.push_back(a);
            if (std::min(da, db) < -ON_LINE && std::max(da, db) > ON_LINE) {
                const f32 t = da / (da - db);
                before.push_back({a.position + (b.position - a.position) * t, a.texture + (b.texture - a.texture) * t});
                behind.push_back(before.back());
            }
        }
        pieces[i] = std::move(before);
        pieces.push_back(std::move(behind));            // which a further line may cut
    }
}

Cell& CellAt(Vec2 point) {
    Cell& cell = s.cells[{MathFloorI(point.x / CELL), MathFloorI(point.y / CELL)}];
    cell.usedAt = ++s.clock;
    if (!cell.model) {
        cell.geometry.reset(GrDynasetCreate(TexturedVertex::FORMAT, 0));
        cell.model = ModelOfOnePart(cell.geometry.get(), s.material.get());
    }
    if (s.cells.size() > MOST_CELLS)
        s.cells.erase(std::ranges::min_element(s.cells, {}, [](const auto& pair) { return pair.second.usedAt; }));
    return cell;
}

void Rebuild(Cell& cell) {
    std::vector<TexturedVertex> vertices;
    std::vector<u16> indices;
    Box box;
    size_t kept = 0;
    for (auto print = cell.prints.rbegin(); print != cell.prints.rend(); ++print, ++kept) {
        size_t count = vertices.size();
        for (const Polygon& piece : *print)
            count += piece.size();
        if (count > MOST_VERTICES)
            break;
        for (const Polygon& piece : *print) {
            const size_t first = vertices.size();
            for (size_t i = 2; i < piece.size(); ++i)
                indices.insert(indices.end(), {u16(first), u16(first + i - 1), u16(first + i)});
            for (const TexturedVertex& vertex : piece)
                box.Add(vertices.emplace_back(vertex).position);
        }
    }
    cell.prints.erase(cell.prints.begin(), cell.prints.end() - kept);
    std::ranges::copy(vertices,
                      static_cast<TexturedVertex*>(GrDynasetLockVertices(cell.geometry.get(), u32(vertices.size()))));
    GrDynasetUnlockVertices(cell.geometry.get(), box.min, box.max);
    GrDynasetSetIndices(cell.geometry.get(), u32(indices.size()), indices.data());
    ModelSetUniformScale(cell.model.get(), 1);          // so that it learns its new bounds
}

}  // namespace

void AvFootprintInit() {
    constexpr u32 ON_THE_GROUND = 4;                    // sort order
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(AV_FILE_FOOTPRINTS), GR_TEX_FIXED_DETAIL));
    s.material = MaterialOf(texture.get(), BLEND_MULTIPLY_2X, LAYER_CLAMPED,
                            MATERIAL_WAITS | MATERIAL_NO_DEPTH_WRITE | MATERIAL_TWO_SIDED, ON_THE_GROUND);
    s.map = MapGetRect();
    s.columns = MathFloorU(s.map.GetSize().x / AvTrailGrid::CELL) + 1;
    s.rows = MathFloorU(s.map.GetSize().y / AvTrailGrid::CELL) + 1;
    s.trail.assign(size_t(s.columns) * s.rows, 0);
}

void AvFootprintShutdown() { s = {}; }

void AvFootprintAdd(const MapPoint& point, Vec2 direction, f32 scale, bool isRight, bool isSlim) {
    constexpr f32 LEAST_STEP = 3, ABOVE_GROUND = 1;
    const f32 length = 7 * scale;
    const Vec2 at = point.Flat();
    if (at.x - length < s.map.left || at.x + length > s.map.right || at.y - length < s.map.top ||
        at.y + length > s.map.bottom || Vec2Length(at - s.last) < LEAST_STEP)
        return;
    s.last = at;
    const u32 ground = MapGetSurfaceKind(point);
    if (point.plane != 0 || std::ranges::count(HARD_GROUNDS, ground))
        return;

    // The texture has two slim and two broad prints side by side, deep ones above faint ones.
    const f32 left = (isSlim ? 0.5f : 0) + (RandomU32() & 1 ? 0.25f : 0);
    const f32 top = std::ranges::count(SOFT_GROUNDS, ground) ? 0 : 0.5f;
    const Vec2 along = direction * length,
               across = Vec2{-direction.y, direction.x} * (isRight ? -length : length) * 0.5f;
    std::vector<Polygon> pieces(1);
    for (Vec2 corner : {Vec2{-1, 1}, Vec2{1, 1}, Vec2{1, -1}, Vec2{-1, -1}}) {
        const Vec2 position = at + across * corner.x + along * corner.y;
        pieces[0].push_back({{position.x, position.y, 0}, {left + (corner.x + 1) / 8, top + (1 - corner.y) / 4}});
    }
    // Cut along the edges of the terrain's triangles, each piece lies flat on one of them.
    for (Vec2 normal : {Vec2{1, 0}, Vec2{0, 1}, Vec2{-1, 1}})
        CutAlong(pieces, normal);
    for (Polygon& piece : pieces)
        for (TexturedVertex& vertex : piece)
            vertex.position.z = MapGetTerrainAltitude(Flat(vertex.position)) - ABOVE_GROUND;

    Cell& cell = CellAt(at);
    cell.prints.push_back(std::move(pieces));
    Rebuild(cell);
}

void AvFootprintCollect(const Vec3& centre, std::vector<HGrModel>& models) {
    const s32 x = MathFloorI(centre.x / CELL), y = MathFloorI(centre.y / CELL);
    for (auto& [place, cell] : s.cells)
        if (std::abs(place.first - x) <= 1 && std::abs(place.second - y) <= 1) {
            cell.usedAt = ++s.clock;
            models.push_back(cell.model.get());
        }
}

void AvFootprintRecordTrail(Vec2 point) {
    if (!(point.x >= s.map.left && point.x <= s.map.right && point.y >= s.map.top && point.y <= s.map.bottom))
        return;
    const Vec2 at = (point - Vec2{s.map.left, s.map.top}) * (1 / AvTrailGrid::CELL);
    const u32 column = std::min(u32(at.x), s.columns - 1), row = std::min(u32(at.y), s.rows - 1);
    u16& cell = s.trail[row * s.columns + column];
    if (cell)
        return;
    for (u32 y = std::max(row, 1u) - 1; y < std::min(row + 2, s.rows); ++y)
        for (u32 x = std::max(column, 1u) - 1; x < std::min(column + 2, s.columns); ++x) {
            const u16 other = s.trail[y * s.columns + x];
            const Vec2 there = {f32(x) + f32(other & 63) / TRAIL_STEPS, f32(y) + f32(other >> 6 & 63) / TRAIL_STEPS};
            if (other && Vec2LengthSq(there - at) < 1)
                return;
        }
    cell =
        u16(AvTrailGrid::FILLED | u32((at.y - f32(row)) * TRAIL_STEPS) << 6 | u32((at.x - f32(column)) * TRAIL_STEPS));
}

}  // namespace IAgentView

AvTrailGrid AgentViewGetFootprintGrid() { return {IAgentView::s.columns, IAgentView::s.rows, IAgentView::s.trail}; }
