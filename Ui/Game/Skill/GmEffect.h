#pragma once
#include "Engine/Frame/Frame.h"

// What lies on an agent, as icons: effects of skills, its morale, the count of defeated enemies.
intptr_t GmEffectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    EFFECTS_FIXED_SIZE = 0x400,
    EFFECTS_UPKEEP = 0x800,                         // instead: what the agent maintains on others
    EFFECTS_SMALL_POP = 0x1000,                     // new icons don't grow much beyond their place
};
enum : u32 {
    EFFECTS_SET_AGENT = 64,                         // a: agent
    EFFECTS_SET_ICON_SIZE = 65,                     // a: f32, the largest
};
