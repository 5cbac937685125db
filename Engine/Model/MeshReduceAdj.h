#pragma once
#include "Engine/Graphics/GrFvf.h"

#include <span>
#include <vector>

// Triangles over vertices that begin with their position. Every index lies below the vertex count, and there is a
// whole number of triangles.
struct MeshView {
    FvfWord format;
    std::span<const u8> vertices;
    std::span<const u16> indices;

    u32  VertexCount() const { return u32(vertices.size() / GrFvfGetVertexSize(format)); }
    Vec3 Position(u32 vertex) const;
};

// What lies on the other side of each edge. Edge k of a triangle runs from its corner k to the next one.
struct MeshAdjacency {
    static constexpr s32 NONE = -1;
    std::vector<s32> neighbours;                  // for each index: the triangle that shares both vertices
    std::vector<s32> weldedNeighbours;            // the one that shares both places; its vertices may be others
    std::vector<std::vector<u16>> groups;         // vertices at one place, where there are several
};
MeshAdjacency MeshReduceAdjBuild(const MeshView& mesh, f32 tolerance);
