#pragma once
#include "Practice/Content.h"

void ContentAddSocialArt(std::vector<ContentFile>& files);        // chat, parties, commanders, guilds and their capes
