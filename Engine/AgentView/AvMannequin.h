#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// Large figures of characters that stand still in the world without being agents. AvApi.h sets them up.

namespace IAgentView {

void MannequinDrawNear(const Vec3& point, std::vector<HGrModel>& models);
void MannequinClearAll();

}  // namespace IAgentView
