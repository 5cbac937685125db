#include "Game/Const/ConstColor.h"

#include "Base/rtl/Dye.h"
#include "Game/Const/ConstItem.h"

#include <vector>

namespace {

constexpr u32 TEAMS = 7;

constexpr Color32 Rgb(u8 red, u8 green, u8 blue) { return {blue, green, red, 255}; }

u32 TeamIndex(u32 team) {
    ASSERT(team > 0);
    return std::min(team, TEAMS) - 1;
}

u8 ToByte(f32 value) { return u8(std::clamp(MathRoundI(value), 0, 255)); }

constexpr u32 ANY = ~0u;
struct Palette {
    u32 campaign, sex, profession;
    std::vector<DyeBytes> colors;
};
std::span<const DyeBytes> FindPalette(const std::vector<Palette>& palettes, u32 campaign, u32 sex, u32 profession) {
    const auto matches = [](u32 wanted, u32 value) { return wanted == ANY || wanted == value; };
    for (const Palette& palette : palettes) {
        if (matches(palette.campaign, campaign) && matches(palette.sex, sex) && matches(palette.profession, profession))
            return palette.colors;
    }
    return {};
}

}  // namespace

ColorTransform ConstColorFromDyeBytes(const DyeBytes& dye) {
    const auto& b = dye.bytes;
    return {(f32(b[0]) - 128) / 255, f32(b[1]) / 64, PI * f32(b[2]) / 128, f32(b[3]) / 64, f32(b[4]) / 128};
}

Color32 ConstColorDyeBytesToRgb(const DyeBytes& dye) {
    const auto& b = dye.bytes;
    const ColorRgb color = ColorHslToRgb({f32(b[2]) / 255, std::min(1.0f, f32(b[3]) / 64), f32(b[4]) / 510 + 0.25f});
    return Rgb(ToByte(color.red * 255), ToByte(color.green * 255), ToByte(color.blue * 255));
}

Color32 ConstColorGetTeamColor(u32 team) {
    static constexpr Color32 colors[TEAMS] = {Rgb(0, 0, 255),   Rgb(255, 0, 0), Rgb(255, 255, 0), Rgb(0, 255, 255),
                                              Rgb(255, 0, 255), Rgb(0, 255, 0), Rgb(96, 96, 96)};
    return colors[TeamIndex(team)];
}

Color32 ConstColorGetTeamColorAlt(u32 team) {
    static constexpr Color32 colors[TEAMS] = {Rgb(153, 204, 255), Rgb(255, 153, 153), Rgb(255, 255, 153),
                                              Rgb(153, 255, 255), Rgb(255, 153, 255), Rgb(153, 255, 153),
                                              Rgb(204, 204, 204)};
    return colors[TeamIndex(team)];
}

u32 ConstColorGetTeamName(u32 team) { return 2174 + TeamIndex(team); }

ColorTransform ConstColorGetTeamTint(u32 team) {
    static constexpr ColorTransform tints[TEAMS] = {
        {0, 1, 3.89f, 0.59f, 1},    {0, 1, 0, 1.01f, 1},     {0, 1, 1.05f, 1.18f, 1.08f}, {0, 1, 3.0f, 0.73f, 1},
        {0, 1, 4.68f, 0.66f, 1.09f}, {0, 1, 1.89f, 0.73f, 1}, {0, 1, 0, 0, 1},
    };
    return tints[TeamIndex(team)];
}

u32 ConstColorPackTabard(TabardColor color) {
    ASSERT(color.color < 16 && color.shade < 16);
    return color.color << 4 | color.shade;
}

TabardColor ConstColorUnpackTabard(u32 byte) {
    ASSERT(byte < 256);
    return {byte >> 4, byte & 15};
}

ColorTransform ConstColorTabardTransform(TabardColor color) {
    static constexpr struct { f32 darkest, brightest; ColorTransform rest; } rows[16] = {
        {-0.4f, 0.4f, {0, 1, 0, 1, 1}},           {-0.1f, 0.3f, {0, 1, 0.6f, 1, 1}},
        {-0.15f, 0.3f, {0, 1, 0.73f, 0.8f, 0.7f}}, {-0.1f, 0.7f, {0, 1, 0.96f, 1, 0.5f}},
        {-1, 0.1f, {0, 1, 1.41f, 1, 0.2f}},       {-0.1f, 0.3f, {0, 1, 1.8f, 0.6f, 1}},
        {0.1f, 0.5f, {0, 1, 0.9f, 1, 1}},         {-0.1f, 0.35f, {0, 1, 2.78f, 0.8f, 0.8f}},
        {-0.3f, 0.3f, {0, 1, 4.16f, 1, 1}},       {-0.5f, 0, {0, 1, 3.84f, 0.9f, 0.8f}},
        {-0.1f, 0.6f, {0, 1, 3.42f, 1, 1}},       {-0.3f, 0.3f, {0, 1, 5.32f, 0.8f, 0.4f}},
        {-0.1f, 0.5f, {0, 1, 4.83f, 0.8f, 0.69f}}, {-0.4f, 0.7f, {0, 1, 5.55f, 1, 0.15f}},
        {-0.05f, 0.5f, {0, 1, 5.9f, 0.8f, 0.6f}}, {-0.2f, 0.6f, {0, 1, 0, 0, 1}},
    };
    ASSERT(color.color < 16 && color.shade < 16);
    const auto& row = rows[color.color];
    ColorTransform transform = row.rest;
    transform.brightness = row.darkest + (row.brightest - row.darkest) * f32(color.shade) * 0.06666667f;
    return transform;
}

ColorTransform ConstColorTabardByteTransform(u32 byte) {
    return ConstColorTabardTransform(ConstColorUnpackTabard(byte));
}

// Five numbers of 2 or 5 bits, each spread over its range.
ColorTransform ConstColorFromPackedWord(u32 word) {
    const auto take = [word](u32 shift, u32 bits, f32 low, f32 high) {
        const u32 most = (1u << bits) - 1;
        return f32(word >> shift & most) * (high - low) / f32(most) + low;
    };
    return {take(14, 2, -0.25f, 0), take(12, 2, 0.5f, 1.25f), take(7, 5, 0, TURN), take(2, 5, 0, 2.214f),
            take(0, 2, 1, 1.3f)};
}

bool ConstColorIsDefault(u32 word, u32 itemFlags) {
    constexpr u32 noTransform = 0xE038;
    return word == (itemFlags & ITEM_IS_DYED ? 0 : noTransform);
}

ColorTransform ConstItemColorTransform(u32 word, u32 itemFlags, u32 material) {
    return itemFlags & ITEM_IS_DYED ? ConstItemColorDyeTransform(word, material) : ConstColorFromPackedWord(word);
}

const DyeBytes& ConstItemGetDyeColor(u32 material, u32 dye) {
    struct Row { u32 material, dye; DyeBytes color; };
    struct Table { DyeBytes colors[DYE_MATERIALS][DYE_COLORS]; };
    static const Table table = [] {
        Table table;
        for (const Row& row : std::initializer_list<Row>{
#include "Game/Const/Data/DyeColors.txt"
             })
            table.colors[row.material][row.dye] = row.color;
        return table;
    }();
    ASSERT(material < DYE_MATERIALS && dye < DYE_COLORS);
    return table.colors[material][dye];
}

// Several dyes are mixed as they look on their own, and the mixture becomes a dye again.
ColorTransform ConstItemColorDyeTransform(u32 dyes, u32 material) {
    if (material >= DYE_MATERIALS)
        material = 1;
    if (dyes > 0 && dyes < DYE_COLORS)
        return ConstColorFromDyeBytes(ConstItemGetDyeColor(material, dyes));

    std::vector<DyeColor> colors;
    u32 brightness = 0, contrast = 0;
    for (u32 shift = 0; shift < 16; shift += 4) {
        const u32 dye = dyes >> shift & 15;
        if (dye == 0 || dye >= DYE_COLORS)
            continue;
        const DyeBytes& bytes = ConstItemGetDyeColor(material, dye);
        const Color32 color = ConstColorDyeBytesToRgb(bytes);
        colors.push_back({color.r, color.g, color.b});
        brightness += bytes.bytes[0];
        contrast += bytes.bytes[1];
    }
    if (colors.empty())
        return {};
    const DyeColor mixed = DyeMixColors(colors);
    const ColorHsl hsl = ColorRgbToHsl({f32(mixed.red) / 255, f32(mixed.green) / 255, f32(mixed.blue) / 255});
    const f32 count = f32(colors.size());
    return ConstColorFromDyeBytes({{ToByte(f32(brightness) / count), ToByte(10 + f32(contrast) / count),
                                    ToByte(hsl.hue * 255), ToByte((hsl.saturation + 0.1f) * 63.75f),
                                    ToByte(hsl.lightness * 255)}});
}

u32 ConstItemColorCreationDye(u32 index) {
    static constexpr u32 dyes[] = {9, 2, 3, 4, 5, 6, 7, 8};
    return index < std::size(dyes) ? dyes[index] : 0;
}

ColorTransform ConstColorGadgetAdjust(u32 hue, u32 a, u32 b) {
    const s32 turn = s8(hue) + (s8(hue) < 0 ? 100 : 0);
    return {0, 1, f32(turn) * TURN / 100, 1 + f32(s8(a)) / 100, 1 + f32(s8(b)) / 100};
}

std::span<const DyeBytes> ConstColorSkinGetPalette(u32 campaign, u32 sex, u32 profession) {
    static const std::vector<Palette> palettes = {
#include "Game/Const/Data/SkinColors.txt"
    };
    return FindPalette(palettes, campaign, sex, profession);
}

std::span<const DyeBytes> ConstColorHairGetPalette(u32 campaign, u32 sex, u32 profession) {
    static const std::vector<Palette> palettes = {
#include "Game/Const/Data/HairColors.txt"
    };
    return FindPalette(palettes, campaign, sex, profession);
}

// Which colours are rare is still open: any of them may come up.
u32 ConstColorSkinGetValue(u32 color) {
    ASSERT(color < SKIN_COLORS);
    return 1;
}
u32 ConstColorHairGetValue(u32 color) {
    ASSERT(color < HAIR_COLORS);
    return 1;
}
