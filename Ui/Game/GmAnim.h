#pragma once
#include "Engine/Frame/FrEvent.h"

// For developers: lists the animations that agents report. Hidden while the list is empty.
intptr_t GmAnimProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct AnimationReport {
    u32 agent;
    const char16_t *name, *sequence, *animation;            // encoded strings
};
// The parent forwards these events as the messages below.
constexpr FrameEvent<AnimationReport> UI_MSG_ANIMATION_REPORT = 0x10000015;
constexpr FrameEvent<u32> UI_MSG_ANIMATION_REPORTS_END = 0x10000016;    // the agent
enum : u32 {
    GM_ANIM_REPORT = 64,                        // a: AnimationReport
    GM_ANIM_END = 65,                           // a: the agent
};
