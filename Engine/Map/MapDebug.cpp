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

constexpr u32 SQUARE_CELLS = 2;                   // terrain cells per visibility square, in each direction
constexpr u32 BOTH_SIDES = GR_MATERIAL_TWO_SIDED;

struct SquareIndex { u32 column, row; };          // of a visibility square on the map

// Adds the corners of a square on the ground, which follow its slope. Neighbouring squares don't touch.
void AddSquare(const Rect& mapRect, u32 column, u32 row, GrColor color, std::vector<GrColoredVertex>& vertices) {
    constexpr f32 heightAboveGround = 10, halfWidth = 0.45f * SQUARE_CELLS * TRN_CELL;
    const Vec2 corner = {mapRect.left, mapRect.bottom};
    const Vec2 centre = corner + Vec2{f32(column) + 0.5f, -0.5f - f32(row)} * (SQUARE_CELLS * TRN_CELL);
    for (const Vec2& offset : {Vec2{-1, -1}, Vec2{1, -1}, Vec2{-1, 1}, Vec2{1, 1}}) {
        const Vec2 point = centre + offset * halfWidth;
        vertices.push_back({{point.x, point.y, MapGetTerrainAltitude(point) - heightAboveGround}, color, {}});
    }
}

// Builds coloured squares on the ground around the camera.
HandlePtr<HGrModel> BuildSquares(const MapRecord& map, const SquareIndex& cameraSquare) {
    constexpr u32 radius = 16;
    constexpr GrColor visibleColor = 0x6000FF00, hiddenColor = 0x60FF0000, cameraColor = 0x600000FF;
    const MapVisibilityBits bits = MapGetVisibilityBits(0, 0);
    const TrnCells cells = TrnQueryCells(*map.terrain);
    // All squares that are up to `radius` squares away and on the map.
    const TrnRange squares = {cameraSquare.column - std::min(cameraSquare.column, radius),
                              cameraSquare.row - std::min(cameraSquare.row, radius),
                              std::min(cameraSquare.column + radius + 1, cells.columns / SQUARE_CELLS),
                              std::min(cameraSquare.row + radius + 1, cells.rows / SQUARE_CELLS)};
    std::vector<GrColoredVertex> vertices;
    squares.ForEach([&](u32 column, u32 row) {
        GrColor color = bits.Test(s32(column), s32(row)) ? visibleColor : hiddenColor;
        if (column == cameraSquare.column && row == cameraSquare.row)
            color = cameraColor;
        AddSquare(map.params.rect, column, row, color, vertices);
    });
    const HandlePtr<HGrTexture> white(GrTextureCreateSolidDefault(0xFFFFFFFF));
    constexpr u32 colored = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;
    return GrPlainModel(GrPlainSquares(vertices).get(),
                        GrPlainMaterial(white.get(), GR_BLEND_BY_ALPHA, colored, BOTH_SIDES).get());
}

// Halves the brightness of a colour in the format RGB 565, which the chart uses.
u16 Darken(u16 color) {
    constexpr u16 halvingMask = 0xF7DE;           // clears the lowest bit of each channel
    return u16((color & halvingMask) / 2);
}

// The colours of the ground on the chart, as if all of it was visible.
class GroundColors {
public:
    explicit GroundColors(const MapRecord& map)
        : m_map(map), m_vertices(TrnQueryVertexBounds(*map.terrain)),
          m_textures(TrnMapTextureRange(*map.terrain, m_vertices)), m_textureColors(TrnGetLayerColors(*map.terrain)) {}

    u16 Get(s32 column, s32 row) const {          // of a square, which may be outside the map
        constexpr u16 outsideColor = 0x5555, waterColor = 0x3391;
        if (column < 0 || row < 0)
            return outsideColor;
        const u32 vertexColumn = u32(column) * SQUARE_CELLS, vertexRow = u32(row) * SQUARE_CELLS;
        if (vertexColumn >= m_vertices.c1 || vertexRow >= m_vertices.r1)
            return outsideColor;
        const bool isUnderWater = TrnHeightAt(*m_map.terrain, vertexColumn, vertexRow) >= m_map.water->Height();
        return isUnderWater ? waterColor : m_textureColors[m_textures.At(vertexColumn, vertexRow)];
    }

private:
    const MapRecord& m_map;
    const TrnRange m_vertices;
    const TrnGridView<u8> m_textures;
    const std::span<const u16> m_textureColors;
};

// Builds a chart with a pixel for each square, and the camera in the middle. Hidden squares are darker, and those in
// hidden chunks darker still.
HandlePtr<HGrModel> BuildChart(const MapRecord& map, const SquareIndex& cameraSquare) {
    constexpr u32 side = 256, chunkLevel = 4;
    constexpr u32 materialFlags = 0x1E0;          // drawn on top of everything
    const MapVisibilityBits squares = MapGetVisibilityBits(0, 0), chunks = MapGetVisibilityBits(0, chunkLevel);
    const GroundColors colors(map);
    const s32 firstColumn = s32(cameraSquare.column) - s32(side / 2);
    const s32 firstRow = s32(cameraSquare.row) - s32(side / 2);
    std::vector<u16> pixels;
    TrnRange{0, 0, side, side}.ForEach([&](u32 x, u32 y) {
        const s32 column = firstColumn + s32(x), row = firstRow + s32(y);
        u16 color = colors.Get(column, row);
        if (!squares.Test(column, row))
            color = Darken(color);
        if (!chunks.Test(column >> chunkLevel, row >> chunkLevel))
            color = Darken(color);
        pixels.push_back(color);
    });
    const u8* level = reinterpret_cast<const u8*>(pixels.data());
    const HandlePtr<HGrTexture> chart(GrTextureCreate(&level, IMG_RGB_565, {side, side}, 1, 0));
    const auto material = GrPlainMaterial(chart.get(), GR_BLEND_BY_ALPHA, 0, materialFlags);
    return HandlePtr<HGrModel>(GrModelCreateQuad({-1, -1, -0.4f, -0.2f}, 1, 0, material.get()));
}

} // namespace

// The squares are drawn in the world, and the chart in a corner of the screen.
void MapVisDrawDisplay(MapRecord& map, std::vector<HGrModel>& models) {
    const Rect& rect = map.params.rect;
    const auto getSquare = [](f32 offset, f32 size) {
        return u32(std::clamp(offset, 0.0f, size - 1) / TRN_CELL) / SQUARE_CELLS;
    };
    // The first row of squares has the largest y.
    const SquareIndex cameraSquare = {getSquare(map.eye.x - rect.left, rect.Width()),
                                      getSquare(rect.bottom - map.eye.y, rect.Height())};
    const auto addModel = [&](HGrModel model) {
        GrModelsCaptureView(1, &model);
        models.push_back(model);
    };
    map.visibilitySquares = BuildSquares(map, cameraSquare);
    addModel(map.visibilitySquares.get());
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {-1, -1, 1, 1}, 1);
    map.visibilityChart = BuildChart(map, cameraSquare);
    addModel(map.visibilityChart.get());
}

void MapCyclePropDisplayMode() { PropsCycleDisplayMode(*MapGetCurrent()->props); }

void MapToggleTerrainDisplay() { TrnToggleChunkBorders(*MapGetCurrent()->terrain); }

void MapToggleOccluderDisplay() {
    LogPrintf(LOG_DEBUG, "Occlusion plane rendering is only enabled for Dev. build versions.");
}

// Paints unwalkable ground red, or removes the paint.
void MapTogglePathDisplay() {
    constexpr u16 darkRed = 15 << 11;
    MapRecord& map = *MapGetCurrent();
    map.showsPaths = !map.showsPaths;
    HandlePtr<HGrTexture> texture;
    if (map.showsPaths) {
        const TrnCells cells = TrnQueryCells(*map.terrain);
        const std::vector<u8> blocked = PathFloodGrid(*map.path, map.params.rect);
        // Stretch the cells to a texture whose sides are powers of two. By convention, textures are never taller than
        // they are wide.
        const u32 height = std::bit_ceil(cells.rows), width = std::max(std::bit_ceil(cells.columns), height);
        std::vector<u16> pixels;
        TrnRange{0, 0, width, height}.ForEach([&](u32 x, u32 y) {
            const u32 column = x * cells.columns / width, row = y * cells.rows / height;
            pixels.push_back(blocked[row * cells.columns + column] ? darkRed : 0);
        });
        const u8* level = reinterpret_cast<const u8*>(pixels.data());
        texture.reset(GrTextureCreate(&level, IMG_RGB_565, {width, height}, 1, 0));
    }
    TrnSetPathTexture(*map.terrain, texture.get());
}

// Builds a vertical rectangle for each wall of the walkable area, in as many geosets as necessary.
static std::vector<HandlePtr<HGrGeoset>> BuildWalls(PathContext& path, f32 height) {
    constexpr u32 maxVertices = 40'000;
    std::vector<HandlePtr<HGrGeoset>> geosets;
    std::vector<GrLitVertex> vertices;
    const std::vector<Vec2> wallEnds = PathCollectWalls(path);
    for (size_t i = 0; i < wallEnds.size(); i += 2) {
        for (const Vec2& end : {wallEnds[i], wallEnds[i + 1]})
            for (f32 up : {0.0f, height})
                vertices.push_back({{end.x, end.y, MapGetTerrainAltitude(end) - up}, {0, 0, -1}, {}});
        const bool isLast = i + 2 >= wallEnds.size();
        if (vertices.size() >= maxVertices || isLast) {
            geosets.push_back(GrPlainSquares(vertices));
            vertices.clear();
        }
    }
    return geosets;
}

// Shows the walls and obstacles of the walkable area in this colour, or hides them if they are already visible.
void MapSetPathDebugDisplay(GrColor color) {
    constexpr f32 height = 100;
    constexpr u32 cylinderSegments = 16;
    MapRecord& map = *MapGetCurrent();
    if (map.pathModel) {
        map.pathModel.reset();
        return;
    }

    std::vector<HandlePtr<HGrGeoset>> geosets = BuildWalls(*map.path, height);
    for (const MapObstacle& obstacle : PathGetObstacles(*map.path)) {
        const f32 ground = MapGetTerrainAltitude(obstacle.centre);
        geosets.emplace_back(
            GrBuildCylinder(obstacle.centre, {ground - height, ground}, obstacle.radius, cylinderSegments));
    }
    if (geosets.empty())
        return;

    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(color, BOTH_SIDES, 0));
    std::vector<HGrGeoset> parts;
    for (const auto& geoset : geosets)
        parts.push_back(geoset.get());
    const std::vector<HGrMaterial> materials(parts.size(), material.get());
    map.pathModel.reset(GrModelCreate(u32(parts.size()), parts.data(), materials.data(), nullptr, nullptr));
}
