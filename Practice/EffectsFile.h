#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// The file that says what effects do to models, with one colour for each.
struct EffectGlow {
    u32 effect;                                   // ascending
    u32 color;                                    // 0xRRGGBB, added to what is there
    bool isTinted = false;                        // in the model's own tint, of which the colour is the strength
};
// A material file with one texture, and the one that takes its place while there is any effect
struct EffectMaterial { u32 file, changed; };     // ascending
std::vector<u8> EffectsWrite(const std::vector<EffectGlow>& glows, const std::vector<EffectMaterial>& materials = {});
