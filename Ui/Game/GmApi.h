#pragma once
#include "Base/rtl/Math.h"

#include <span>

// Rules and settings that several windows and modules share.

void GmApiApplyCameraPrefs();                   // field of view and mouse sensitivity

struct GmListOrder { u32 value, storedCode; };
std::span<const GmListOrder> GmApiListOrder(u32 listKind);      // for a PrInt preference; empty if it has no list

u32  GmApiMapCategory(u32 map);                 // missions that were never played are treated as outposts
f32  GmApiReadingTime(const char16_t* shownText);               // seconds to read a displayed text
u32  GmApiUnlockTextId(u32 itemType, u32 itemFlags);            // the type of upgrade, or TextIdNone

// Returns true if the camera may follow this agent or player. Observers can follow everybody. Dead players can follow
// the members of their party.
bool GmApiCanFollowAgent(u32 agent);
bool GmApiCanFollowPlayer(u32 player);
