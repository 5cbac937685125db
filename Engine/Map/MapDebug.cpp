#include "Engine/Map/MapDebug.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapInt.h"

#include <algorithm>

void MapToggleTerrainDisplay() { TrnToggleChunkBorders(*MapGetCurrent()->terrain); }

void MapToggleOccluderDisplay() {
    LogPrintf(LOG_DEBUG, "Occlusion plane rendering is only enabled for Dev. build versions.");
}

void MapTogglePathDisplay() {
    constexpr u16 DARK_RED = 15 << 11;
    MapRecord& map = *MapGetCurrent();
    map.showsPaths = !map.showsPaths;
    HandlePtr<HGrTexture> texture;
    if (map.showsPaths) {
        const TrnCells cells = TrnQueryCells(*map.terrain);
        const std::vector<u8> blocked = PathFloodGrid(*map.path, map.params.rect);
        const u32 height = std::bit_ceil(cells.rows), width = std::max(std::bit_ceil(cells.columns), height);
        std::vector<u16> pixels;
        TrnRange{0, 0, width, height}.ForEach([&](u32 x, u32 y) {
            pixels.push_back(blocked[y * cells.rows / height * cells.columns + x * cells.columns / width] ? DARK_RED
                                                                                                          : 0);
        });
        const u8* level = reinterpret_cast<const u8*>(pixels.data());
        texture.reset(GrTextureCreate(&level, IMG_RGB_565, {width, height}, 1, 0));
    }
    TrnSetPathTexture(*map.terrain, texture.get());
}

void MapSetPathDebugDisplay(GrColor color) {
    constexpr f32 HEIGHT = 100;
    constexpr u32 MOST_INDICES = 60'000, SEGMENTS = 16, BOTH_SIDES = 0x80;
    MapRecord& map = *MapGetCurrent();
    if (std::exchange(map.pathModel, nullptr))
        return;
    std::vector<HandlePtr<HGrGeoset>> geosets;
    struct Vertex { Vec3 position, normal; Vec2 texture; };
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    const std::vector<Vec2> ends = PathCollectWalls(*map.path);
    for (size_t i = 0; i < ends.size(); i += 2) {
        for (u32 corner : {0, 1, 2, 2, 1, 3})
            indices.push_back(u16(vertices.size() + corner));
        for (const Vec2& end : {ends[i], ends[i + 1]})
            for (f32 up : {0.0f, HEIGHT})
                vertices.push_back({{end.x, end.y, MapGetTerrainAltitude(end) - up}, {0, 0, -1}, {}});
        if (indices.size() < MOST_INDICES && i + 2 < ends.size())
            continue;
        geosets.emplace_back(GrGeosetCreate(u32(vertices.size()), GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0,
                                            vertices.data(), u32(indices.size()), indices.data(), 0));
        vertices.clear();
        indices.clear();
    }
    for (const MapObstacle& obstacle : PathGetObstacles(*map.path)) {
        const f32 ground = MapGetTerrainAltitude(obstacle.centre);
        geosets.emplace_back(GrBuildCylinder(obstacle.centre, {ground - HEIGHT, ground}, obstacle.radius, SEGMENTS));
    }
    if (geosets.empty())
        return;
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(color, BOTH_SIDES, 0));
    std::vector<HGrGeoset> parts;
    for (const auto& geoset : geosets)
        parts.push_back(geoset.get());
    map.pathModel.reset(GrModelCreate(u32(parts.size()), parts.data(), std::vector(parts.size(), material.get()).data(),
                                      nullptr, nullptr));
    GrTransPush(GR_TRANS_WORLD);
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(map.pathModel.get(), 0);
    GrTransPop(GR_TRANS_WORLD, 1);
}
