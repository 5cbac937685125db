#pragma once
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// Geosets: triangles over a vertex set that never changes. The blend index of a vertex is its matrix group; a
// group's matrix is the mean of the model's transform slots that it lists.

HGrGeoset GrGeosetCreate(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount, const u16* indices,
                         u32 flags);
HGrGeoset GrGeosetCreateEx(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount, const u16* indices,
                           u32 groupCount, const u32* groupMatrixCounts, u32 matrixIndexCount,
                           const u32* matrixIndices, u32 flags);
// For small shapes that are made again and again, as those of the interface are: equal ones are one object.
HGrGeoset GrGeosetCreateCached(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount, const u16* indices);
// Another index list over the same vertices, for a detail level.
HGrGeoset GrGeosetCreateShared(HGrGeoset geoset, u32 indexCount, const u16* indices, u32 flags);
u32  GrGeosetGetVertexCount(HGrGeoset geoset);
// With `take` the array comes from MemAlloc and now belongs to the geoset.
void GrGeosetSetIndices(HGrGeoset geoset, u32 indexCount, u16* indices, u32 vertexCount, bool take);

// Rays are in world space; the geoset stands where the world stack says. A radius sweeps a sphere along the ray.
bool GrGeosetIntersectRay(HGrGeoset geoset, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance);
bool GrGeosetRayHeight(HGrGeoset geoset, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance);
void GrGeosetCollectTriangles(HGrGeoset geoset, const Vec3& origin, const Vec3& direction, f32 radius,
                              std::vector<Vec3>& corners);

// Simple shapes, every vertex with a normal and one texture set. Texture coordinates are 0 to 1 with mode 1 and -1 to 1
// with mode 0.
HGrGeoset GrGeosetCreateQuad(const GrRect& rect, u32 mode, f32 z);
HGrGeoset GrGeosetCreateBox(const Vec3& min, const Vec3& max);
HGrGeoset GrBuildCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments);
