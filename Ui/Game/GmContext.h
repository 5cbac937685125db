#pragma once
#include "Ui/Game/Agent/GmHeroCommander.h"

#include <string>
#include <vector>

// What the game's windows remember from one map to the next, until another character plays.

constexpr u32 GM_HERO_SLOTS = 7;

struct GmContext {
    u32 deckPlaces[1 + GM_HERO_SLOTS] = {};     // how far their skills are scrolled: the player's, then the heroes'
    GmHeroSlot heroSlots[GM_HERO_SLOTS] = {};   // hero 0: free
    f32 mapZoom = 1;                            // to 3.5
    u32 guideBattleType = 11;                   // none
    std::u16string guideTexts[2];
    u32 partySearchTab = 0;                     // 0 to 2
    f32 partyRows[3] = {};                      // by PtFrameState: how much of them is to be seen; 0: all
};
GmContext& GmContextGet();

// Windows that keep such state of their own add their line to this operation.
void GmContextReset();
