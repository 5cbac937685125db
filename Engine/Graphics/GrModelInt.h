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
        u32     transform = 0;                    // the first part whose geometry has the same list of groups
        u32     firstMatrix = 0;                  // of that part's, one for each group
        GrBounds bounds{};
    };

    explicit CGrModel(u32 partCount);

    Part& At(u32 part) {
        ASSERT(part < parts.size());
        return parts[part];
    }

    const GrBounds& GetBounds() { return UpdateBounds(), m_bounds; }
    const GrBounds& GetPartBounds(u32 part) { return UpdateBounds(), At(part).bounds; }
    // By a part's `transform`.
    std::span<const GrMatrix34> GetMatrices(u32 transform) {
        UpdateMatrices();
        const Part& part = At(transform);
        ASSERT(part.geometry);
        return {&m_matrices[part.firstMatrix], part.geometry->groupMatrixCounts.size()};
    }
    std::span<const GrMatrix34> GetPartMatrices(u32 part) { return UpdateMatrices(), GetMatrices(At(part).transform); }

    std::vector<Part> parts;
    std::vector<GrMatrix34> transforms, texTransforms, bumpTransforms;
    u32  layer = 0;
    u32  debugId = 0;
    GrRef<CGrSnapshot>  snapshot;
    GrRef<CGrLightZone> lightZone;                // none: the one that is current when the model is drawn
    bool hasNewGeometry = true, hasMoved = false;         // since the matrices were made

private:
    // These bring matrices and bounds up to date with slots and geometry, and cost nothing when they are.
    void UpdateMatrices();
    void UpdateBounds();
    u32  FindTransform(u32 part) const;

    std::vector<GrMatrix34> m_matrices;
    GrBounds m_bounds{};
    bool m_isDynamic = false;                     // some part changes its bounds without telling the model
    bool m_hasBounds = false;                     // none yet since the matrices were made
    u32  m_boundsSeen = 0;                        // GrDynGetBoundsChanges, when the bounds were made
};

CGrModel* GrModelGet(HGrModel handle);
// One sphere for each part in the world, with a radius of 0 where there is nothing.
void GrModelGetPartSpheres(CGrModel* model, std::vector<GrSphere>& out);
const GrMatrix34& GrModelGetMatrix(CGrModel* model, u32 slot);
