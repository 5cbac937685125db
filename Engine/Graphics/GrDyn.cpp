/*
 * Keeps vertices and indices in memory and copies them out when the geometry is drawn. Callers
 * fill a dynaset through lock and unlock calls on its handle, while a back end reaches the same
 * object by geometry id: the format and counts it can query are those that GrDynOutput expects for
 * the target buffers. Each change of bounds advances one counter shared by all dynamic geometry.
 */
#include "Engine/Graphics/GrDynInt.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrTransInt.h"

#include <algorithm>
#include <cstring>

namespace {

class CGrDynaset final : public CGrDynamicGeometry {
public:
    CGrDynaset(FvfWord vertexFormat, u32 transformSlot)
        : CGrDynamicGeometry(transformSlot), format(vertexFormat), stride(GrFvfGetVertexSize(vertexFormat)) {}

    FvfWord GetVertexFormat() const override { return format; }
    u32 GetVertexCount() const override { return vertexCount; }
    u32 GetIndexCount() const override { return u32(indices.size()); }

    // Copies everything whatever the counts say, so the buffers must be sized from the getters.
    // The matrices go unused and the vertices leave as they were stored, hence false for
    // preTransformed.
    void OutputVertices(u32 outVertexCount, void* outVertices, FvfWord outputFormat, u32 indexCount, u16* outIndices,
                        const GrMatrix34*, const GrMatrix34&, bool& preTransformed, u32) override {
        ASSERT(outputFormat == format && outVertexCount == vertexCount && indexCount == indices.size());
        std::copy(vertices.begin(), vertices.end(), static_cast<u8*>(outVertices));
        std::copy(indices.begin(), indices.end(), outIndices);
        preTransformed = false;
    }

    const FvfWord format;
    const u32 stride;
    u32  vertexCount = 0;
    bool areVerticesLocked = false, areIndicesLocked = false;
    std::vector<u8>  vertices;
    std::vector<u16> indices;
};

// The cast is unchecked and other subclasses share GR_ID_DYNAMIC, so the handle must be that of a
// dynaset.
CGrDynaset* Get(HGrDynaset handle) {
    return static_cast<CGrDynaset*>(GrHandleDeref(GR_ID_DYNAMIC, handle));
}

u32 s_boundsChanges;

CGrDynamicGeometry* ById(u32 geometryId) {
    return GrIdDeref<CGrDynamicGeometry>(GR_ID_DYNAMIC, geometryId);
}

}  // namespace

CGrDynamicGeometry::CGrDynamicGeometry(u32 matrixIndex) : CGrGeometry(GR_ID_DYNAMIC) {
    matrixIndices[0] = matrixIndex;
}

CGrDynamicGeometry::CGrDynamicGeometry(u32 groupCount, const u32* matrixCounts, u32 indexCount, const u32* indices)
    : CGrGeometry(GR_ID_DYNAMIC) {
    groupCount = std::max(groupCount, 1u);
    if (matrixCounts)
        groupMatrixCounts.assign(matrixCounts, matrixCounts + groupCount);
    else
        groupMatrixCounts.assign(groupCount, 1);
    ASSERT(std::find(groupMatrixCounts.begin(), groupMatrixCounts.end(), 0u) == groupMatrixCounts.end());
    if (indices)
        matrixIndices.assign(indices, indices + indexCount);
    // Ensures at least as many indices as groups, the added ones being 0: 3 groups with 2 indices
    // get a third index of 0.
    matrixIndices.resize(std::max(indexCount, groupCount));
}

void CGrDynamicGeometry::SetBounds(const Vec3& min, const Vec3& max) {
    constexpr f32 limit = 1000000;
    bool isValid =
        min.x >= -limit && min.y >= -limit && min.z >= -limit && max.x <= limit && max.y <= limit && max.z <= limit;
    // Done first so that a rejected box, including one with a NaN, leaves the bounds cleared; the
    // counter advances either way.
    ClearBounds();
    if (isValid)
        GrBoundsFromBox(m_bounds, min, max);
}

void CGrDynamicGeometry::ClearBounds() {
    m_bounds = {};
    ++s_boundsChanges;
}

// Compare results for inequality only, since the counter can wrap.
u32 GrDynGetBoundsChanges() {
    return s_boundsChanges;
}

HGrDynaset GrDynasetCreate(FvfWord format, u32 transformSlot) {
    ASSERT(PropIsInteractive());
    return HandleCreate<CGrGeometry>(new CGrDynaset(format, transformSlot), "HGrDynaset", HandleKey("grgm"));
}

void* GrDynasetLockVertices(HGrDynaset handle, u32 count) {
    CGrDynaset* dynaset = Get(handle);
    ASSERT(!dynaset->areVerticesLocked);
    dynaset->areVerticesLocked = true;
    dynaset->vertexCount = count;
    // Bytes that fit the new size survive and added ones are 0; 4 vertices with a stride of 20
    // take 80 bytes.
    dynaset->vertices.resize(size_t(count) * dynaset->stride);
    return dynaset->vertices.data();
}

void GrDynasetUnlockVertices(HGrDynaset handle, const Vec3& min, const Vec3& max) {
    CGrDynaset* dynaset = Get(handle);
    ASSERT(dynaset->areVerticesLocked);
    dynaset->areVerticesLocked = false;
    // The box isn't computed from the vertices, so the caller must pass one that encloses them.
    dynaset->SetBounds(min, max);
}

u16* GrDynasetLockIndices(HGrDynaset handle, u32 count) {
    CGrDynaset* dynaset = Get(handle);
    ASSERT(!dynaset->areIndicesLocked);
    dynaset->areIndicesLocked = true;
    dynaset->indices.resize(count);
    return dynaset->indices.data();
}

void GrDynasetUnlockIndices(HGrDynaset handle) {
    CGrDynaset* dynaset = Get(handle);
    ASSERT(dynaset->areIndicesLocked);
    dynaset->areIndicesLocked = false;
}

// Needs no lock, but may move the storage, so a pointer from GrDynasetLockIndices must not be used
// afterwards.
void GrDynasetSetIndices(HGrDynaset handle, u32 count, const u16* indices) {
    Get(handle)->indices.assign(indices, indices + count);
}

// Functions for the back ends (GrServices.h)

FvfWord GrDynGetVertexFormat(u32 geometryId) {
    return ById(geometryId)->GetVertexFormat();
}

u32 GrDynGetIndexCount(u32 geometryId) {
    return ById(geometryId)->GetIndexCount();
}

u32 GrDynGetVertexCount(u32 geometryId) {
    return ById(geometryId)->GetVertexCount();
}

// The view is read from the snapshot, so snapshotId must be valid even for a dynaset, which
// ignores the view.
void GrDynOutput(u32 vertexCount, void* vertices, FvfWord format, u32 indexCount, u16* indices, u32 geometryId,
                 u32 snapshotId, const GrMatrix34* matrices, bool& preTransformed, u32 drawFlags) {
    auto* snapshot = GrIdDeref<CGrSnapshot>(GR_ID_SNAPSHOT, snapshotId);
    ById(geometryId)->OutputVertices(vertexCount, vertices, format, indexCount, indices, matrices, snapshot->view,
                                     preTransformed, drawFlags);
}
