#pragma once
#include "Engine/Graphics/GrFvf.h"

#include <span>
#include <vector>

// A triangle list. Each vertex begins with its position. All indices are valid, and there are three for each triangle.
struct MeshView {
    FvfWord format;
    std::span<const u8> vertices;
    std::span<const u16> indices;

    u32  VertexCount() const { return u32(vertices.size() / GrFvfGetVertexSize(format)); }
    Vec3 Position(u32 vertex) const;
};

// The triangles on the other side of each edge. Edge k of a triangle connects its corners k and k + 1.
struct MeshAdjacency {
    static constexpr s32 NONE = -1;
    std::vector<s32> neighbours;                  // for each index: the triangle that shares both vertices
    std::vector<s32> weldedNeighbours;            // the triangle that shares both positions, even with other vertices
    std::vector<std::vector<u16>> groups;         // vertices with the same position, if there are several
};
MeshAdjacency MeshReduceAdjBuild(const MeshView& mesh, f32 tolerance);
