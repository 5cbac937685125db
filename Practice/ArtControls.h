#pragma once
#include "Practice/Content.h"

// Adds separators, bullets, sliders, borders of bars and the moving light of a selection.
void ContentAddControlArt(std::vector<ContentFile>& files);
