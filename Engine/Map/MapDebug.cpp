#include "Engine/Map/MapDebug.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Map/MapVis.h"

#include <algorithm>

namespace {

constexpr u32 SQUARE_CELLS = 2;                   // of the terrain, to a square of what can be seen
constexpr u32 BOTH_SIDES = GR_MATERIAL_TWO_SIDED;

HandlePtr<HGrModel> BuildSquares(const MapRecord& map, const TrnVertex& eye) {
    constexpr u32 around = 16;
    constexpr f32 lift = 10, half = 0.45f * SQUARE_CELLS * TRN_CELL;
    constexpr GrColor seen = 0x6000FF00, hidden = 0x60FF0000, own = 0x600000FF;
    const MapVisibilityBits bits = MapGetVisibilityBits(0, 0);
    const TrnCells cells = TrnQueryCells(*map.terrain);
    const TrnRange squares = {eye.column - std::min(eye.column, around), eye.row - std::min(eye.row, around),
                              std::min(eye.column + around + 1, cells.columns / SQUARE_CELLS),
                              std::min(eye.row + around + 1, cells.rows / SQUARE_CELLS)};
    std::vector<GrColoredVertex> vertices;
    squares.ForEach([&](u32 column, u32 row) {
        const GrColor color =
            column == eye.column && row == eye.row ? own : bits.Test(s32(column), s32(row)) ? seen : hidden;
        const Vec2 centre = Vec2{map.params.rect.left, map.params.rect.bottom} +
                            Vec2{f32(column) + 0.5f, -0.5f - f32(row)} * (SQUARE_CELLS * TRN_CELL);
        for (const Vec2& off : {Vec2{-1, -1}, Vec2{1, -1}, Vec2{-1, 1}, Vec2{1, 1}}) {
            const Vec2 p = centre + off * half;
            vertices.push_back({{p.x, p.y, MapGetTerrainAltitude(p) - lift}, color, {}});
        }
    });
    const HandlePtr<HGrTexture> white(GrTextureCreateSolidDefault(0xFFFFFFFF));
    constexpr u32 colored = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;
    return GrPlainModel(GrPlainSquares(vertices).get(),
                        GrPlainMaterial(white.get(), GR_BLEND_BY_ALPHA, colored, BOTH_SIDES).get());
}

// A texel for each square, with the eye in the middle: darker where it isn't seen, and again where its chunk isn't
HandlePtr<HGrModel> BuildChart(const MapRecord& map, const TrnVertex& eye) {
    constexpr u32 side = 256, chunkLevel = 4, overAll = 0x1E0;
    constexpr u16 beyondMap = 0x5555, WATER = 0x3391, withoutLowBits = 0xF7DE;
    const MapVisibilityBits squares = MapGetVisibilityBits(0, 0), chunks = MapGetVisibilityBits(0, chunkLevel);
    const TrnRange vertices = TrnQueryVertexBounds(*map.terrain);
    const TrnGridView<u8> textures = TrnMapTextureRange(*map.terrain, vertices);
    const std::span<const u16> colors = TrnGetLayerColors(*map.terrain);
    std::vector<u16> pixels;
    TrnRange{0, 0, side, side}.ForEach([&](u32 x, u32 y) {
        const s32 column = s32(eye.column + x - side / 2), row = s32(eye.row + y - side / 2);
        const u32 c = u32(column) * SQUARE_CELLS, r = u32(row) * SQUARE_CELLS;
        u16 color = c >= vertices.c1 || r >= vertices.r1                     ? beyondMap
                    : TrnHeightAt(*map.terrain, c, r) >= map.water->Height() ? WATER
                                                                             : colors[textures.At(c, r)];
        for (bool isSeen : {squares.Test(column, row), chunks.Test(column >> chunkLevel, row >> chunkLevel)})
            color = isSeen ? color : u16((color & withoutLowBits) / 2);
        pixels.push_back(color);
    });
    const u8* level = reinterpret_cast<const u8*>(pixels.data());
    const HandlePtr<HGrTexture> chart(GrTextureCreate(&level, IMG_RGB_565, {side, side}, 1, 0));
    const auto material = GrPlainMaterial(chart.get(), GR_BLEND_BY_ALPHA, 0, overAll);
    return HandlePtr<HGrModel>(GrModelCreateQuad({-1, -1, -0.4f, -0.2f}, 1, 0, material.get()));
}

} // namespace

void MapVisDrawDisplay(MapRecord& map, std::vector<HGrModel>& models) {
    const Rect& rect = map.params.rect;
    const auto square = [](f32 offset, f32 most) {
        return u32(std::clamp(offset, 0.0f, most - 1) / TRN_CELL) / SQUARE_CELLS;
    };
    const TrnVertex eye = {square(map.eye.x - rect.left, rect.Width()),
                           square(rect.bottom - map.eye.y, rect.Height())};
    const auto add = [&](HGrModel model) {
        GrModelsCaptureView(1, &model);
        models.push_back(model);
    };
    add((map.visibilitySquares = BuildSquares(map, eye)).get());
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {-1, -1, 1, 1}, 1);
    add((map.visibilityChart = BuildChart(map, eye)).get());
}

void MapCyclePropDisplayMode() { PropsCycleDisplayMode(*MapGetCurrent()->props); }

void MapToggleTerrainDisplay() { TrnToggleChunkBorders(*MapGetCurrent()->terrain); }

void MapToggleOccluderDisplay() {
    LogPrintf(LOG_DEBUG, "Occlusion plane rendering is only enabled for Dev. build versions.");
}

void MapTogglePathDisplay() {
    constexpr u16 darkRed = 15 << 11;
    MapRecord& map = *MapGetCurrent();
    map.showsPaths = !map.showsPaths;
    HandlePtr<HGrTexture> texture;
    if (map.showsPaths) {
        const TrnCells cells = TrnQueryCells(*map.terrain);
        const std::vector<u8> blocked = PathFloodGrid(*map.path, map.params.rect);
        const u32 height = std::bit_ceil(cells.rows), width = std::max(std::bit_ceil(cells.columns), height);
        std::vector<u16> pixels;
        TrnRange{0, 0, width, height}.ForEach([&](u32 x, u32 y) {
            pixels.push_back(blocked[y * cells.rows / height * cells.columns + x * cells.columns / width] ? darkRed
                                                                                                          : 0);
        });
        const u8* level = reinterpret_cast<const u8*>(pixels.data());
        texture.reset(GrTextureCreate(&level, IMG_RGB_565, {width, height}, 1, 0));
    }
    TrnSetPathTexture(*map.terrain, texture.get());
}

void MapSetPathDebugDisplay(GrColor color) {
    constexpr f32 height = 100;
    constexpr u32 mostVertices = 40'000, segments = 16;
    MapRecord& map = *MapGetCurrent();
    if (std::exchange(map.pathModel, nullptr))
        return;
    std::vector<HandlePtr<HGrGeoset>> geosets;
    std::vector<GrLitVertex> vertices;
    const std::vector<Vec2> ends = PathCollectWalls(*map.path);
    for (size_t i = 0; i < ends.size(); i += 2) {
        for (const Vec2& end : {ends[i], ends[i + 1]})
            for (f32 up : {0.0f, height})
                vertices.push_back({{end.x, end.y, MapGetTerrainAltitude(end) - up}, {0, 0, -1}, {}});
        if (vertices.size() < mostVertices && i + 2 < ends.size())
            continue;
        geosets.push_back(GrPlainSquares(vertices));
        vertices.clear();
    }
    for (const MapObstacle& obstacle : PathGetObstacles(*map.path)) {
        const f32 ground = MapGetTerrainAltitude(obstacle.centre);
        geosets.emplace_back(GrBuildCylinder(obstacle.centre, {ground - height, ground}, obstacle.radius, segments));
    }
    if (geosets.empty())
        return;
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(color, BOTH_SIDES, 0));
    std::vector<HGrGeoset> parts;
    for (const auto& geoset : geosets)
        parts.push_back(geoset.get());
    map.pathModel.reset(GrModelCreate(u32(parts.size()), parts.data(), std::vector(parts.size(), material.get()).data(),
                                      nullptr, nullptr));
}
