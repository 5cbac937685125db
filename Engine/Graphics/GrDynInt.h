#pragma once
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrGeoInt.h"

// Returns a number that changes whenever the bounds of any dynamic geometry change.
u32 GrDynGetBoundsChanges();

// Geometry that generates its vertices each time it is drawn: dynasets, cloths, clouds, lightning and streaks.
class CGrDynamicGeometry : public CGrGeometry {
public:
    explicit CGrDynamicGeometry(u32 matrixIndex);
    // If `matrixCounts` is null, every group has one matrix.
    CGrDynamicGeometry(u32 groupCount, const u32* matrixCounts, u32 indexCount, const u32* indices);

    virtual u32     GetDebugId() const { return 0; }
    virtual FvfWord GetVertexFormat() const = 0;
    virtual u32     GetVertexCount() const = 0;
    virtual u32     GetIndexCount() const { return 0; }
    // `preTransformed` receives true if the vertices are already in world space.
    virtual void OutputVertices(u32 vertexCount, void* vertices, FvfWord format, u32 indexCount, u16* indices,
                                const GrMatrix34* matrices, const GrMatrix34& view, bool& preTransformed,
                                u32 drawFlags) = 0;

    bool IsEmpty() const override { return GetVertexCount() == 0; }
    const GrBounds& GetGroupBounds(u32 group) const override { return m_bounds; }
    void SetBounds(const Vec3& min, const Vec3& max);             // empty if the box is invalid or too large
    void ClearBounds();

private:
    GrBounds m_bounds{};
};
