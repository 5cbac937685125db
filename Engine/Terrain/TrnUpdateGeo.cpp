#include "Engine/Graphics/GrPlain.h"
#include "Engine/Terrain/TrnInt.h"

namespace {

struct HighDetailVertex {
    static constexpr FvfWord FORMAT = GR_FVF_POSITION | GR_FVF_NORMAL | GrFvfTexSets(TRN_MAX_CELL_LAYERS + 1);
    Vec3 position, normal;
    Vec2 layers[TRN_MAX_CELL_LAYERS], light;
};

// Adds a ribbon of squares that follows the ground along a row or column of a chunk. `offset` is the number of that row
// or column.
void AddRibbon(const TrnMap& map, const TrnVertex& chunk, bool isAlongRow, u32 offset,
               std::vector<GrLitVertex>& vertices) {
    constexpr f32 halfWidth = 12;
    constexpr Vec3 lift = {0, 0, -50}, up = {0, 0, -1};
    const TrnRange range = TrnChunkToVertices(chunk);
    const Vec3 toSide = isAlongRow ? Vec3{0, halfWidth, 0} : Vec3{halfWidth, 0, 0};
    const auto getMiddle = [&](u32 distance) {                  // in cells from the beginning
        return isAlongRow ? map.Position(range.c0 + distance, range.r0 + offset)
                          : map.Position(range.c0 + offset, range.r0 + distance);
    };
    for (u32 cell = 0; cell < TRN_CHUNK_CELLS; ++cell)          // each cell has a square with its own vertices
        for (const Vec3& side : {toSide, -toSide})
            for (u32 distance : {cell, cell + 1})
                vertices.push_back({getMiddle(distance) + lift + side, up, {}});
}

} // namespace

// Builds the vertices of a distant chunk. Its triangles depend on the mesh, and are set later.
HandlePtr<HGrGeoset> TrnBuildStandard(const TrnMap& map, const TrnVertex& chunk) {
    constexpr f32 inset = 0.5f / TRN_COLOR_TEXTURE_SIDE;        // to the centre of the outer texels
    std::vector<GrLitVertex> vertices(TRN_CHUNK_VERTEX_COUNT);
    const TrnRange range = TrnChunkToVertices(chunk);
    range.ForEach([&](u32 column, u32 row) {
        const TrnPoint p = {u8(column - range.c0), u8(row - range.r0)};
        vertices[TrnTableVertexIndex(p)] = {map.Position(column, row),
                                            map.Normal(column, row),
                                            {std::lerp(inset, 1 - inset, f32(p.x) / TRN_CHUNK_CELLS),
                                             std::lerp(inset, 1 - inset, f32(p.y) / TRN_CHUNK_CELLS)}};
    });
    return GrPlainGeoset(vertices, {});
}

// Builds a square with its own vertices for each cell, because each cell shows different quadrants of the atlas.
HandlePtr<HGrGeoset> TrnBuildHighDetail(const TrnMap& map, const TrnAtlas& atlas, const TrnVertex& chunk) {
    const TrnChunkCover cover = TrnGetChunkCover(map, chunk);
    const TrnRange range = TrnChunkToVertices(chunk);
    std::vector<HighDetailVertex> vertices;
    vertices.reserve(4 * cover.size());
    TrnRange{0, 0, TRN_CHUNK_CELLS, TRN_CHUNK_CELLS}.ForEach([&](u32 cellX, u32 cellY) {
        const TrnAtlas::Coordinates layers = atlas.GetCellCoordinates(cover[cellY * TRN_CHUNK_CELLS + cellX]);
        for (u32 k = 0; k < 4; ++k) {
            const u32 x = cellX + k % 2, y = cellY + k / 2;
            vertices.push_back({map.Position(range.c0 + x, range.r0 + y), map.Normal(range.c0 + x, range.r0 + y),
                                {layers[0][k], layers[1][k], layers[2][k]},
                                {f32(x) / TRN_CHUNK_CELLS, f32(y) / TRN_CHUNK_CELLS}});
        }
    });
    return GrPlainSquares(vertices);
}

// Builds yellow ribbons that show where the chunk begins, along its first row and column. If it is next to a chunk at
// the map's edge, also adds its part of a frame that is one and a half chunks away from the edges.
HandlePtr<HGrModel> TrnChunkBorderOverlay(const TrnMap& map, const TrnVertex& chunk) {
    constexpr bool alongRow = true, alongColumn = false;
    constexpr GrColor yellow = 0xFFFFE020;
    std::vector<GrLitVertex> vertices;
    AddRibbon(map, chunk, alongRow, 0, vertices);
    AddRibbon(map, chunk, alongColumn, 0, vertices);
    const TrnRange chunks = map.Chunks(), inner = {1, 1, chunks.c1 - 1, chunks.r1 - 1};
    if (inner.Contains(chunk.column, chunk.row)) {
        if (chunk.row == inner.r0 || chunk.row + 1 == inner.r1)
            AddRibbon(map, chunk, alongRow, TRN_CHUNK_CELLS / 2, vertices);
        if (chunk.column == inner.c0 || chunk.column + 1 == inner.c1)
            AddRibbon(map, chunk, alongColumn, TRN_CHUNK_CELLS / 2, vertices);
    }
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(yellow));
    return GrPlainModel(GrPlainSquares(vertices).get(), material.get(), GR_LAYER_TERRAIN);
}
