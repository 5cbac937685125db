#pragma once
#include "Engine/Frame/Frame.h"

// Icons for what affects an agent: the effects of skills, its morale, the number of defeated enemies.
intptr_t GmEffectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    EFFECTS_FIXED_SIZE = 0x400,
    EFFECTS_UPKEEP = 0x800,                         // shows the effects that the agent maintains on others
    EFFECTS_SMALL_POP = 0x1000,                     // new icons are enlarged less when they appear
};
enum : u32 {
    EFFECTS_SET_AGENT = 64,                         // a: agent
    EFFECTS_SET_ICON_SIZE = 65,                     // a: f32, maximum size
};
