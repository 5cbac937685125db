#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Terrain/TrnInt.h"

namespace {

constexpr u32 N = TRN_CHUNK_CELLS;

// Each four vertices are the top left, top right, bottom left and bottom right corner of a quad.
template <typename Vertex>
HandlePtr<HGrGeoset> CreateQuads(const std::vector<Vertex>& vertices, FvfWord word) {
    std::vector<u16> indices;
    for (u32 first = 0; first < vertices.size(); first += 4)
        for (u32 corner : {0, 1, 2, 2, 1, 3})
            indices.push_back(u16(first + corner));
    return HandlePtr<HGrGeoset>(
        GrGeosetCreate(u32(vertices.size()), word, vertices.data(), u32(indices.size()), indices.data(), 0));
}

} // namespace

HandlePtr<HGrGeoset> TrnBuildStandard(const TrnMap& map, const TrnVertex& chunk) {
    constexpr f32 inset = 0.5f / TRN_PICTURE_SIDE;
    struct Vertex { Vec3 position, normal; Vec2 picture; };
    std::vector<Vertex> vertices(TRN_CHUNK_VERTICES);
    const TrnRange range = TrnVerticesOf(chunk);
    range.ForEach([&](u32 column, u32 row) {
        const TrnPoint p = {u8(column - range.c0), u8(row - range.r0)};
        vertices[TrnTableVertex(p)] = {
            map.Position(column, row),
            map.Normal(column, row),
            {std::lerp(inset, 1 - inset, f32(p.x) / N), std::lerp(inset, 1 - inset, f32(p.y) / N)}};
    });
    return HandlePtr<HGrGeoset>(GrGeosetCreate(TRN_CHUNK_VERTICES, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0,
                                               vertices.data(), 0, nullptr, 0));
}

HandlePtr<HGrGeoset> TrnBuildHighDetail(const TrnMap& map, const TrnAtlas& atlas, const TrnVertex& chunk) {
    struct Vertex { Vec3 position, normal; Vec2 layers[TRN_CELL_LAYERS], light; };
    const TrnChunkCover cover = TrnPrepareCorners(map, chunk);
    std::vector<Vertex> vertices;
    vertices.reserve(4 * cover.size());
    TrnRange{0, 0, N, N}.ForEach([&](u32 x, u32 y) {
        const TrnAtlas::Coordinates sets = atlas.CellCoordinates(cover[y * N + x]);
        for (u32 k = 0; k < 4; ++k) {
            const u32 column = chunk.column * N + x + k % 2, row = chunk.row * N + y + k / 2;
            vertices.push_back({map.Position(column, row), map.Normal(column, row),
                                {sets[0][k], sets[1][k], sets[2][k]}, {f32(x + k % 2) / N, f32(y + k / 2) / N}});
        }
    });
    return CreateQuads(vertices, GR_FVF_POSITION | GR_FVF_NORMAL | GrFvfTexSets(TRN_CELL_LAYERS + 1));
}

HandlePtr<HGrModel> TrnCreateModel(HGrGeoset geoset, HGrMaterial material) {
    HandlePtr<HGrModel> model(GrModelCreate(1, &geoset, &material, nullptr, nullptr));
    const GrTransOwn world(GR_TRANS_WORLD);
    GrModelSetTransform(model.get(), 0);
    GrModelSetLayer(model.get(), GR_LAYER_TERRAIN);
    return model;
}

// Ribbons along the chunk's first row and column, and along the frame a chunk and a half inside the map's edge
HandlePtr<HGrModel> TrnChunkBorderOverlay(const TrnMap& map, const TrnVertex& chunk) {
    constexpr f32 halfWidth = 12;
    constexpr Vec3 lift = {0, 0, -50}, up = {0, 0, -1};
    constexpr GrColor yellow = 0xFFFFE020;
    struct Vertex { Vec3 position, normal; Vec2 texture; };
    std::vector<Vertex> vertices;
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
    return TrnCreateModel(CreateQuads(vertices, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0).get(), material.get());
}
