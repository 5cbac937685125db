#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrGeoInt.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTransInt.h"

#include <span>

class CGrModel final : public CGrIdObject {
public:
    struct Part {
        GrRef<CGrGeometry>  geometry;
        GrRef<CIGrMaterial> material;
        GrColor color = 0xFFFFFFFF;
        bool    enabled = true;
        std::vector<DdiConstantOverride> overrides;
        u32     transformIndex = 0;               // the first part with the same matrix groups
        u32     firstMatrix = 0;                  // index in m_matrices; only set if `transformIndex` is this part
        GrBounds bounds{};
    };

    explicit CGrModel(u32 partCount);

    Part& At(u32 part) {
        ASSERT(part < parts.size());
        return parts[part];
    }

    const GrBounds& GetBounds() { return UpdateBounds(), m_bounds; }
    const GrBounds& GetPartBounds(u32 part) { return UpdateBounds(), At(part).bounds; }
    // Returns one matrix for each matrix group. `transformIndex` is that of a part.
    std::span<const GrMatrix34> GetMatrices(u32 transformIndex) {
        UpdateMatrices();
        const Part& part = At(transformIndex);
        ASSERT(part.geometry);
        return {&m_matrices[part.firstMatrix], part.geometry->groupMatrixCounts.size()};
    }
    std::span<const GrMatrix34> GetPartMatrices(u32 part) {
        return UpdateMatrices(), GetMatrices(At(part).transformIndex);
    }

    std::vector<Part> parts;
    std::vector<GrMatrix34> transforms, texTransforms, bumpTransforms;
    u32  layer = 0;
    u32  debugId = 0;
    GrRef<CGrSnapshot>  snapshot;
    GrRef<CGrLightZone> lightZone;                // null: the current one when the model is drawn
    bool hasNewGeometry = true, hasMoved = false;         // since the matrices were calculated

private:
    // These recalculate matrices and bounds, but only if transform slots or geometry have changed.
    void UpdateMatrices();
    void UpdateBounds();
    u32  FindTransformIndex(u32 part) const;

    std::vector<GrMatrix34> m_matrices;
    GrBounds m_bounds{};
    bool m_isDynamic = false;                     // some part may change its bounds at any time
    bool m_hasBounds = false;                     // valid for the current matrices
    u32  m_boundsChanges = 0;                     // GrDynGetBoundsChanges() when the bounds were calculated
};

CGrModel* GrModelGet(HGrModel handle);
// Writes a sphere in world space for each part. Its radius is 0 if the part is empty.
void GrModelGetPartSpheres(CGrModel* model, std::vector<GrSphere>& spheres);
const GrMatrix34& GrModelGetMatrix(CGrModel* model, u32 slot);
