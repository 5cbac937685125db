#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// Large character models that stand in the world without being agents. AvApi.h has the functions that set them up.

namespace IAgentView {

void MannequinDrawNear(const Vec3& point, std::vector<HGrModel>& models);
void MannequinClearAll();

}  // namespace IAgentView
