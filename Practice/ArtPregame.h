#pragma once
#include "Practice/Content.h"

// Adds cards, backdrops and ornaments of the screens where characters are selected and created.
void ContentAddPregameArt(std::vector<ContentFile>& files);
void ContentAddStoreArt(std::vector<ContentFile>& files);
