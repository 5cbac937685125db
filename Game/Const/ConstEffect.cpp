/*
 * Turns the number of an effect, aura, quest marker, glow or weapon trail into its model files,
 * colour or parameters. Each lookup is independent and indexes its own table, which lasts until
 * the program ends, so returned references stay valid.
 */
#include "Game/Const/ConstEffect.h"

#include "Game/Const/ConstTable.h"

#include <iterator>

struct ModelFile { u32 file = 0; };

u32 ConstEffectGet(u32 effect) {
    static const ConstTable<ModelFile, EFFECT_COUNT> effects{
#include "Game/Const/Data/Effects.txt"
    };
    return effects[effect].file;
}

// AURA_NONE equals AURA_COUNT and so is no index of this table; callers have to handle it before
// the call.
u32 ConstAuraGet(u32 aura) {
    static const ConstTable<ModelFile, AURA_COUNT> auras{
#include "Game/Const/Data/Auras.txt"
    };
    return auras[aura].file;
}

const NpcBang& ConstNpcBangGet(u32 marker) {
    static const ConstTable<NpcBang, 8> markers{
#include "Game/Const/Data/NpcBangs.txt"
    };
    return markers[marker];
}

Color32 ConstGlowGet(u32 glow) {
    static constexpr u32 colors[] = {0x005E94, 0x409400, 0xC00000, 0x008000, 0x800080, 0x0000C0,
                                     0xE987A7, 0xC8C800, 0x848EB5, 0x8CF7F7, 0x606000};
    ASSERT(glow < std::size(colors));
    // The table holds only red, green and blue. The OR makes the colour opaque: 0x005E94 becomes
    // 0xFF005E94.
    return Color32::FromArgb(0xFF000000 | colors[glow]);
}

// Entry 0 is all zeros: no segments, no duration and no alpha.
const Streak& ConstStreakGet(u32 streak) {
    // Segments, seconds, texture file, hue, saturation, brightness, alpha
    static constexpr Streak streaks[] = {
        {},
        {128, 0.1f, 0, 0, -100, 100, 32},
        {128, 0.1f, 0, 0, -100, 100, 64},
        {128, 0.3f, 0, 19, 0, -10, 128},
        {128, 0.3f, 0, 6, 50, 10, 128},
        {128, 0.2f, 9192, 35, 10, 30, 192},
        {128, 0.2f, 9192, 0, 0, 0, 192},
        {128, 0.2f, 85014, 91, 4, -7, 192},
        {128, 0.2f, 85014, 39, 98, 0, 192},
        {128, 1.5f, 9192, -120, -120, -120, 200},
        {128, 0.5f, 0, 46, 20, 125, 100},
        {128, 1.0f, 9192, -2, 120, 120, 128},
    };
    ASSERT(streak < std::size(streaks));
    return streaks[streak];
}
