#pragma once
#include "Base/rtl/Types.h"

// Lasting effects of skills: those that affect an agent, and those that an agent maintains on others. The id of a buff
// is unique for its agent.

struct TargetBuff {
    u32 skill;
    u32 value;
    u32 id;
    u32 source;                                             // the agent that maintains it; 0: it ends after `seconds`
    f32 seconds;                                            // total duration
    u32 startMs;                                            // as of TimeGetMs
};
struct SourceBuff {
    u32 skill;
    u32 value;
    u32 id;
    u32 target;
};
const TargetBuff* CharCliBuffNextTarget(u32 agent, u32& cursor);    // null after the last
const SourceBuff* CharCliBuffNextSource(u32 agent, u32& cursor);
