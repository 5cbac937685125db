#pragma once
#include "Practice/Content.h"

void ContentAddControlArt(std::vector<ContentFile>& files);       // separators, bullets, the running selection
