#pragma once
#include "Base/rtl/Types.h"

// Lasting effects of skills: those on an agent, and those that it maintains on others. A buff has an id of its own
// among those of its agent.

struct TargetBuff {
    u32 skill;
    u32 value;
    u32 id;
    u32 source;                                             // who maintains it; 0: it ends by itself
    f32 seconds;                                            // it lasts, from its start on
    u32 startMs;                                            // of TimeGetMs
};
struct SourceBuff {
    u32 skill;
    u32 value;
    u32 id;
    u32 target;
};
const TargetBuff* CharCliBuffNextTarget(u32 agent, u32& cursor);    // null behind the last
const SourceBuff* CharCliBuffNextSource(u32 agent, u32& cursor);
