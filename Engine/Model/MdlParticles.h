#pragma once
#include "Engine/Graphics/GrMatrix.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Model/MdlData.h"

// The clouds, lightning and streaks of one model instance. What its file says of one of them may be nonsense; that one
// is left out, and its handle is null.
class MdlParticles {
public:
    explicit MdlParticles(class CModel& model);

    void PoseLocation(u32 location, const GrMatrix34& bone);
    // Emitters that take their places from a surface take them from these first parts of a model, or from none.
    void BindSurface(HGrModel parent, u32 parts);
    void SwitchCloud(u32 number, bool on);        // whether it emits, as far as the locations of its emitters do
    bool Step(MdlTicks ticks);                    // after the pose; whether clouds are alive or emitting
    f32  TimeLeft(bool stop);

    std::vector<HandlePtr<HGrGeometry>> clouds, lightning, streaks;

private:
    void MakeClouds();
    void MakeLightning();
    void MakeStreaks();
    bool StepClouds(f32 seconds);
    void StepLightning(f32 seconds);
    void StepStreaks(f32 seconds);
    bool HasLocation(u32 number) const { return number < m_bones.size(); }
    u32  SlotOf(u32 bone) const;
    GrMatrix34 FromWorld(u32 bone) const;

    CModel& m_model;
    const ModelGeometry& m_geometry;
    std::vector<GrMatrix34> m_bones;              // that carry each location, in the world
    std::vector<bool> m_emits;                    // for each cloud
    std::vector<s32> m_ribbons;                   // for each streak segment; -1: none
    MdlTicks m_cloudTicks = 0;
};
