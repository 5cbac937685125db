#pragma once
#include "Engine/Frame/Frame.h"

// Dialogs in which the character gains a skill. Each destroys itself when the player has decided.

// The player learns one of the account's skills from a tome. Create parameter: SkTomeParams.
intptr_t GmSkTomeProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct SkTomeParams {
    u32  item;
    u32  profession;
    bool isElite;
};

// The player chooses the slot on the skill bar for a new skill. Create parameter: the NpcSkillMsg of UI_MSG_NPC_SKILL.
intptr_t GmSkPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The player captures a skill of a defeated enemy. Create parameter: the SkillCaptureMsg of UI_MSG_SKILL_CAPTURE.
intptr_t GmSkCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b);
