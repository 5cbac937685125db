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

constexpr f32 CELL_SIZE = 3072, TERRAIN_SQUARE = 96;
constexpr u32 MAX_VERTICES = 512, MAX_CELLS = 256;
constexpr f32 TRAIL_STEPS = 63;
constexpr u32 HARD_GROUNDS[] = {8, 12, 28, 40}, SOFT_GROUNDS[] = {24, 44, 48};          // surface types

using Polygon = std::vector<GrTexturedVertex>;

// A vertex of a footprint with a relief, which is affected by the light.
struct ReliefVertex {
    static constexpr FvfWord FORMAT = GrTexturedVertex::FORMAT | GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL;
    Vec3 position, normal, tangent, binormal;
    Vec2 texture;
};
struct Print {
    std::vector<Polygon> pieces;
    Vec3 normal, tangent, binormal;                     // longer tangents make it look deeper
};

struct Cell {
    std::deque<Print> prints;                           // oldest first
    HandlePtr<HGrDynaset> geometry;
    HandlePtr<HGrModel> model;
    u64 usedAt = 0;
};

struct Footprints {
    HandlePtr<HGrMaterial> material;
    bool hasRelief = false;
    std::map<std::pair<s32, s32>, Cell> cells;
    u64  clock = 0;
    Vec2 lastPosition = {NEVER, NEVER};
    Rect mapRect;
    u32  columns = 0, rows = 0;
    std::vector<u16> trail;
} s_footprints;

// Cuts a convex polygon in two along a line. Returns the part before the line and the one beyond it. `getOffset`
// returns how far a vertex is beyond the line, and is negative before it. Vertices on the line belong to both parts,
// and so do the points where edges cross it.
template <typename GetOffset>
std::pair<Polygon, Polygon> CutPolygon(const Polygon& polygon, const GetOffset& getOffset) {
    constexpr f32 tolerance = 1e-4f;                    // a vertex that is this close to the line counts as on it
    Polygon nearPart, farPart;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const GrTexturedVertex &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
        const f32 fromOffset = getOffset(from), toOffset = getOffset(to);
        if (fromOffset <= tolerance)
            nearPart.push_back(from);
        if (fromOffset >= -tolerance)
            farPart.push_back(from);
        const bool crossesLine =
            std::min(fromOffset, toOffset) < -tolerance && std::max(fromOffset, toOffset) > tolerance;
        if (crossesLine) {
            const f32 fraction = fromOffset / (fromOffset - toOffset);
            const GrTexturedVertex crossing = {from.position + (to.position - from.position) * fraction,
                                               from.texture + (to.texture - from.texture) * fraction};
            nearPart.push_back(crossing);
            farPart.push_back(crossing);
        }
    }
    return {std::move(nearPart), std::move(farPart)};
}

// Cuts the pieces along the lines on which x * normal.x + y * normal.y is a multiple of TERRAIN_SQUARE.
void CutAlong(std::vector<Polygon>& pieces, Vec2 normal) {
    constexpr f32 minOverlap = 0.01f;                   // a piece that extends less beyond a line isn't cut there
    const Vec2 origin = {s_footprints.mapRect.left, s_footprints.mapRect.top};
    const auto getDistance = [&](const GrTexturedVertex& v) { return Vec2Dot(Flat(v.position) - origin, normal); };
    for (size_t i = 0; i < pieces.size(); ++i) {
        const auto [nearest, farthest] = std::ranges::minmax(pieces[i], {}, getDistance);
        const f32 minDistance = getDistance(nearest), maxDistance = getDistance(farthest);
        // The first line beyond the nearest vertex
        const f32 firstLine = (std::floor((minDistance + minOverlap) / TERRAIN_SQUARE) + 1) * TERRAIN_SQUARE;
        if (firstLine >= maxDistance - minOverlap)
            continue;
        auto [nearPart, farPart] =
            CutPolygon(pieces[i], [&](const GrTexturedVertex& v) { return getDistance(v) - firstLine; });
        pieces[i] = std::move(nearPart);
        pieces.push_back(std::move(farPart));           // cut at the next line when the loop reaches it
    }
}

// Returns the cell that contains a point, and creates it if necessary. If there are too many cells, the least recently
// used one is removed.
Cell& GetCell(Vec2 point) {
    Cell& cell = s_footprints.cells[{MathFloorI(point.x / CELL_SIZE), MathFloorI(point.y / CELL_SIZE)}];
    cell.usedAt = ++s_footprints.clock;
    if (!cell.model) {
        cell.geometry.reset(
            GrDynasetCreate(s_footprints.hasRelief ? ReliefVertex::FORMAT : GrTexturedVertex::FORMAT, 0));
        cell.model = GrPlainModel(cell.geometry.get(), s_footprints.material.get(), GR_LAYER_EFFECTS);
    }
    if (s_footprints.cells.size() > MAX_CELLS)
        s_footprints.cells.erase(
            std::ranges::min_element(s_footprints.cells, {}, [](const auto& pair) { return pair.second.usedAt; }));
    return cell;
}

template <typename Vertex>
Vertex MakeVertex(const GrTexturedVertex& corner, const Print& print) {
    if constexpr (std::is_same_v<Vertex, ReliefVertex>)
        return {corner.position, print.normal, print.tangent, print.binormal, corner.texture};
    else
        return corner;
}

size_t CountVertices(const Print& print) {
    size_t count = 0;
    for (const Polygon& piece : print.pieces)
        count += piece.size();
    return count;
}

// Adds the triangles of a print.
template <typename Vertex>
void AddPrint(const Print& print, std::vector<Vertex>& vertices, std::vector<u16>& indices, Box& box) {
    for (const Polygon& piece : print.pieces) {
        // Divide the piece into triangles that share its first vertex.
        const size_t first = vertices.size();
        for (size_t i = 2; i < piece.size(); ++i)
            indices.insert(indices.end(), {u16(first), u16(first + i - 1), u16(first + i)});
        for (const GrTexturedVertex& corner : piece) {
            vertices.push_back(MakeVertex<Vertex>(corner, print));
            box.Add(corner.position);
        }
    }
}

// Fills the cell's model with the newest prints that fit, and removes the others.
template <typename Vertex>
void Rebuild(Cell& cell) {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    Box box;
    size_t keptCount = 0;
    // The newest print is the last one, so go backwards.
    for (auto print = cell.prints.rbegin(); print != cell.prints.rend(); ++print, ++keptCount) {
        if (vertices.size() + CountVertices(*print) > MAX_VERTICES)
            break;
        AddPrint(*print, vertices, indices, box);
    }
    cell.prints.erase(cell.prints.begin(), cell.prints.end() - keptCount);
    std::ranges::copy(vertices, static_cast<Vertex*>(GrDynasetLockVertices(cell.geometry.get(), u32(vertices.size()))));
    GrDynasetUnlockVertices(cell.geometry.get(), box.min, box.max);
    GrDynasetSetIndices(cell.geometry.get(), u32(indices.size()), indices.data());
    ModelSetUniformScale(cell.model.get(), 1);          // updates the model's bounds
}

HandlePtr<HGrTexture> LoadTexture(u32 file) {
    return HandlePtr<HGrTexture>(GrTextureCreateFromFile(FileIdToName(file), GR_TEX_FIXED_DETAIL));
}

HandlePtr<HGrMaterial> MakeFlatMaterial() {
    constexpr u32 sortOrder = 4;
    return GrPlainMaterial(LoadTexture(AV_FILE_FOOTPRINTS).get(), GR_BLEND_MODULATE_2X, GR_LAYER_CLAMPED,
                           GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, sortOrder);
}

// The pass that brightens the ground where the print slopes towards the sun, and darkens it where it slopes away. The
// shader calculates the light on the slope (r0) minus that on level ground (r1), plus a neutral grey (c1).
GrMatWritePass MakeReliefPass() {
    static constexpr char shader[] = R"(ps_1_1
        def c0, 0, 0, 1, 0
        def c1, 0.5, 0.5, 0.5, 1
        tex t0
        dp3 r0, t0_bx2, v0_bx2
        dp3 r1, v0_bx2, c0
        sub r0, r0, r1
        add r0, r0, c1
    )";
    GrMatWritePass pass;
    pass.stages = {{0, {{D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                        {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MINFILTER, D3DTEXF_LINEAR},
                        {D3DSAMP_MIPFILTER, D3DTEXF_LINEAR}}}};
    pass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_DESTCOLOR},
                         {D3DRS_DESTBLEND, D3DBLEND_SRCCOLOR}};
    pass.words = {0, DX9_TEX_LIGHT | DX9_TEX_TANGENT_SPACE | DX9_TEX_TO_COLOR};
    pass.flags = DX9_PASS_NO_DEPTH_WRITE | DX9_PASS_FOG_GREY;
    pass.pixel = {shader, {}};
    return pass;
}

// Creates a material for prints that are affected by the light. Without shaders, it shows the flat texture.
HandlePtr<HGrMaterial> MakeReliefMaterial() {
    // Constants of the material file format
    constexpr u32 sortOrder = 3, multiply2x = 13, clamped = 0xC0;
    constexpr u16 translucent = 0x80, isLit = 0x2;
    GrMatWriteDesc desc;
    desc.textureCount = 2;
    desc.sortOrder = sortOrder;
    desc.flags = translucent | isLit;
    desc.layers = {{.op = multiply2x, .flags = clamped, .texture = 1}};
    desc.techniques = {{"low", {MakeReliefPass()}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    const HandlePtr<HGrTexture> bumps = LoadTexture(AV_FILE_FOOTPRINT_BUMPS), flat = LoadTexture(AV_FILE_FOOTPRINTS);
    const HGrTexture textures[] = {bumps.get(), flat.get()};
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(data.size()), data.data(), 2, textures, 0, nullptr,
                                                           GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE |
                                                               GR_MATERIAL_TWO_SIDED));
}

// How a footprint looks on a type of ground: its depth, and its row in the texture.
struct PrintLook { f32 depth; u32 row; };
PrintLook GetPrintLook(u32 ground) {
    constexpr f32 depths[] = {0, 1, 1, 4, 4, 1, 0.1f, 4, 1, 1, 2, 0.15f, 4};    // by group
    constexpr u32 snow = 12;
    if (!s_footprints.hasRelief)
        return {1, std::ranges::count(SOFT_GROUNDS, ground) ? 0u : 1u};
    const u32 group = GetGroundGroup(ground);
    return {group < std::size(depths) ? depths[group] : 1, group == snow ? 1u : 0u};
}

// Cuts a flat print along the edges of the terrain's triangles, and puts the pieces on the ground.
std::vector<Polygon> FitToTerrain(Polygon print) {
    constexpr f32 aboveGround = 1;
    std::vector<Polygon> pieces;
    pieces.push_back(std::move(print));
    for (Vec2 normal : {Vec2{1, 0}, Vec2{0, 1}, Vec2{-1, 1}})
        CutAlong(pieces, normal);
    for (Polygon& piece : pieces)
        for (GrTexturedVertex& vertex : piece)
            vertex.position.z = MapGetTerrainAltitude(Flat(vertex.position)) - aboveGround;
    return pieces;
}

// The texture has 4 x 2 images of prints.
constexpr Vec2 PRINT_IMAGE_SIZE = {0.25f, 0.5f};

// Returns the upper left corner of a print's image in the texture. Each row has two slim and two broad prints. The
// upper row has the deep ones.
Vec2 ChoosePrintImage(bool isSlim, u32 row) {
    const f32 firstColumn = isSlim ? 0.5f : 0, column = RandomU32() & 1 ? 0.25f : 0;
    return {firstColumn + column, 0.5f * f32(row)};
}

// Returns the rectangle that a print covers, as seen from above. `toFront` leads from its centre to the middle of its
// front edge, and `toOuterSide` to the middle of the edge that is away from the other foot. The right edge of the image
// is always on the outer side, so the same image serves both feet.
Polygon MakePrintOutline(Vec2 centre, Vec2 toFront, Vec2 toOuterSide, Vec2 image) {
    Polygon outline;
    for (Vec2 corner : {Vec2{-1, 1}, Vec2{1, 1}, Vec2{1, -1}, Vec2{-1, -1}}) {
        const Vec2 vertex = centre + toOuterSide * corner.x + toFront * corner.y;
        const Vec2 positionInImage = {(corner.x + 1) / 2, (1 - corner.y) / 2};      // from 0 to 1
        outline.push_back({{vertex.x, vertex.y, 0}, image + positionInImage * PRINT_IMAGE_SIZE});
    }
    return outline;
}

// Builds a print that follows the ground.
Print BuildPrint(const MapPoint& point, Vec2 direction, f32 length, bool isRight, bool isSlim) {
    const auto [depth, row] = GetPrintLook(MapGetSurfaceKind(point));
    const Vec2 image = ChoosePrintImage(isSlim, row);
    Print print;
    print.normal = MapGetSurfaceNormal(point);
    const auto projectOnGround = [&](Vec2 vector) {
        const Vec3 flat = {vector.x, vector.y, 0};
        return Vec3Normalize(flat - print.normal * Vec3Dot(flat, print.normal));
    };
    // Unit vectors on the slope. The cross product points to the left.
    const Vec3 ahead = projectOnGround(direction);
    const Vec3 outward = Vec3Cross(ahead, print.normal) * (isRight ? -1.0f : 1.0f);
    // On a slope, the print has the same length as on level ground, so it looks shorter from above.
    const Vec2 toFront = Flat(ahead) * length, toOuterSide = Flat(outward) * (length / 2);
    print.pieces = FitToTerrain(MakePrintOutline(point.Flat(), toFront, toOuterSide, image));
    print.tangent = outward * depth;                    // the directions of the texture's coordinates
    print.binormal = -ahead * depth;
    return print;
}

// Packs the trail's point in a cell as `AvTrailGrid` describes. `inCell` is its position in the cell, from 0 to 1.
u16 PackTrailPoint(Vec2 inCell) {
    const Vec2 steps = inCell * TRAIL_STEPS;
    return u16(AvTrailGrid::FILLED | u32(steps.y) << 6 | u32(steps.x));
}

// Returns the trail's point in a filled cell, in units of a cell.
Vec2 GetTrailPoint(u32 column, u32 row) {
    const u16 cell = s_footprints.trail[row * s_footprints.columns + column];
    return {f32(column) + f32(cell & 63) / TRAIL_STEPS, f32(row) + f32(cell >> 6 & 63) / TRAIL_STEPS};
}

// Returns true if this cell or one next to it already has a point less than a cell's width away from `trailPoint`.
bool IsNearTrail(Vec2 trailPoint, u32 column, u32 row) {
    for (u32 y = std::max(row, 1u) - 1; y < std::min(row + 2, s_footprints.rows); ++y) {
        for (u32 x = std::max(column, 1u) - 1; x < std::min(column + 2, s_footprints.columns); ++x) {
            const bool isFilled = s_footprints.trail[y * s_footprints.columns + x];
            if (isFilled && Vec2LengthSq(GetTrailPoint(x, y) - trailPoint) < 1)
                return true;
        }
    }
    return false;
}

}  // namespace

void AvFootprintInit() {
    const u32 caps = GrDevGetSetting(nullptr, GR_SETTING_CAPS);
    s_footprints.hasRelief = caps & DX_CAP_PIXEL_SHADERS && caps & DX_CAP_VERTEX_SHADERS && !(caps & DX_CAP_DIRECT3D_8);
    s_footprints.material = s_footprints.hasRelief ? MakeReliefMaterial() : MakeFlatMaterial();
    s_footprints.mapRect = MapGetRect();
    s_footprints.columns = MathFloorU(s_footprints.mapRect.GetSize().x / AvTrailGrid::CELL) + 1;
    s_footprints.rows = MathFloorU(s_footprints.mapRect.GetSize().y / AvTrailGrid::CELL) + 1;
    s_footprints.trail.assign(size_t(s_footprints.columns) * s_footprints.rows, 0);
}

void AvFootprintShutdown() { s_footprints = {}; }

// Leaves a footprint, unless the ground is hard or the last print is too close.
void AvFootprintAdd(const MapPoint& point, Vec2 direction, f32 scale, bool isRight, bool isSlim) {
    constexpr f32 minStep = 3, usualLength = 7;
    const f32 length = usualLength * scale;
    const Vec2 position = point.Flat();
    const Rect& map = s_footprints.mapRect;
    const bool isOutside = position.x - length < map.left || position.x + length > map.right ||
                           position.y - length < map.top || position.y + length > map.bottom;
    if (isOutside || Vec2Length(position - s_footprints.lastPosition) < minStep)
        return;
    s_footprints.lastPosition = position;
    if (point.plane != 0 || std::ranges::count(HARD_GROUNDS, MapGetSurfaceKind(point)))
        return;
    Print print = BuildPrint(point, direction, length, isRight, isSlim);
    Cell& cell = GetCell(position);
    cell.prints.push_back(std::move(print));
    if (s_footprints.hasRelief)
        Rebuild<ReliefVertex>(cell);
    else
        Rebuild<GrTexturedVertex>(cell);
}

void AvFootprintCollect(const Vec3& centre, std::vector<HGrModel>& models) {
    const s32 x = MathFloorI(centre.x / CELL_SIZE), y = MathFloorI(centre.y / CELL_SIZE);
    for (auto& [index, cell] : s_footprints.cells)
        if (std::abs(index.first - x) <= 1 && std::abs(index.second - y) <= 1) {
            cell.usedAt = ++s_footprints.clock;
            models.push_back(cell.model.get());
        }
}

// Records a point where the player has walked, unless the trail already has one nearby.
void AvFootprintRecordTrail(Vec2 point) {
    const Rect& map = s_footprints.mapRect;
    if (!(point.x >= map.left && point.x <= map.right && point.y >= map.top && point.y <= map.bottom))
        return;
    const Vec2 trailPoint = (point - Vec2{map.left, map.top}) * (1 / AvTrailGrid::CELL);
    const u32 column = std::min(u32(trailPoint.x), s_footprints.columns - 1);
    const u32 row = std::min(u32(trailPoint.y), s_footprints.rows - 1);
    u16& cell = s_footprints.trail[row * s_footprints.columns + column];
    if (cell || IsNearTrail(trailPoint, column, row))
        return;
    cell = PackTrailPoint(trailPoint - Vec2{f32(column), f32(row)});
}

}  // namespace IAgentView

AvTrailGrid AgentViewGetFootprintGrid() {
    return {IAgentView::s_footprints.columns, IAgentView::s_footprints.rows, IAgentView::s_footprints.trail};
}
