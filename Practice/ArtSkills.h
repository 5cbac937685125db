#pragma once
#include "Practice/Content.h"

// Adds the icons of skills, their overlays, and the icons of the skill windows.
void ContentAddSkillArt(std::vector<ContentFile>& files);
