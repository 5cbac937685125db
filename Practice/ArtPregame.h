#pragma once
#include "Practice/Content.h"

// Cards, backdrops and ornaments of the screens on which characters are chosen and made.
void ContentAddPregameArt(std::vector<ContentFile>& files);
void ContentAddStoreArt(std::vector<ContentFile>& files);
