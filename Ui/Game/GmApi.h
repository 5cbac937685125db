#pragma once
#include "Base/rtl/Math.h"

#include <span>

// What other modules ask of the game's windows without knowing which of them answers.

void GmApiApplyCameraPrefs();                   // the field of view, and how fast the mouse turns it

struct GmListOrder { u32 first, second; };
std::span<const GmListOrder> GmApiListOrder(u32 listKind);      // 0 tournaments, 16 to 18 skills; else empty

u32  GmApiMapCategory(u32 map);                 // its kind; a mission counts as an outpost until it has been played
f32  GmApiReadingTime(const char16_t* shownText);               // seconds
u32  GmApiUnlockTextId(u32 itemType, u32 itemFlags);            // or TextIdNone

// Whether the camera may look over its shoulder: while observing, and among the party when the player is dead.
bool GmApiCanFollowAgent(u32 agent);
bool GmApiCanFollowPlayer(u32 player);
