#pragma once
#include "Engine/AgentView/AvUtil.h"

// Ghosts are models without an agent, which show effects. Each plays a sequence, and disappears when that is over and
// its particles are gone. Missing and invalid files show nothing.

namespace IAgentView {

using GhostId = u32;                    // 0 if there is none; ids of removed ghosts are ignored

// If `seconds` is 0, the ghost stays for the length of the sequence. If it is NEVER, it stays until GhostRetire.
GhostId GhostCreate(u32 file, u32 sequence, f32 seconds, const Vec3& position, Vec2 direction = {1, 0});
void GhostRetire(GhostId ghost);

enum GhostFlag : u32 {
    GHOST_AT_CENTRE = 0x1,              // of its agent, instead of at its feet
    GHOST_FOLLOWS = 0x2,                // its agent, even if its model doesn't request it
    GHOST_OWN = 0x4,                    // its sounds are treated like those of the player
    GHOST_ON_WATER = 0x8,               // follows its agent on the surface of the water
    GHOST_IS_ATTACHED = 0x10,           // attached to its agent's model, if its own model names a location
};
// A ghost that appears when its file has been loaded, unless that takes too long.
struct PendingGhost {
    u32 file;
    u32 owner = 0;                      // the agent at which it appears,
    u32 flags = 0;
    std::optional<Vec3> position;       // or its position
    u32 target = 0;                     // an agent that it can face or connect to
    u32 sequence = 0;
    f32 seconds = 0;
    f32 scale = 1;
    u32 teamColor = 0;
};
void GhostQueue(const PendingGhost& ghost);
void GhostOnAgentRemoved(u32 agent);    // removes its pending ghosts and its wake
void GhostPlayOnWater(u32 agent, u32 sequence);
void GhostReleaseWater(u32 agent);

void GhostTick();
void GhostCollectModels(std::vector<HGrModel>& models, f32 seconds);
void GhostShutdown();

}  // namespace IAgentView
