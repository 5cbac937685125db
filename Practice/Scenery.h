#pragma once
#include "Practice/Content.h"

// The place behind the screens before a game: a clearing at dusk with a round stage, trees and a sky.
void ContentAddScenery(std::vector<ContentFile>& files);
