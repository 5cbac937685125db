#pragma once
#include "Practice/Content.h"

// Adds the images around characters: shadows, rings, bars, footprints, speech balloons and damage numbers.
void ContentAddAgentArt(std::vector<ContentFile>& files);
