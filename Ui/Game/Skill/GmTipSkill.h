#pragma once
#include "Engine/Frame/Frame.h"

// The tooltip of a skill. Its data: a SkillTip.
intptr_t GmTipSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum SkillTipHint : u32 { SKILL_TIP_NO_HINT, SKILL_TIP_HOW_TO_SUPPRESS, SKILL_TIP_HOW_TO_ALLOW };   // on a hero's bar
enum SkillTipMode : u32 { SKILL_TIP_OF_AGENT, SKILL_TIP_ALL_RANKS, SKILL_TIP_AT_RANK };
struct SkillTip {
    u32 skill = 0;
    u32 hint = SKILL_TIP_NO_HINT;
    u32 mode = SKILL_TIP_ALL_RANKS;
    u32 agent = 0;
    u32 rank = 0;
};
void GmTipSkillSet(HFrame frame, const SkillTip& tip);      // skill 0 takes the tooltip away
void GmTipSkillSetFor(HFrame frame, u32 skill, u32 agent);  // all ranks without an agent

// For all who show a description at an agent's rank: the events after which it may read otherwise.
bool GmSkChangesDescriptions(u32 message, FrameArg a, u32 agent);
