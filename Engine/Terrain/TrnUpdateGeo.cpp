#include "Engine/Graphics/GrPlain.h"
#include "Engine/Terrain/TrnInt.h"

namespace {

constexpr u32 N = TRN_CHUNK_CELLS;

struct DetailVertex {
    static constexpr FvfWord FORMAT = GR_FVF_POSITION | GR_FVF_NORMAL | GrFvfTexSets(TRN_CELL_LAYERS + 1);
    Vec3 position, normal;
    Vec2 layers[TRN_CELL_LAYERS], light;
};

} // namespace

HandlePtr<HGrGeoset> TrnBuildStandard(const TrnMap& map, const TrnVertex& chunk) {
    constexpr f32 inset = 0.5f / TRN_PICTURE_SIDE;
    std::vector<GrLitVertex> vertices(TRN_CHUNK_VERTICES);
    const TrnRange range = TrnVerticesOf(chunk);
    range.ForEach([&](u32 column, u32 row) {
        const TrnPoint p = {u8(column - range.c0), u8(row - range.r0)};
        vertices[TrnTableVertex(p)] = {
            map.Position(column, row),
            map.Normal(column, row),
            {std::lerp(inset, 1 - inset, f32(p.x) / N), std::lerp(inset, 1 - inset, f32(p.y) / N)}};
    });
    return GrPlainGeoset(vertices, {});
}

HandlePtr<HGrGeoset> TrnBuildHighDetail(const TrnMap& map, const TrnAtlas& atlas, const TrnVertex& chunk) {
    const TrnChunkCover cover = TrnPrepareCorners(map, chunk);
    std::vector<DetailVertex> vertices;
    vertices.reserve(4 * cover.size());
    TrnRange{0, 0, N, N}.ForEach([&](u32 x, u32 y) {
        const TrnAtlas::Coordinates sets = atlas.CellCoordinates(cover[y * N + x]);
        for (u32 k = 0; k < 4; ++k) {
            const u32 column = chunk.column * N + x + k % 2, row = chunk.row * N + y + k / 2;
            vertices.push_back({map.Position(column, row), map.Normal(column, row),
                                {sets[0][k], sets[1][k], sets[2][k]}, {f32(x + k % 2) / N, f32(y + k / 2) / N}});
        }
    });
    return GrPlainSquares(vertices);
}

// Ribbons along the chunk's first row and column, and along the frame a chunk and a half inside the map's edge
HandlePtr<HGrModel> TrnChunkBorderOverlay(const TrnMap& map, const TrnVertex& chunk) {
    constexpr f32 halfWidth = 12;
    constexpr Vec3 lift = {0, 0, -50}, up = {0, 0, -1};
    constexpr GrColor yellow = 0xFFFFE020;
    std::vector<GrLitVertex> vertices;
    const auto ribbon = [&](bool isAlongRow, u32 offset) {
        const Vec3 aside = isAlongRow ? Vec3{0, halfWidth, 0} : Vec3{halfWidth, 0, 0};
        for (u32 i = 0; i < 4 * N; ++i) {
            const u32 along = i / 4 + i % 2;
            const Vec3 middle = map.Position(chunk.column * N + (isAlongRow ? along : offset),
                                             chunk.row * N + (isAlongRow ? offset : along));
            vertices.push_back({middle + lift + (i % 4 < 2 ? aside : -aside), up, {}});
        }
    };
    const TrnRange all = map.Chunks(), inner = {1, 1, all.c1 - 1, all.r1 - 1};
    ribbon(true, 0);
    ribbon(false, 0);
    if (inner.Contains(chunk.column, chunk.row)) {
        if (chunk.row == inner.r0 || chunk.row + 1 == inner.r1)
            ribbon(true, N / 2);
        if (chunk.column == inner.c0 || chunk.column + 1 == inner.c1)
            ribbon(false, N / 2);
    }
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(yellow));
    return GrPlainModel(GrPlainSquares(vertices).get(), material.get(), GR_LAYER_TERRAIN);
}
