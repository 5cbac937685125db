#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// Footprints on soft ground. They remain until there are many newer ones nearby.

namespace IAgentView {

void AvFootprintInit();
void AvFootprintShutdown();
void AvFootprintAdd(const MapPoint& point, Vec2 direction, f32 scale, bool isRight, bool isSlim);
void AvFootprintCollect(const Vec3& centre, std::vector<HGrModel>& models);
void AvFootprintRecordTrail(Vec2 point);                // for AgentViewGetFootprintGrid

}  // namespace IAgentView
