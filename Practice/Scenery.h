#pragma once
#include "Practice/Content.h"

// Adds the background of the login and character screens: a clearing at dusk with a round stage, trees and a sky.
void ContentAddScenery(std::vector<ContentFile>& files);
