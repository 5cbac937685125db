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

// Where a ray meets a triangle, from either side.
f32 HitTriangle(const Vec3 (&p)[3], const Vec3& origin, const Vec3& direction) {
    Vec3 ab = p[1] - p[0], ac = p[2] - p[0];
    Vec3 q = Vec3Cross(direction, ac);
    f32 det = Vec3Dot(ab, q);
    if (std::fabs(det) < 1e-12f)
        return MISS;
    Vec3 toOrigin = origin - p[0];
    f32 u = Vec3Dot(toOrigin, q) / det;
    Vec3 r = Vec3Cross(toOrigin, ab);
    f32 v = Vec3Dot(direction, r) / det;
    f32 t = Vec3Dot(ac, r) / det;
    return u >= 0 && v >= 0 && u + v <= 1 && t >= 0 ? t : MISS;
}

// The smaller root of a t^2 + 2 b t + c that is not negative.
f32 FirstRoot(f32 a, f32 b, f32 c) {
    f32 disc = b * b - a * c;
    if (a <= 0 || disc < 0)
        return MISS;
    f32 t = (-b - std::sqrt(disc)) / a;
    if (t >= 0)
        return t;
    return c <= 0 ? 0 : MISS;                     // begins inside
}

// Where a sphere that moves along the ray first touches the triangle: its face, then its edges and corners.
f32 SweepTriangle(const Vec3 (&p)[3], const Vec3& origin, const Vec3& direction, f32 radius) {
    Vec3 normal = Vec3Normalize(Vec3Cross(p[1] - p[0], p[2] - p[0]));
    f32 height = Vec3Dot(origin - p[0], normal);
    if (height < 0) {
        normal = -normal;
        height = -height;
    }
    f32 best = MISS;
    f32 approach = -Vec3Dot(direction, normal);
    if (height <= radius || approach > 0) {
        f32 t = height <= radius ? 0 : (height - radius) / approach;
        Vec3 below = origin + direction * t;
        f32 down = HitTriangle(p, below, -normal);
        if (down <= radius * 1.001f)
            return t;
    }
    for (int i = 0; i < 3; ++i) {
        Vec3 corner = origin - p[i];
        best = std::min(best, FirstRoot(1, Vec3Dot(corner, direction), Vec3LengthSq(corner) - radius * radius));

        Vec3 edge = p[(i + 1) % 3] - p[i];
        f32 lengthSq = Vec3LengthSq(edge);
        if (lengthSq == 0)
            continue;
        Vec3 across = direction - edge * (Vec3Dot(direction, edge) / lengthSq);
        Vec3 off = corner - edge * (Vec3Dot(corner, edge) / lengthSq);
        f32 t = FirstRoot(Vec3LengthSq(across), Vec3Dot(off, across), Vec3LengthSq(off) - radius * radius);
        if (t < best) {
            f32 along = Vec3Dot(corner + direction * t, edge);
            if (along >= 0 && along <= lengthSq)
                best = t;
        }
    }
    return best;
}

f32 Hit(const Vec3 (&p)[3], const Vec3& origin, const Vec3& direction, f32 radius) {
    if (radius <= 0)
        return HitTriangle(p, origin, direction);
    // The sweep squares distances, which is too coarse over a long way: it begins shortly before the triangle.
    f32 way = std::numeric_limits<f32>::max();
    for (const Vec3& corner : p)
        way = std::min(way, Vec3Dot(corner - origin, direction) - 2 * radius);
    way = std::max(way, 0.0f);
    return way + SweepTriangle(p, origin + direction * way, direction, radius);
}

// Calls visit(world corners, first index) for each triangle.
template <typename Visit>
void ForEachTriangle(const CGrGeoset& geoset, const GrMatrix34* matrices, Visit visit) {
    const CGrVertexSet& vertices = *geoset.vertexSet;
    std::vector<Vec3> points(vertices.count);
    for (u32 i = 0; i < vertices.count; ++i)
        points[i] = matrices[vertices.Group(i)].TransformPoint(vertices.Position(i));
    for (u32 i = 0; i + 3 <= geoset.indexCount; i += 3) {
        const u16* t = geoset.indices + i;
        visit({points[t[0]], points[t[1]], points[t[2]]}, i);
    }
}

// The same placement for every group of the geoset.
std::vector<GrMatrix34> WorldMatrices(const CGrGeoset& geoset) {
    return std::vector<GrMatrix34>(geoset.groupMatrixCounts.size(), GrTransGetMatrix(GR_TRANS_WORLD));
}

}  // namespace

CGrVertexSet::CGrVertexSet(u32 vertexCount, FvfWord fvf, const void* vertices)
    : CGrIdObject(GR_ID_VERTEX_SET), count(vertexCount), word(fvf), stride(GrFvfGetVertexSize(fvf)),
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

HGrGeoset GrGeosetCreate(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount, const u16* indices,
                         u32 flags) {
    return GrGeosetCreateEx(vertexCount, word, vertices, indexCount, indices, 1, nullptr, 0, nullptr, flags);
}

HGrGeoset GrGeosetCreateEx(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount, const u16* indices,
                           u32 groupCount, const u32* groupMatrixCounts, u32 matrixIndexCount,
                           const u32* matrixIndices, u32 flags) {
    auto* geoset = new CGrGeoset(new CGrVertexSet(vertexCount, word, vertices));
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

HGrGeoset GrGeosetCreateCached(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount,
                               const u16* indices) {
    static auto& kept = *new THandleCache<HGrGeoset>;    // never destroyed, as the tables of ids
    static std::string key;
    key.assign(static_cast<const char*>(vertices), size_t(vertexCount) * GrFvfGetVertexSize(word));
    key.append(reinterpret_cast<const char*>(indices), indexCount * sizeof(*indices));
    AppendToKey(key, vertexCount);
    AppendToKey(key, word);
    auto& geosets = kept.Get(key);
    if (geosets.empty())
        geosets.emplace_back(GrGeosetCreate(vertexCount, word, vertices, indexCount, indices, 0));
    return HandleDuplicate(geosets[0].get());
}

u32 GrGeosetGetVertexCount(HGrGeoset geoset) { return GrGeosetGet(geoset)->vertexSet->count; }

HGrGeoset GrGeosetCreateShared(HGrGeoset handle, u32 indexCount, const u16* indices, u32 flags) {
    const CGrGeoset* from = GrGeosetGet(handle);
    auto* geoset = new CGrGeoset(from->vertexSet);
    geoset->indices = CopyIndices(indexCount, indices);
    geoset->indexCount = indexCount;
    geoset->vertexCount = from->vertexCount;
    geoset->groupMatrixCounts = from->groupMatrixCounts;
    geoset->matrixIndices = from->matrixIndices;
    geoset->groupBounds = from->groupBounds;
    return Wrap(geoset);
}

void GrGeosetSetIndices(HGrGeoset handle, u32 indexCount, u16* indices, u32 vertexCount, bool take) {
    CGrGeoset* geoset = GrGeosetGet(handle);
    ASSERT(vertexCount <= geoset->vertexSet->count);
    MemFree(geoset->indices);
    geoset->indices = take ? indices : CopyIndices(indexCount, indices);
    geoset->indexCount = indexCount;
    geoset->vertexCount = vertexCount;
    GrIdInvalidate(GR_ID_GEOSET, geoset->Id());
}

bool GrGeosetHit(const CGrGeoset& geoset, const GrMatrix34* matrices, const Vec3& origin, const Vec3& direction,
                 f32 radius, f32& distance) {
    f32 before = distance;
    ForEachTriangle(geoset, matrices, [&](const Vec3 (&corners)[3], u32) {
        distance = std::min(distance, Hit(corners, origin, direction, radius));
    });
    return distance < before;
}

bool GrGeosetIntersectRay(HGrGeoset handle, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance) {
    const CGrGeoset* geoset = GrGeosetGet(handle);
    return GrGeosetHit(*geoset, WorldMatrices(*geoset).data(), origin, direction, radius, distance);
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
    ForEachTriangle(*geoset, WorldMatrices(*geoset).data(), [&](const Vec3 (&world)[3], u32 first) {
        if (Hit(world, origin, direction, radius) == MISS)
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

void GrGeosetGetInfo(u32 vertexSetId, u32& vertexCount, const void*& vertices, FvfWord& word) {
    auto* set = GrIdDeref<CGrVertexSet>(GR_ID_VERTEX_SET, vertexSetId);
    vertexCount = set->count;
    vertices = set->bytes.data();
    word = set->word;
}
