#pragma once
#include "Engine/AgentView/AvUtil.h"

// Projectiles fly on a parabola that takes the given time and clears the ground between.

namespace IAgentView {

struct ProjArc {
    Vec3 start;
    Vec3 velocity;                      // at the start
    f32  gravity;                       // half of the acceleration

    Vec3 At(f32 t) const { return start + velocity * t + Vec3{0, 0, gravity * t * t}; }
};
// The ground is given by points along the way, the last one under the end. Nothing: it would have to be absurd.
std::optional<ProjArc> ProjPlanArc(const Vec3& start, const Vec3& end, f32 seconds, std::span<const Vec3> ground);

// Shows nothing when its file isn't there yet, or the way is very short or long.
void ProjLaunch(u32 file, const Vec3& start, const Vec3& end, f32 seconds, u32 streak);
void ProjCollectModels(std::vector<HGrModel>& models, f32 seconds);
void ProjShutdown();

}  // namespace IAgentView
