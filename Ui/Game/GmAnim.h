#pragma once
#include "Engine/Frame/Frame.h"

// For developers: what the agents that report it are playing. It is hidden while there are none.
intptr_t GmAnimProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                    // its parent passes these events on, as the messages below them
    UI_MSG_ANIMATION_REPORT = 0x10000015, UI_MSG_ANIMATION_REPORTS_END = 0x10000016,
    GM_ANIM_REPORT = 64,                        // a: AnimationReport
    GM_ANIM_END = 65,                           // a: the agent
};
struct AnimationReport {
    u32 agent;
    const char16_t *name, *sequence, *animation;            // coded
};
