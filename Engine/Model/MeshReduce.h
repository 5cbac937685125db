#pragma once
#include "Engine/Model/MeshReduceAdj.h"

// Coarser versions of a mesh: edges collapse one after the other, the least noticeable first. Vertices stay where they
// are; the result is a triangle list over fewer of them. Locked vertices survive.

// Until the next collapse would cost that much
std::vector<u16> MeshReduceToError(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   f32 maxCost);
// Until no more triangles are left than that, as far as it goes
std::vector<u16> MeshReduceToCount(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   u32 triangles);
f32 MeshTriangleArea(const Vec3& a, const Vec3& b, const Vec3& c);
