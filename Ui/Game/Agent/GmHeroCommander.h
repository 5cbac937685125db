#pragma once
#include "Base/rtl/Types.h"

// Assigns the seven commander windows to the player's heroes. A hero keeps the same window while in the party.

struct GmHeroSlot {
    u32 slot;                                       // 0 to 6, which selects the window
    u32 hero;
};
const GmHeroSlot* GmHeroSlotFind(u32 hero);         // or null
const GmHeroSlot* GmHeroSlotAt(u32 slot);           // or null
const GmHeroSlot* GmHeroSlotNext(u32& cursor);      // in the order of the slots; `cursor` starts at 0
void GmHeroSlotAdd(u32 hero);                       // for a hero who has joined the party
void GmHeroSlotRemove(u32 hero);
void GmHeroSlotSync();                              // for a new party; reopens the windows that were open

// The player's heroes are numbered from 0, in the order of the party. The key commands for heroes and the heroes' flags
// on the compass use these numbers.
s32  HeroSlotIndex(u32 hero);                       // -1: the hero isn't in the party
const struct PartyHero* HeroAtIndex(u32 index);     // or null
