#pragma once
#include "Engine/Map/MapOverlay.h"

// Whom the player has selected, whom the game picks for him, and who is under his pointer. AvApi.h has what he can do.

namespace IAgentView {

void SelectInit();
void SelectShutdown();
void SelectTick(f32 seconds);
void SelectSuspend(bool on);                            // while everything is hidden

void SelectAgentAppeared(u32 agent);
void SelectAgentLeaving(u32 agent, bool isCharacter);   // a character is selected again when it comes back
void SelectAgentChanged(u32 agent);                     // its ring and what the windows show of it

HandlePtr<HMapOverlay> SelectRingCreate(bool isHostile, f32 radius);

}  // namespace IAgentView
