#pragma once
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// A geoset is a list of triangles with vertices that never change. The blend index of a vertex is its matrix group. A
// group lists some of the model's transform slots, and its matrix is their mean.

HGrGeoset GrGeosetCreate(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount, const u16* indices,
                         u32 flags);
HGrGeoset GrGeosetCreateEx(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount, const u16* indices,
                           u32 groupCount, const u32* groupMatrixCounts, u32 matrixIndexCount,
                           const u32* matrixIndices, u32 flags);
// Creates a geoset for a small shape that is needed again and again, such as a rectangle in a window. Equal shapes
// share one geoset.
HGrGeoset GrGeosetCreateCached(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount,
                               const u16* indices);
// Creates a geoset with other triangles of the same vertices, such as a detail level. `flags` has no effect.
HGrGeoset GrGeosetCreateShared(HGrGeoset geoset, u32 indexCount, const u16* indices, u32 flags);
u32  GrGeosetGetVertexCount(HGrGeoset geoset);
// If `takeOwnership` is true, the geoset frees the array, which must be allocated with MemAlloc.
void GrGeosetSetIndices(HGrGeoset geoset, u32 indexCount, u16* indices, u32 vertexCount, bool takeOwnership);

// The ray is in world space, and the current world matrix is applied to the geoset. If `radius` isn't 0, the ray is the
// path of a sphere with this radius.
bool GrGeosetIntersectRay(HGrGeoset geoset, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance);
bool GrGeosetRayHeight(HGrGeoset geoset, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance);
// Appends the corners of all triangles that are hit, in the geoset's own coordinates.
void GrGeosetCollectTriangles(HGrGeoset geoset, const Vec3& origin, const Vec3& direction, f32 radius,
                              std::vector<Vec3>& corners);

// Simple shapes. Each vertex has a normal and one texture coordinate set. Texture coordinates range from 0 to 1 in mode
// 1, and from -1 to 1 in mode 0.
HGrGeoset GrGeosetCreateQuad(const GrRect& rect, u32 mode, f32 z);
HGrGeoset GrGeosetCreateBox(const Vec3& min, const Vec3& max);
HGrGeoset GrBuildCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments);
