#pragma once
#include "Base/rtl/Math.h"

// Models and colours of effects around agents. Files are archive numbers; 0 means none.

constexpr u32 EFFECT_COUNT = 2077, AURA_COUNT = 44, AURA_NONE = AURA_COUNT;
u32 ConstEffectGet(u32 effect);                     // model file, like the aura's
u32 ConstAuraGet(u32 aura);

struct NpcBang { u32 files[3]; };                   // the marker over characters with a quest, in three styles
const NpcBang& ConstNpcBangGet(u32 marker);         // 0 to 7
Color32 ConstGlowGet(u32 glow);                     // 0 to 10

struct Streak {                                     // the trail of a weapon
    u32 segments;
    f32 seconds;
    u32 textureFile;
    s8  hue, saturation, brightness;
    u8  alpha;
};
const Streak& ConstStreakGet(u32 streak);           // 0 to 11
