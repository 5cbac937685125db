#pragma once
#include "Practice/Content.h"

// Small models of the practice world: weapons, items on the ground, chests, projectiles, markers and sparks.

enum ThingFile : u32 {
    THING_CHEST = 912'100, THING_SWORD, THING_BOW, THING_STAFF, THING_SHIELD, THING_BAG,
    THING_ARROW = 912'110, THING_FIREBALL, THING_GATHERING, THING_FLAMES, THING_LIGHTNING,
    THING_MOONLIT_BLADE,
};
enum ThingEffect : u32 { EFFECT_ARROW = 1, EFFECT_FIREBALL, EFFECT_GATHERING, EFFECT_FLAMES,
                         EFFECT_LIGHTNING };     // as in Effects.txt

void ContentAddObjects(std::vector<ContentFile>& files);
