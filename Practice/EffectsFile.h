#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// How an effect changes the colour of models.
struct EffectGlow {
    u32 effect;                                   // ascending
    u32 color;                                    // 0xRRGGBB, added to the model's colour
    bool isTinted = false;                        // whether `color` is the strength of the model's own tint instead
};
// A material file with one texture, and the material file that replaces it during any effect.
struct EffectMaterial { u32 file, replacement; };
// Writes the file that describes what effects do to models. Both lists are in ascending order.
std::vector<u8> EffectsWrite(const std::vector<EffectGlow>& glows, const std::vector<EffectMaterial>& materials = {});
