#pragma once
#include "Practice/Content.h"

// The pictures around figures: shadows, rings, bars, footprints, balloons and rising numbers.
void ContentAddAgentArt(std::vector<ContentFile>& files);
