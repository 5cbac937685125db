#pragma once
#include "Ui/Game/Agent/GmHeroCommander.h"

#include <string>
#include <vector>

// The state that the game's windows keep from one map to the next. It is reset when another character enters the game.

constexpr u32 GM_HERO_SLOTS = 7;

struct GmContext {
    u32 skillListScrolls[1 + GM_HERO_SLOTS] = {};   // scroll positions: the player's skill list, then the heroes'
    GmHeroSlot heroSlots[GM_HERO_SLOTS] = {};       // hero 0: free
    f32 mapZoom = 1;                                // 1 to 3.5
    u32 guideBattleType = 11;                       // 11: none
    std::u16string guideTexts[2];
    u32 partySearchTab = 0;                     // 0 to 2
    f32 partyListHeights[3] = {};               // visible height of the party list by PtFrameState; 0: all of it
};
GmContext& GmContextGet();

// Called when another character enters the game. If a module has its own variables for the state of a character, reset
// them here, too: add a line to this function.
void GmContextReset();
