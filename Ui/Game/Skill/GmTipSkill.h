#pragma once
#include "Engine/Frame/Frame.h"

// The tooltip of a skill. Its data is a SkillTip.
intptr_t GmTipSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum SkillTipHint : u32 { SKILL_TIP_NO_HINT, SKILL_TIP_HOW_TO_SUPPRESS, SKILL_TIP_HOW_TO_ALLOW };   // for heroes
enum SkillTipMode : u32 { SKILL_TIP_AGENT_RANK, SKILL_TIP_ALL_RANKS, SKILL_TIP_GIVEN_RANK };
struct SkillTip {
    u32 skill = 0;
    u32 hint = SKILL_TIP_NO_HINT;
    u32 mode = SKILL_TIP_ALL_RANKS;
    u32 agent = 0;
    u32 rank = 0;
};
void GmTipSkillSet(HFrame frame, const SkillTip& tip);      // skill 0 removes the tooltip
void GmTipSkillSetFor(HFrame frame, u32 skill, u32 agent);  // agent 0: for all ranks
