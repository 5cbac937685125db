#pragma once
#include "Practice/Content.h"

void ContentAddViewArt(std::vector<ContentFile>& files);          // the load screen, the start menu, small lights
