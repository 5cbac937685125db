#pragma once
#include "Practice/Content.h"

void ContentAddSkillArt(std::vector<ContentFile>& files);  // icons, what lies over them, and the signs of their windows
