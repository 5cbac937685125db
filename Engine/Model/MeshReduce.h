#pragma once
#include "Engine/Model/MeshReduceAdj.h"

// Reduces the triangles of a mesh by collapsing edges, the least noticeable ones first. The result is a triangle list
// that uses only some of the original vertices. Locked vertices are never removed.

// Stops before the next edge would cost more than `maxCost`.
std::vector<u16> MeshReduceToError(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   f32 maxCost);
// Stops when this many triangles are left, or when no more edges can be collapsed.
std::vector<u16> MeshReduceToCount(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   u32 triangleCount);
f32 MeshTriangleArea(const Vec3& a, const Vec3& b, const Vec3& c);
