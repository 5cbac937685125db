#pragma once
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrRef.h"

// What a model part draws: a geoset, or geometry that writes its vertices anew for each frame.
class CGrGeometry : public CGrIdObject {
public:
    using CGrIdObject::CGrIdObject;

    // Matrix groups: how many of the model's transform slots each one averages, and the slots of all groups one
    // after the other.
    std::vector<u32> groupMatrixCounts{1};
    std::vector<u32> matrixIndices{0};

    virtual bool IsEmpty() const = 0;             // nothing to draw
    virtual const GrBounds& GetGroupBounds(u32 group) const = 0;
};

class CGrVertexSet final : public CGrIdObject {
public:
    CGrVertexSet(u32 count, FvfWord word, const void* vertices);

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
    u32  vertexCount = 0;                         // that the indices refer to
    std::vector<GrBounds> groupBounds;
};

CGrGeoset* GrGeosetGet(HGrGeoset handle);

// The nearest triangle that the ray hits, the geoset's groups placed by the matrices; shortens `distance`.
bool GrGeosetHit(const CGrGeoset& geoset, const GrMatrix34* matrices, const Vec3& origin, const Vec3& direction,
                 f32 radius, f32& distance);
