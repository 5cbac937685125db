#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrGeoInt.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTransInt.h"

class CGrModel final : public CGrIdObject {
public:
    // The matrices of one list of groups; parts with equal lists share them.
    struct TransformEntry {
        const CGrGeometry* geometry;              // has the list, and belongs to the first of the parts
        std::vector<GrMatrix34> matrices;         // one for each group
    };

    struct Part {
        GrRef<CGrGeometry>  geometry;
        GrRef<CIGrMaterial> material;
        GrColor color = 0xFFFFFFFF;
        bool    enabled = true;
        u32     transform = 0;                    // index of its entry
        std::vector<DdiConstantOverride> overrides;
    };

    explicit CGrModel(u32 partCount);

    Part& At(u32 part) {
        ASSERT(part < parts.size());
        return parts[part];
    }

    const GrBounds& GetBounds() { return UpdateBounds(), m_bounds; }
    const GrBounds& GetPartBounds(u32 part) { return UpdateBounds(), m_partBounds[part]; }
    const TransformEntry& GetEntry(u32 index) {
        UpdateEntries();
        ASSERT(index < m_entries.size());
        return m_entries[index];
    }

    std::vector<Part> parts;
    std::vector<GrMatrix34> transforms, texTransforms, bumpTransforms;
    u32  layer = 0;
    u32  debugId = 0;
    u32  holds = 0;                               // draw lists that keep the model
    GrRef<CGrSnapshot>  snapshot;
    GrRef<CGrLightZone> lightZone;                // none: the one that is current when the model is drawn
    bool hasNewGeometry = true, hasMoved = false;         // since the matrices were made

private:
    // These bring matrices and bounds up to date with slots and geometry, and cost nothing when they are.
    void UpdateEntries();
    void UpdateBounds();
    u32  FindEntry(const CGrGeometry& geometry);

    std::vector<TransformEntry> m_entries;
    std::vector<GrBounds> m_partBounds;
    GrBounds m_bounds{};
    bool m_isDynamic = false;                     // some part changes its bounds without telling the model
    bool m_hasBounds = false;                     // none yet since the entries were made
    u32  m_boundsSeen = 0;                        // GrDynGetBoundsChanges, when the bounds were made
};

CGrModel* GrModelGet(HGrModel handle);
// One sphere for each part in the world, with a radius of 0 where there is nothing.
void GrModelGetPartSpheres(CGrModel* model, std::vector<GrSphere>& out);
const std::vector<GrMatrix34>& GrModelGetPartMatrices(CGrModel* model, u32 part);
const GrMatrix34& GrModelGetMatrix(CGrModel* model, u32 slot);
