#pragma once
#include "Engine/Graphics/GrMatrix.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Model/MdlData.h"

#include <span>

// The particle clouds, lightning and streaks of a model instance. If the file has impossible values for one of them, it
// is left out, and its handle is null.
class MdlParticles {
public:
    explicit MdlParticles(class CModel& model);

    void PoseLocation(u32 location, const GrMatrix34& bone);
    // Some emitters emit particles from the surface of the parent model: from its first `partCount` parts, or from
    // nowhere if `parent` is null.
    void BindSurface(HGrModel parent, u32 partCount);
    void EnableCloud(u32 index, bool isEnabled);  // disabled clouds emit no particles
    // Call it after the model has been posed. Returns whether any cloud has particles or emits them.
    bool Step(MdlTicks ticks);
    void StopEmitting();                          // existing particles remain
    f32  GetTimeLeft() const;                     // until the last particle disappears, in seconds

    std::vector<HandlePtr<HGrGeometry>> clouds, lightning, streaks;

private:
    void MakeClouds();
    HandlePtr<HGrGeometry> MakeCloud(u32 cloudIndex, std::span<const MdlEmitterPlane> planes);
    void AddSources(HGrGeometry cloud, u32 cloudIndex);
    void MakeLightning();
    HandlePtr<HGrGeometry> MakeBolts(const MdlLightning& record, std::span<const MdlLightningSource> sources,
                                     std::span<const MdlLightningTarget> targets) const;
    void MakeStreaks();
    bool StepClouds(f32 seconds);
    void StepLightning(f32 seconds);
    void StepBolts(HGrGeometry bolts, const MdlLightning& record, const MdlLightningSource* sources,
                   const MdlLightningTarget* targets, f32 seconds) const;
    void StepStreaks(f32 seconds);
    void StepRibbon(u32 segmentIndex, f32 seconds);
    bool HasLocation(u32 index) const { return index < m_locationBones.size(); }
    u32  GetTransformSlot(u32 bone) const;
    GrMatrix34 GetWorldToBone(u32 bone) const;
    GrMatrix34 GetSourceTransform(u32 sourceIndex) const;

    CModel& m_model;
    const ModelGeometry& m_geometry;
    std::vector<GrMatrix34> m_locationBones;      // for each location: the world matrix of its bone
    std::vector<bool> m_isEmitting;               // for each cloud
    std::vector<s32> m_ribbons;                   // for each streak segment; -1: none
    MdlTicks m_cloudTicks = 0;
};
