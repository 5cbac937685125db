#pragma once
#include "Engine/Frame/Frame.h"

// Shows what the account or the character has unlocked, and posts it in the chat. A child of a UiFrameQueue. Create
// parameter: GmUnlock.
intptr_t GmUnlockBlurbProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct GmUnlock {
    u32      event;                               // UI_MSG_HERO_UNLOCKED, ..._UPGRADE_..., ..._MAP_... or ..._SKILL_...
    FrameArg data;                                // the event's argument
};
