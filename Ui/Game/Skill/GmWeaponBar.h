#pragma once
#include "Engine/Frame/Frame.h"

// The character's weapon sets. The player chooses which of the four are visible.
intptr_t GmWeaponBarProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    WEAPON_BAR_SWITCH = 64,                         // a: set
    WEAPON_BAR_CYCLE = 65,                          // a: bool, forward
};
