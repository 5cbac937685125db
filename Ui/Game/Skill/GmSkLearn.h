#pragma once
#include "Engine/Frame/Frame.h"

// Dialogs in which the character gains a skill. Each destroys itself when the player has chosen.

// One of the account's skills from a tome. Create parameter: an SkTomeParams.
intptr_t GmSkTomeProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct SkTomeParams {
    u32  item;
    u32  profession;
    bool isElite;
};

// Where on the bar a new skill goes. Create parameter: the NpcSkillMsg of UI_MSG_NPC_SKILL.
intptr_t GmSkPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// One of the skills of defeated enemies. Create parameter: the SkillCaptureMsg of UI_MSG_SKILL_CAPTURE.
intptr_t GmSkCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b);
