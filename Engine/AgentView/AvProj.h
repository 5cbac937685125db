#pragma once
#include "Engine/AgentView/AvUtil.h"

// Projectiles fly along a parabola. They arrive after the given time, and clear the ground.

namespace IAgentView {

struct ProjArc {
    Vec3 start;
    Vec3 velocity;                      // at the start
    f32  gravity;                       // half of the acceleration

    Vec3 At(f32 t) const { return start + velocity * t + Vec3{0, 0, gravity * t * t}; }
};
// `ground` has the points of the ground along the path, the last of which is below `end`. Returns nothing if the
// projectile would be too fast.
std::optional<ProjArc> ProjPlanArc(const Vec3& start, const Vec3& end, f32 seconds, std::span<const Vec3> ground);

// Shows nothing if the file is missing, or if the distance is very short or very long.
void ProjLaunch(u32 file, const Vec3& start, const Vec3& end, f32 seconds, u32 streak);
void ProjCollectModels(std::vector<HGrModel>& models, f32 seconds);
void ProjShutdown();

}  // namespace IAgentView
