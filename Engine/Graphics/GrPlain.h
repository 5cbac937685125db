/*
 * Builds geosets, materials and models directly from arrays in memory. Each vertex type carries
 * its own FORMAT, which GrPlainGeoset() passes on together with the vertices; GrPlainSquares()
 * only generates indices and then calls it. Results are owned by the returned HandlePtr, while
 * handles passed as arguments are not closed here.
 */
#pragma once
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"

#include <span>
#include <vector>

// Textured triangles, for objects that have no model file.

struct GrTexturedVertex {
    // The vertices are passed on as untyped memory, so FORMAT has to match the members and their
    // order.
    static constexpr FvfWord FORMAT = GR_FVF_POSITION | GR_FVF_TEX0;
    Vec3 position;
    Vec2 texture;
};
struct GrColoredVertex {
    static constexpr FvfWord FORMAT = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEX0;
    Vec3    position;
    GrColor color;
    Vec2    texture;
};
struct GrLitVertex {
    static constexpr FvfWord FORMAT = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0;
    Vec3 position, normal;
    Vec2 texture;
};

template <typename Vertex>
HandlePtr<HGrGeoset> GrPlainGeoset(const std::vector<Vertex>& vertices, std::span<const u16> indices, u32 flags = 0) {
    return HandlePtr<HGrGeoset>(GrGeosetCreate(u32(vertices.size()), Vertex::FORMAT, vertices.data(),
                                               u32(indices.size()), indices.data(), flags));
}

// Each group of four vertices is a quad, with its corners row by row.
template <typename Vertex>
HandlePtr<HGrGeoset> GrPlainSquares(const std::vector<Vertex>& vertices, u32 flags = 0) {
    // The second quad starts at vertex 4 and gets the triangles 4, 5, 6 and 6, 5, 7, which share
    // the edge 5-6 and have the same winding. The number of vertices must be a multiple of four,
    // and at most 65536, because the indices have 16 bits.
    std::vector<u16> indices;
    for (size_t first = 0; first < vertices.size(); first += 4)
        for (u32 corner : {0, 1, 2, 2, 1, 3})
            indices.push_back(u16(first + corner));
    return GrPlainGeoset(vertices, indices, flags);
}

inline HandlePtr<HGrMaterial> GrPlainMaterial(HGrTexture texture, u32 blend, u32 layerFlags, u32 flags,
                                              u32 sortOrder = 0) {
    // With a count of 1, the addresses of the parameters serve as arrays of one element.
    return HandlePtr<HGrMaterial>(
        GrMaterialCreate(1, &texture, &blend, &layerFlags, nullptr, nullptr, flags, sortOrder));
}

// The model is at the origin until it is moved.
inline HandlePtr<HGrModel> GrPlainModel(HGrGeometry geometry, HGrMaterial material, u32 layer = 0) {
    HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
    GrModelSetLayer(model.get(), layer);
    return model;
}
