#pragma once
#include "Engine/AgentView/AvUtil.h"

// Ghosts are models without an agent: each plays one sequence somewhere and goes when that is over and its particles
// have died. A file that is none, or isn't there, shows nothing.

namespace IAgentView {

using GhostId = u32;                    // 0: none; that of a ghost that has gone is let pass

// Seconds are 0 for the length of the sequence, or NEVER.
GhostId GhostCreate(u32 file, u32 sequence, f32 seconds, const Vec3& position, Vec2 direction = {1, 0});
void GhostRetire(GhostId ghost);

enum GhostFlag : u32 {
    GHOST_AT_CENTRE = 0x1,              // of its agent, not at its feet
    GHOST_FOLLOWS = 0x2,                // its agent, even if its model doesn't ask for that
    GHOST_OWN = 0x4,                    // its sounds are the player's own
    GHOST_ON_WATER = 0x8,               // follows its agent on the surface
    GHOST_HANGS = 0x10,                 // from its agent's model, if its own names a place
};
// One that appears when its file has come, unless that takes too long.
struct PendingGhost {
    u32 file;
    u32 owner = 0;                      // the agent where it appears,
    u32 flags = 0;
    std::optional<Vec3> position;       // or here
    u32 target = 0;                     // an agent that it may face or reach out to
    u32 sequence = 0;
    f32 seconds = 0;
    f32 scale = 1;
    u32 teamColor = 0;
};
void GhostQueue(const PendingGhost& ghost);
void GhostOnAgentRemoved(u32 agent);    // those that wait and have to do with it, and the one on the water
void GhostPlayOnWater(u32 agent, u32 sequence);
void GhostReleaseWater(u32 agent);

void GhostTick();
void GhostCollectModels(std::vector<HGrModel>& models, f32 seconds);
void GhostShutdown();

}  // namespace IAgentView
