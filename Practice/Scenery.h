#pragma once
#include "Practice/Content.h"

// Adds the scenery behind the screens before the game: a clearing at dusk with a round stage, trees and a sky.
void ContentAddScenery(std::vector<ContentFile>& files);
