#pragma once
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCliEvent.h"

#include <vector>

// The state of the mission, apart from its agents.

// The competing teams; outposts have none. A team's id is also the number of its party. Allied teams have different ids
// but the same key, which the character client calls an agent's team. For a team that doesn't exist, these functions
// return default values.
constexpr u32 TEAM_NO_REGION = 7;
u32  MsCliGetTeamCount();
std::vector<u32> MsCliGetTeams();                           // the keys, each once
u32  MsCliFindTeam(u32 key, u32 index);                     // the id; 0 after the last
const char16_t* MsCliGetTeamName(u32 team);                 // encoded string
u32  MsCliGetTeamColorIndex(u32 team);                      // 1 to 7, 0: none
const CapeDesign* MsCliGetTeamEmblem(u32 team);             // null: not a guild's team
u32  MsCliGetTeamRecordNumber(u32 team);
u32  MsCliGetTeamRank(u32 team);
u32  MsCliGetTeamRating(u32 team);
u32  MsCliGetTeamRegion(u32 team);

// Returns true if the mission's clock is running. The clock counts up, or down to 0 if it has a limit.
bool MsCliGetClockMs(u32* ms);

constexpr u32 MISSION_PROGRESS_COUNT = 32;
struct MissionProgress {
    u32 index = 0;
    const char16_t* label = nullptr;
    const char16_t* tooltip = nullptr;                      // or null
    u32 style = 0;
    f32 speed = 0, fraction = 0;                            // the speed is in fractions per second
    u32 color1 = 0, color2 = 0;
};
bool MsCliGetProgress(u32 index, MissionProgress* progress);

constexpr u32 MISSION_TIMERS = 6;
u32  MsCliGetTimer(u32 index);                              // ms; 0 if it isn't running
