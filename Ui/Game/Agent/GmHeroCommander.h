#pragma once
#include "Base/rtl/Types.h"

// Which of the player's heroes has which of the seven commander windows. A hero keeps his for as long as he is along.

struct GmHeroSlot {
    u32 slot;                                       // also the kind of the window
    u32 hero;
};
const GmHeroSlot* GmHeroSlotFind(u32 hero);         // or null
const GmHeroSlot* GmHeroSlotAt(u32 slot);           // or null
const GmHeroSlot* GmHeroSlotNext(u32& cursor);      // by slot; null behind the last
void GmHeroSlotAdd(u32 hero);                       // one who has joined the party
void GmHeroSlotRemove(u32 hero);
void GmHeroSlotSync();                              // with a new party; opens the windows that were open

// The player's heroes are numbered as they stand in the party, from 0. Their keys and flags go by that.
s32  HeroSlotIndex(u32 hero);                       // -1: he is not along
const struct PartyHero* HeroAtIndex(u32 index);     // or null
