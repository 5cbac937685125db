#pragma once
#include "Engine/Frame/Frame.h"

// The icons of GmEffect.h. Each follows the character client by itself and tells when it has nothing left to show.
// Create parameter: an EffectIconParams. Style: EFFECTS_SMALL_POP.

struct EffectIconParams {
    u32 agent;
    u32 id = 0;                                     // the skill of an effect, the buff that is maintained
};
intptr_t GmEffectSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // all effects of one skill
intptr_t GmEffectUpkeepProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmEffectValueProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmEffectMoraleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmEffectProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // enemies that are defeated

enum : u32 {
    EFFECT_ICON_POP = 64,
    EFFECT_ICON_ADD = 66,                           // a: TargetBuff, to that of a skill
};
enum : u32 { EFFECT_ICON_NOTIFY_CHANGED = 6, EFFECT_ICON_NOTIFY_GONE = 7 };

constexpr u32 EFFECT_SKILL_OF_PROGRESS = 1912;
bool GmEffectHasMorale(u32 agent);                  // other than the usual
