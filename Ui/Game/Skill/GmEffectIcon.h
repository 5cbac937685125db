#pragma once
#include "Engine/Frame/Frame.h"

// The icons of GmEffect.h. Each updates itself when the agent's state changes, and notifies the parent when it has
// nothing left to show. Create parameter: EffectIconParams. Style: EFFECTS_SMALL_POP.

struct EffectIconParams {
    u32 agent;
    u32 id = 0;                                     // a skill for GmEffectSkillProc, a buff for GmEffectUpkeepProc
};
intptr_t GmEffectSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // all effects of one skill
intptr_t GmEffectUpkeepProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmEffectValueProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmEffectMoraleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmEffectProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // number of defeated enemies

enum : u32 {
    EFFECT_ICON_POP = 64,                           // enlarges the icon for a moment
    EFFECT_ICON_ADD_BUFF = 66,                      // a: TargetBuff, for GmEffectSkillProc
};
enum : u32 { EFFECT_ICON_NOTIFY_CHANGED = 6, EFFECT_ICON_NOTIFY_EMPTY = 7 };

constexpr u32 EFFECT_PROGRESS_SKILL = 1912;
bool GmEffectHasMoraleChange(u32 agent);            // whether it isn't the usual morale
