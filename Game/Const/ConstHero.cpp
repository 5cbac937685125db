/*
 * Finds a hero's record by number in a static table that calls share.
 */
#include "Game/Const/ConstHero.h"

#include "Game/Const/ConstTable.h"

const HeroRecord& ConstHeroGet(u32 hero) {
    static const ConstTable<HeroRecord, HERO_COUNT> heroes{
#include "Game/Const/Data/Heroes.txt"
    };
    return heroes[hero];
}
