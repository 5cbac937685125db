#pragma once
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrRef.h"

// The geometry of a part of a model: a geoset, or an object that generates its vertices for each frame.
class CGrGeometry : public CGrIdObject {
public:
    using CGrIdObject::CGrIdObject;

    // The number of transform slots in each matrix group, and the slots of all groups, one group after the other.
    std::vector<u32> groupMatrixCounts{1};
    std::vector<u32> matrixIndices{0};

    virtual bool IsEmpty() const = 0;             // nothing to draw
    virtual const GrBounds& GetGroupBounds(u32 group) const = 0;
};

class CGrVertexSet final : public CGrIdObject {
public:
    CGrVertexSet(u32 count, FvfWord format, const void* vertices);

    const u32     count;
    const FvfWord word;
    const u32     stride;
    const std::vector<u8> bytes;

    Vec3 Position(u32 vertex) const;
    u32  Group(u32 vertex) const;
};

class CGrGeoset final : public CGrGeometry {
public:
    explicit CGrGeoset(GrRef<CGrVertexSet> vertexSet);
    ~CGrGeoset() override;

    bool IsEmpty() const override { return indexCount == 0 || vertexSet->count == 0; }
    const GrBounds& GetGroupBounds(u32 group) const override { return groupBounds[group]; }
    void ComputeBounds();

    const GrRef<CGrVertexSet> vertexSet;
    u16* indices = nullptr;                       // from MemAlloc
    u32  indexCount = 0;
    u32  vertexCount = 0;                         // all indices are below it
    std::vector<GrBounds> groupBounds;
};

CGrGeoset* GrGeosetGet(HGrGeoset handle);

// Finds the nearest triangle that the ray hits. Returns false if none is nearer than `distance`, which is updated.
// There is one matrix for each matrix group.
bool GrGeosetHit(const CGrGeoset& geoset, const GrMatrix34* matrices, const Vec3& origin, const Vec3& direction,
                 f32 radius, f32& distance);
