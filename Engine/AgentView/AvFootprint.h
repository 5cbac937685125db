#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// Footprints stay where the ground is soft, until many newer ones have come near them.

namespace IAgentView {

void AvFootprintInit();
void AvFootprintShutdown();
void AvFootprintAdd(const MapPoint& point, Vec2 direction, f32 scale, bool isRight, bool isSlim);
void AvFootprintCollect(const Vec3& centre, std::vector<HGrModel>& models);
void AvFootprintRecordTrail(Vec2 point);                // for AgentViewGetFootprintGrid

}  // namespace IAgentView
