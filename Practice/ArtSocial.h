#pragma once
#include "Practice/Content.h"

// Adds the images for chat, parties, commanders, guilds and their capes.
void ContentAddSocialArt(std::vector<ContentFile>& files);
