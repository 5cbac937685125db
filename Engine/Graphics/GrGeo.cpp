#include "Engine/Graphics/GrGeoInt.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/HandleCache.h"
#include "Base/rtl/Mem.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrTrans.h"

#include <cstring>
#include <limits>

namespace {

constexpr f32 MISS = std::numeric_limits<f32>::infinity();

u16* CopyIndices(u32 count, const u16* indices) {
    if (count == 0)
        return nullptr;
    return static_cast<u16*>(MemDup(indices, count * sizeof(u16), 0, __FILE_NAME__, __LINE__));
}

HGrGeoset Wrap(CGrGeoset* geoset) {
    ASSERT(PropIsInteractive());
    return HandleCreate<CGrGeometry>(geoset, "HGrGeoset", HandleKey("grgm"));
}

// Returns the distance at which a ray hits a triangle, from either side, or MISS. This is the algorithm by Möller and
// Trumbore: `u` and `v` are the position in the triangle, along its two edges from the first corner.
f32 IntersectTriangle(const Vec3 (&corners)[3], const Vec3& origin, const Vec3& direction) {
    Vec3 ab = corners[1] - corners[0], ac = corners[2] - corners[0];
    Vec3 p = Vec3Cross(direction, ac);
    f32 det = Vec3Dot(ab, p);
    if (std::fabs(det) < 1e-12f)
        return MISS;
    Vec3 toOrigin = origin - corners[0];
    f32 u = Vec3Dot(toOrigin, p) / det;
    Vec3 q = Vec3Cross(toOrigin, ab);
    f32 v = Vec3Dot(direction, q) / det;
    f32 distance = Vec3Dot(ac, q) / det;
    return u >= 0 && v >= 0 && u + v <= 1 && distance >= 0 ? distance : MISS;
}

// Returns the distance t at which a ray enters a sphere or an endless cylinder, 0 if it starts inside, or MISS. The ray
// is on the surface where |offset + t * direction| = radius. `offset` is the ray's origin, relative to the centre or
// axis. This is the same as a t^2 + 2 b t + c = 0 with the parameters
//
//     a = direction * direction,  b = offset * direction,  c = offset * offset - radius^2
f32 FindEntry(f32 a, f32 b, f32 c) {
    f32 discriminant = b * b - a * c;
    if (a <= 0 || discriminant < 0)
        return MISS;
    f32 t = (-b - std::sqrt(discriminant)) / a;
    if (t >= 0)
        return t;
    return c <= 0 ? 0 : MISS;
}

// The following functions return the distance at which a sphere that moves along a ray touches a part of a triangle, or
// MISS.

f32 SweepToFace(const Vec3 (&corners)[3], const Vec3& origin, const Vec3& direction, f32 radius) {
    Vec3 normal = Vec3Normalize(Vec3Cross(corners[1] - corners[0], corners[2] - corners[0]));
    f32 height = Vec3Dot(origin - corners[0], normal);
    if (height < 0) {
        normal = -normal;
        height = -height;
    }
    const bool touchesPlane = height <= radius;
    const f32 approach = -Vec3Dot(direction, normal);
    if (!touchesPlane && !(approach > 0))
        return MISS;
    // When the sphere touches the triangle's plane, its centre must be above the triangle.
    const f32 distance = touchesPlane ? 0 : (height - radius) / approach;
    const Vec3 centre = origin + direction * distance;
    constexpr f32 tolerance = 1.001f;             // for rounding errors
    const bool isAboveTriangle = IntersectTriangle(corners, centre, -normal) <= radius * tolerance;
    return isAboveTriangle ? distance : MISS;
}

f32 SweepToCorner(const Vec3& corner, const Vec3& origin, const Vec3& direction, f32 radius) {
    const Vec3 fromCorner = origin - corner;
    return FindEntry(1, Vec3Dot(fromCorner, direction), Vec3LengthSq(fromCorner) - radius * radius);
}

f32 SweepToEdge(const Vec3& start, const Vec3& end, const Vec3& origin, const Vec3& direction, f32 radius) {
    const Vec3 fromStart = origin - start, edge = end - start;
    const f32 edgeLengthSq = Vec3LengthSq(edge);
    if (edgeLengthSq == 0)
        return MISS;
    // The edge is the axis of a cylinder. Both vectors are perpendicular to it.
    const Vec3 across = direction - edge * (Vec3Dot(direction, edge) / edgeLengthSq);
    const Vec3 fromAxis = fromStart - edge * (Vec3Dot(fromStart, edge) / edgeLengthSq);
    const f32 distance =
        FindEntry(Vec3LengthSq(across), Vec3Dot(fromAxis, across), Vec3LengthSq(fromAxis) - radius * radius);
    if (distance == MISS)
        return MISS;
    // The cylinder is endless, but the edge isn't.
    const f32 alongEdge = Vec3Dot(fromStart + direction * distance, edge);
    return alongEdge >= 0 && alongEdge <= edgeLengthSq ? distance : MISS;
}

// The sphere touches the face before the edges and corners, if it touches the face at all.
f32 SweepToTriangle(const Vec3 (&corners)[3], const Vec3& origin, const Vec3& direction, f32 radius) {
    const f32 toFace = SweepToFace(corners, origin, direction, radius);
    if (toFace != MISS)
        return toFace;
    f32 nearest = MISS;
    for (int i = 0; i < 3; ++i) {
        const Vec3 &corner = corners[i], &nextCorner = corners[(i + 1) % 3];
        nearest = std::min(nearest, SweepToCorner(corner, origin, direction, radius));
        nearest = std::min(nearest, SweepToEdge(corner, nextCorner, origin, direction, radius));
    }
    return nearest;
}

// Returns the distance at which a ray hits a triangle. If `radius` isn't 0, the ray is the path of a sphere with this
// radius.
f32 FindHit(const Vec3 (&corners)[3], const Vec3& origin, const Vec3& direction, f32 radius) {
    if (radius <= 0)
        return IntersectTriangle(corners, origin, direction);
    // SweepToTriangle squares distances, which is inaccurate for large ones. So start shortly before the triangle.
    f32 start = std::numeric_limits<f32>::max();
    for (const Vec3& corner : corners)
        start = std::min(start, Vec3Dot(corner - origin, direction) - 2 * radius);
    start = std::max(start, 0.0f);
    return start + SweepToTriangle(corners, origin + direction * start, direction, radius);
}

// Calls visit(corners in world space, index of the first corner) for each triangle.
template <typename Visit>
void ForEachTriangle(const CGrGeoset& geoset, const GrMatrix34* matrices, Visit visit) {
    const CGrVertexSet& vertices = *geoset.vertexSet;
    std::vector<Vec3> points(vertices.count);
    for (u32 i = 0; i < vertices.count; ++i)
        points[i] = matrices[vertices.Group(i)].TransformPoint(vertices.Position(i));
    for (u32 i = 0; i + 3 <= geoset.indexCount; i += 3) {
        const u16* corners = geoset.indices + i;
        visit({points[corners[0]], points[corners[1]], points[corners[2]]}, i);
    }
}

// Returns the current world matrix for each group of the geoset.
std::vector<GrMatrix34> GetWorldMatrices(const CGrGeoset& geoset) {
    return std::vector<GrMatrix34>(geoset.groupMatrixCounts.size(), GrTransGetMatrix(GR_TRANS_WORLD));
}

}  // namespace

CGrVertexSet::CGrVertexSet(u32 vertexCount, FvfWord format, const void* vertices)
    : CGrIdObject(GR_ID_VERTEX_SET), count(vertexCount), word(format), stride(GrFvfGetVertexSize(format)),
      bytes(static_cast<const u8*>(vertices), static_cast<const u8*>(vertices) + size_t(vertexCount) * stride) {}

Vec3 CGrVertexSet::Position(u32 vertex) const {
    Vec3 p;
    std::memcpy(&p, &bytes[size_t(vertex) * stride], sizeof(p));
    return p;
}

u32 CGrVertexSet::Group(u32 vertex) const {
    return word & GR_FVF_BLEND_INDEX ? bytes[size_t(vertex) * stride + sizeof(Vec3)] : 0;
}

CGrGeoset::CGrGeoset(GrRef<CGrVertexSet> set) : CGrGeometry(GR_ID_GEOSET), vertexSet(std::move(set)) {}

CGrGeoset::~CGrGeoset() {
    MemFree(indices);
}

void CGrGeoset::ComputeBounds() {
    u32 groups = u32(groupMatrixCounts.size());
    groupBounds.assign(groups, {});
    if (groups == 1) {
        GrBoundsFromPoints(groupBounds[0], vertexSet->count, vertexSet->bytes.data(), vertexSet->stride);
        return;
    }
    std::vector<std::vector<Vec3>> points(groups);
    for (u32 i = 0; i < vertexSet->count; ++i) {
        u32 group = vertexSet->Group(i);
        ASSERT(group < groups);
        points[group].push_back(vertexSet->Position(i));
    }
    for (u32 i = 0; i < groups; ++i)
        GrBoundsFromPoints(groupBounds[i], u32(points[i].size()), points[i].data(), sizeof(Vec3));
}

CGrGeoset* GrGeosetGet(HGrGeoset handle) {
    return static_cast<CGrGeoset*>(GrHandleDeref(GR_ID_GEOSET, handle));
}

HGrGeoset GrGeosetCreate(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount, const u16* indices,
                         u32 flags) {
    return GrGeosetCreateEx(vertexCount, format, vertices, indexCount, indices, 1, nullptr, 0, nullptr, flags);
}

HGrGeoset GrGeosetCreateEx(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount, const u16* indices,
                           u32 groupCount, const u32* groupMatrixCounts, u32 matrixIndexCount,
                           const u32* matrixIndices, u32) {
    auto* geoset = new CGrGeoset(new CGrVertexSet(vertexCount, format, vertices));
    geoset->indices = CopyIndices(indexCount, indices);
    geoset->indexCount = indexCount;
    geoset->vertexCount = vertexCount;
    if (groupMatrixCounts) {
        geoset->groupMatrixCounts.assign(groupMatrixCounts, groupMatrixCounts + groupCount);
        geoset->matrixIndices.assign(matrixIndices, matrixIndices + matrixIndexCount);
    }
    geoset->ComputeBounds();
    return Wrap(geoset);
}

HGrGeoset GrGeosetCreateCached(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount,
                               const u16* indices) {
    static auto& cache = *new THandleCache<HGrGeoset>;    // never destroyed, like the tables of ids
    static std::string key;
    key.assign(static_cast<const char*>(vertices), size_t(vertexCount) * GrFvfGetVertexSize(format));
    key.append(reinterpret_cast<const char*>(indices), indexCount * sizeof(*indices));
    AppendToKey(key, vertexCount);
    AppendToKey(key, format);
    auto& geosets = cache.Get(key);
    if (geosets.empty())
        geosets.emplace_back(GrGeosetCreate(vertexCount, format, vertices, indexCount, indices, 0));
    return HandleDuplicate(geosets[0].get());
}

u32 GrGeosetGetVertexCount(HGrGeoset geoset) { return GrGeosetGet(geoset)->vertexSet->count; }

HGrGeoset GrGeosetCreateShared(HGrGeoset handle, u32 indexCount, const u16* indices, u32) {
    const CGrGeoset* source = GrGeosetGet(handle);
    auto* geoset = new CGrGeoset(source->vertexSet);
    geoset->indices = CopyIndices(indexCount, indices);
    geoset->indexCount = indexCount;
    geoset->vertexCount = source->vertexCount;
    geoset->groupMatrixCounts = source->groupMatrixCounts;
    geoset->matrixIndices = source->matrixIndices;
    geoset->groupBounds = source->groupBounds;
    return Wrap(geoset);
}

void GrGeosetSetIndices(HGrGeoset handle, u32 indexCount, u16* indices, u32 vertexCount, bool takeOwnership) {
    CGrGeoset* geoset = GrGeosetGet(handle);
    ASSERT(vertexCount <= geoset->vertexSet->count);
    MemFree(geoset->indices);
    geoset->indices = takeOwnership ? indices : CopyIndices(indexCount, indices);
    geoset->indexCount = indexCount;
    geoset->vertexCount = vertexCount;
    GrIdInvalidate(GR_ID_GEOSET, geoset->Id());
}

bool GrGeosetHit(const CGrGeoset& geoset, const GrMatrix34* matrices, const Vec3& origin, const Vec3& direction,
                 f32 radius, f32& distance) {
    f32 previousDistance = distance;
    ForEachTriangle(geoset, matrices, [&](const Vec3 (&corners)[3], u32) {
        distance = std::min(distance, FindHit(corners, origin, direction, radius));
    });
    return distance < previousDistance;
}

bool GrGeosetIntersectRay(HGrGeoset handle, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance) {
    const CGrGeoset* geoset = GrGeosetGet(handle);
    return GrGeosetHit(*geoset, GetWorldMatrices(*geoset).data(), origin, direction, radius, distance);
}

bool GrGeosetRayHeight(HGrGeoset handle, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance) {
    f32 nearest = MISS;
    if (!GrGeosetIntersectRay(handle, origin, direction, radius, nearest))
        return false;
    distance = nearest;
    return true;
}

void GrGeosetCollectTriangles(HGrGeoset handle, const Vec3& origin, const Vec3& direction, f32 radius,
                              std::vector<Vec3>& corners) {
    const CGrGeoset* geoset = GrGeosetGet(handle);
    ForEachTriangle(*geoset, GetWorldMatrices(*geoset).data(), [&](const Vec3(&worldCorners)[3], u32 first) {
        if (FindHit(worldCorners, origin, direction, radius) == MISS)
            return;
        for (u32 i = 0; i < 3; ++i)
            corners.push_back(geoset->vertexSet->Position(geoset->indices[first + i]));
    });
}

void GrGeosetGetIndexInfo(u32 geosetId, u32& indexCount, u16*& indices, u32& vertexCount) {
    auto* geoset = GrIdDeref<CGrGeoset>(GR_ID_GEOSET, geosetId);
    indexCount = geoset->indexCount;
    indices = geoset->indices;
    vertexCount = geoset->vertexCount;
}

void GrGeosetGetInfo(u32 vertexSetId, u32& vertexCount, const void*& vertices, FvfWord& format) {
    auto* set = GrIdDeref<CGrVertexSet>(GR_ID_VERTEX_SET, vertexSetId);
    vertexCount = set->count;
    vertices = set->bytes.data();
    format = set->word;
}
