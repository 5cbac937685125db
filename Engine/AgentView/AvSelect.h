#pragma once
#include "Engine/Map/MapOverlay.h"

// The agent that the player has selected, the one that is selected automatically, and the one under the pointer.
// AvApi.h has the functions for them.

namespace IAgentView {

void SelectInit();
void SelectShutdown();
void SelectTick(f32 seconds);
void SelectSuspend(bool on);                            // while everything is hidden

void SelectAgentAppeared(u32 agent);
void SelectAgentLeaving(u32 agent, bool isCharacter);   // a character is selected again when it reappears
void SelectAgentChanged(u32 agent);                     // updates its ring and the windows

HandlePtr<HMapOverlay> SelectRingCreate(bool isHostile, f32 radius);

}  // namespace IAgentView
