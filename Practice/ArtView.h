#pragma once
#include "Practice/Content.h"

// Adds the loading screens, the start menu and small indicators.
void ContentAddViewArt(std::vector<ContentFile>& files);
