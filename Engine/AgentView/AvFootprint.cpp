#include "Engine/AgentView/AvFootprint.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Map/MapQuery.h"
#include "Host/Direct3D/D3DTypes.h"

#include <algorithm>
#include <deque>
#include <map>

namespace IAgentView {

namespace {

constexpr f32 CELL = 3072, TERRAIN_SQUARE = 96;
constexpr u32 MAX_VERTICES = 512, MOST_CELLS = 256;
constexpr f32 TRAIL_STEPS = 63;
constexpr u32 HARD_GROUNDS[] = {8, 12, 28, 40}, SOFT_GROUNDS[] = {24, 44, 48};          // surface kinds

using Polygon = std::vector<GrTexturedVertex>;

// For prints with a relief, which the light falls on
struct ReliefVertex {
    static constexpr FvfWord FORMAT = GrTexturedVertex::FORMAT | GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL;
    Vec3 position, normal, tangent, binormal;
    Vec2 texture;
};
struct Print {
    std::vector<Polygon> pieces;
    Vec3 normal, tangent, binormal;                     // the longer the last two, the deeper it looks
};

struct Cell {
    std::deque<Print> prints;                           // the oldest first
    HandlePtr<HGrDynaset> geometry;
    HandlePtr<HGrModel> model;
    u64 usedAt = 0;
};

struct Footprints {
    HandlePtr<HGrMaterial> material;
    bool hasRelief = false;
    std::map<std::pair<s32, s32>, Cell> cells;
    u64  clock = 0;
    Vec2 last = {NEVER, NEVER};
    Rect map;
    u32  columns = 0, rows = 0;
    std::vector<u16> trail;
} s;

// Along the lines on which x * normal.x + y * normal.y is a multiple of the terrain's squares.
void CutAlong(std::vector<Polygon>& pieces, Vec2 normal) {
    constexpr f32 onLine = 1e-4f;
    const Vec2 origin = {s.map.left, s.map.top};
    const auto place = [&](const GrTexturedVertex& v) { return Vec2Dot(Flat(v.position) - origin, normal); };
    for (size_t i = 0; i < pieces.size(); ++i) {
        const auto [low, high] = std::ranges::minmax(pieces[i], {}, place);
        const f32 line = (std::floor((place(low) + 0.01f) / TERRAIN_SQUARE) + 1) * TERRAIN_SQUARE;
        if (line >= place(high) - 0.01f)
            continue;
        Polygon before, behind;
        for (size_t k = 0; k < pieces[i].size(); ++k) {
            const GrTexturedVertex &a = pieces[i][k], &b = pieces[i][(k + 1) % pieces[i].size()];
            const f32 da = place(a) - line, db = place(b) - line;
            if (da <= onLine)
                before.push_back(a);
            if (da >= -onLine)
                behind.push_back(a);
            if (std::min(da, db) < -onLine && std::max(da, db) > onLine) {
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
        cell.geometry.reset(GrDynasetCreate(s.hasRelief ? ReliefVertex::FORMAT : GrTexturedVertex::FORMAT, 0));
        cell.model = GrPlainModel(cell.geometry.get(), s.material.get(), GR_LAYER_EFFECTS);
    }
    if (s.cells.size() > MOST_CELLS)
        s.cells.erase(std::ranges::min_element(s.cells, {}, [](const auto& pair) { return pair.second.usedAt; }));
    return cell;
}

template <typename Vertex>
Vertex MakeVertex(const GrTexturedVertex& corner, const Print& print) {
    if constexpr (std::is_same_v<Vertex, ReliefVertex>)
        return {corner.position, print.normal, print.tangent, print.binormal, corner.texture};
    else
        return corner;
}

template <typename Vertex>
void Rebuild(Cell& cell) {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    Box box;
    size_t kept = 0;
    for (auto print = cell.prints.rbegin(); print != cell.prints.rend(); ++print, ++kept) {
        size_t count = vertices.size();
        for (const Polygon& piece : print->pieces)
            count += piece.size();
        if (count > MAX_VERTICES)
            break;
        for (const Polygon& piece : print->pieces) {
            const size_t first = vertices.size();
            for (size_t i = 2; i < piece.size(); ++i)
                indices.insert(indices.end(), {u16(first), u16(first + i - 1), u16(first + i)});
            for (const GrTexturedVertex& vertex : piece)
                box.Add(vertices.emplace_back(MakeVertex<Vertex>(vertex, *print)).position);
        }
    }
    cell.prints.erase(cell.prints.begin(), cell.prints.end() - kept);
    std::ranges::copy(vertices, static_cast<Vertex*>(GrDynasetLockVertices(cell.geometry.get(), u32(vertices.size()))));
    GrDynasetUnlockVertices(cell.geometry.get(), box.min, box.max);
    GrDynasetSetIndices(cell.geometry.get(), u32(indices.size()), indices.data());
    ModelSetUniformScale(cell.model.get(), 1);          // so that it learns its new bounds
}

HandlePtr<HGrTexture> LoadTexture(u32 file) {
    return HandlePtr<HGrTexture>(GrTextureCreateFromFile(FileIdToName(file), GR_TEX_FIXED_DETAIL));
}

HandlePtr<HGrMaterial> MakeFlatMaterial() {
    constexpr u32 onTheGround = 4;                      // sort order
    return GrPlainMaterial(LoadTexture(AV_FILE_FOOTPRINTS).get(), GR_BLEND_MODULATE_2X, GR_LAYER_CLAMPED,
                      GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, onTheGround);
}

// The ground gets brighter where the print slopes towards the sun, and darker where it slopes away. Without shaders it
// is the flat picture.
HandlePtr<HGrMaterial> MakeReliefMaterial() {
    constexpr char shader[] = R"(ps_1_1
        def c0, 0, 0, 1, 0
        def c1, 0.5, 0.5, 0.5, 1
        tex t0
        dp3 r0, t0_bx2, v0_bx2
        dp3 r1, v0_bx2, c0
        sub r0, r0, r1
        add r0, r0, c1
    )";
    constexpr u32 onTheGround = 3, multiply2x = 13, clamped = 0xC0;            // as material files count them
    constexpr u16 translucent = 0x80, isLit = 0x2;
    GrMatWritePass pass;
    pass.stages = {{0, {{D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                        {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MINFILTER, D3DTEXF_LINEAR},
                        {D3DSAMP_MIPFILTER, D3DTEXF_LINEAR}}}};
    pass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_DESTCOLOR},
                         {D3DRS_DESTBLEND, D3DBLEND_SRCCOLOR}};
    pass.words = {0, DX9_TEX_LIGHT | DX9_TEX_TANGENT_SPACE | DX9_TEX_TO_COLOR};
    pass.flags = DX9_PASS_NO_DEPTH_WRITE | DX9_PASS_FOG_GREY;
    pass.pixel = {shader, {}};
    GrMatWriteDesc desc;
    desc.textureCount = 2;
    desc.sortOrder = onTheGround;
    desc.flags = translucent | isLit;
    desc.layers = {{.op = multiply2x, .flags = clamped, .texture = 1}};
    desc.techniques = {{"low", {pass}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    const HandlePtr<HGrTexture> bumps = LoadTexture(AV_FILE_FOOTPRINT_BUMPS), flat = LoadTexture(AV_FILE_FOOTPRINTS);
    const HGrTexture textures[] = {bumps.get(), flat.get()};
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(data.size()), data.data(), 2, textures, 0, nullptr,
                                                           GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE |
                                                               GR_MATERIAL_TWO_SIDED));
}

// What the ground makes of a print: how deep it looks, and which row of the texture it is from.
struct PrintLook { f32 depth; u32 row; };
PrintLook LookOn(u32 ground) {
    constexpr f32 depths[] = {0, 1, 1, 4, 4, 1, 0.1f, 4, 1, 1, 2, 0.15f, 4};  // for each four kinds of surface
    constexpr u32 snow = 12;
    if (!s.hasRelief)
        return {1, std::ranges::count(SOFT_GROUNDS, ground) ? 0u : 1u};
    return {ground / 4 < std::size(depths) ? depths[ground / 4] : 1, ground / 4 == snow ? 1u : 0u};
}

}  // namespace

void AvFootprintInit() {
    const u32 caps = GrDevGetSetting(nullptr, GR_SETTING_CAPS);
    s.hasRelief = caps & DX_CAP_PIXEL_SHADERS && caps & DX_CAP_VERTEX_SHADERS && !(caps & DX_CAP_DIRECT3D_8);
    s.material = s.hasRelief ? MakeReliefMaterial() : MakeFlatMaterial();
    s.map = MapGetRect();
    s.columns = MathFloorU(s.map.GetSize().x / AvTrailGrid::CELL) + 1;
    s.rows = MathFloorU(s.map.GetSize().y / AvTrailGrid::CELL) + 1;
    s.trail.assign(size_t(s.columns) * s.rows, 0);
}

void AvFootprintShutdown() { s = {}; }

void AvFootprintAdd(const MapPoint& point, Vec2 direction, f32 scale, bool isRight, bool isSlim) {
    constexpr f32 leastStep = 3, aboveGround = 1;
    const f32 length = 7 * scale;
    const Vec2 at = point.Flat();
    if (at.x - length < s.map.left || at.x + length > s.map.right || at.y - length < s.map.top ||
        at.y + length > s.map.bottom || Vec2Length(at - s.last) < leastStep)
        return;
    s.last = at;
    const u32 ground = MapGetSurfaceKind(point);
    if (point.plane != 0 || std::ranges::count(HARD_GROUNDS, ground))
        return;

    // The texture has two slim and two broad prints side by side, deep ones above faint ones.
    const f32 left = (isSlim ? 0.5f : 0) + (RandomU32() & 1 ? 0.25f : 0);
    const auto [depth, row] = LookOn(ground);
    const f32 top = 0.5f * f32(row);
    Print print;
    print.normal = MapGetSurfaceNormal(point);
    const auto onGround = [&](Vec2 way) {
        const Vec3 flat = {way.x, way.y, 0};
        return Vec3Normalize(flat - print.normal * Vec3Dot(flat, print.normal));
    };
    // On a slope it is as long as on the level, and so looks shorter from above.
    const Vec3 ahead = onGround(direction), aside = Vec3Cross(ahead, print.normal) * (isRight ? -1.0f : 1.0f);
    const Vec2 along = Flat(ahead) * length, across = Flat(aside) * (length / 2);
    std::vector<Polygon>& pieces = print.pieces;
    pieces.resize(1);
    for (Vec2 corner : {Vec2{-1, 1}, Vec2{1, 1}, Vec2{1, -1}, Vec2{-1, -1}}) {
        const Vec2 position = at + across * corner.x + along * corner.y;
        pieces[0].push_back({{position.x, position.y, 0}, {left + (corner.x + 1) / 8, top + (1 - corner.y) / 4}});
    }
    // Cut along the edges of the terrain's triangles, each piece lies flat on one of them.
    for (Vec2 normal : {Vec2{1, 0}, Vec2{0, 1}, Vec2{-1, 1}})
        CutAlong(pieces, normal);
    for (Polygon& piece : pieces)
        for (GrTexturedVertex& vertex : piece)
            vertex.position.z = MapGetTerrainAltitude(Flat(vertex.position)) - aboveGround;

    print.tangent = aside * depth;                      // the ways of the texture's coordinates
    print.binormal = -ahead * depth;

    Cell& cell = CellAt(at);
    cell.prints.push_back(std::move(print));
    (s.hasRelief ? Rebuild<ReliefVertex> : Rebuild<GrTexturedVertex>)(cell);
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
