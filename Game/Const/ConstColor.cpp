/*
 * Turns compact colour codes into ColorTransform values, and looks up team colours, dyes, and
 * palettes for skin and hair. An item's colour is either a packed word of five small numbers or,
 * if the item is flagged as dyed, up to four dyes. Several dyes are mixed in RGB and converted
 * back to DyeBytes, so that single and mixed dyes share the last conversion. The dye table and the
 * palettes are built on first use and then kept, which is why functions can return references and
 * spans into them.
 */
#include "Game/Const/ConstColor.h"

#include "Base/rtl/Dye.h"
#include "Game/Const/ConstItem.h"

#include <vector>

namespace {

constexpr u32 TEAM_COUNT = 7;

// Color32 starts with blue, so the arguments are reordered here. Listing red first in a Color32
// directly would swap red and blue.
constexpr Color32 Rgb(u8 red, u8 green, u8 blue) { return {blue, green, red, 255}; }

u32 GetTeamIndex(u32 team) {
    ASSERT(team > 0);
    // Teams are counted from 1, and all from 7 upwards share the last entry: team 3 has index 2,
    // team 12 has index 6.
    return std::min(team, TEAM_COUNT) - 1;
}

// Clamps before narrowing, because a cast alone would turn 256 into 0 and -1 into 255.
u8 ToByte(f32 value) { return u8(std::clamp(MathRoundI(value), 0, 255)); }

constexpr u32 ANY = ~0u;
struct Palette {
    u32 campaign, sex, profession;
    std::vector<DyeBytes> colors;
};
// Returns the first row that matches, so in the data a row for a specific profession has to stand
// before one with ANY that also fits. The span points into `palettes`, which must outlive it. It
// is empty if nothing matches, and the campaign then counts as having no such options.
std::span<const DyeBytes> FindPalette(const std::vector<Palette>& palettes, u32 campaign, u32 sex, u32 profession) {
    const auto matches = [](u32 expected, u32 value) { return expected == ANY || expected == value; };
    for (const Palette& palette : palettes) {
        if (matches(palette.campaign, campaign) && matches(palette.sex, sex) && matches(palette.profession, profession))
            return palette.colors;
    }
    return {};
}

}  // namespace

ColorTransform ConstColorFromDyeBytes(const DyeBytes& dye) {
    const auto& [brightness, contrast, hue, saturation, lightness] = dye.bytes;
    // The bytes 128, 64, 0, 64, 128 give {0, 1, 0, 1, 1}. Hue is an angle in radians, where 64 is
    // a quarter turn.
    return {(f32(brightness) - 128) / 255, f32(contrast) / 64, PI * f32(hue) / 128, f32(saturation) / 64,
            f32(lightness) / 128};
}

Color32 ConstColorDyeBytesToRgb(const DyeBytes& dye) {
    const auto& [brightness, contrast, hue, saturation, lightness] = dye.bytes;
    const ColorRgb color =
        ColorHslToRgb({f32(hue) / 255, std::min(1.0f, f32(saturation) / 64), f32(lightness) / 510 + 0.25f});
    return Rgb(ToByte(color.red * 255), ToByte(color.green * 255), ToByte(color.blue * 255));
}

Color32 ConstColorGetTeamColor(u32 team) {
    static constexpr Color32 colors[TEAM_COUNT] = {Rgb(0, 0, 255),   Rgb(255, 0, 0),   Rgb(255, 255, 0),
                                                   Rgb(0, 255, 255), Rgb(255, 0, 255), Rgb(0, 255, 0),
                                                   Rgb(96, 96, 96)};
    return colors[GetTeamIndex(team)];
}

Color32 ConstColorGetTeamColorAlt(u32 team) {
    static constexpr Color32 colors[TEAM_COUNT] = {Rgb(153, 204, 255), Rgb(255, 153, 153), Rgb(255, 255, 153),
                                                   Rgb(153, 255, 255), Rgb(255, 153, 255), Rgb(153, 255, 153),
                                                   Rgb(204, 204, 204)};
    return colors[GetTeamIndex(team)];
}

// The names have consecutive text ids, from 2174 for team 1 to 2180 for team 7 and above.
u32 ConstColorGetTeamName(u32 team) { return 2174 + GetTeamIndex(team); }

ColorTransform ConstColorGetTeamTint(u32 team) {
    static constexpr ColorTransform tints[TEAM_COUNT] = {
        {0, 1, 3.89f, 0.59f, 1},    {0, 1, 0, 1.01f, 1},     {0, 1, 1.05f, 1.18f, 1.08f}, {0, 1, 3.0f, 0.73f, 1},
        {0, 1, 4.68f, 0.66f, 1.09f}, {0, 1, 1.89f, 0.73f, 1}, {0, 1, 0, 0, 1},
    };
    return tints[GetTeamIndex(team)];
}

u32 ConstColorPackTabard(TabardColor tabard) {
    ASSERT(tabard.color < 16 && tabard.shade < 16);
    // The colour is in the high four bits: colour 3 with shade 10 is 0x3A, which
    // ConstColorUnpackTabard splits again.
    return tabard.color << 4 | tabard.shade;
}

TabardColor ConstColorUnpackTabard(u32 byte) {
    ASSERT(byte < 256);
    return {byte >> 4, byte & 15};
}

// Returns how a cape's colour changes its texture. The shade only changes the brightness.
ColorTransform ConstColorTabardTransform(TabardColor tabard) {
    // {darkest shade, brightest shade, {brightness (depends on the shade), contrast, hue, saturation, lightness}}
    static constexpr struct { f32 darkest, brightest; ColorTransform transform; } rows[16] = {
        {-0.4f, 0.4f, {0, 1, 0, 1, 1}},           {-0.1f, 0.3f, {0, 1, 0.6f, 1, 1}},
        {-0.15f, 0.3f, {0, 1, 0.73f, 0.8f, 0.7f}}, {-0.1f, 0.7f, {0, 1, 0.96f, 1, 0.5f}},
        {-1, 0.1f, {0, 1, 1.41f, 1, 0.2f}},       {-0.1f, 0.3f, {0, 1, 1.8f, 0.6f, 1}},
        {0.1f, 0.5f, {0, 1, 0.9f, 1, 1}},         {-0.1f, 0.35f, {0, 1, 2.78f, 0.8f, 0.8f}},
        {-0.3f, 0.3f, {0, 1, 4.16f, 1, 1}},       {-0.5f, 0, {0, 1, 3.84f, 0.9f, 0.8f}},
        {-0.1f, 0.6f, {0, 1, 3.42f, 1, 1}},       {-0.3f, 0.3f, {0, 1, 5.32f, 0.8f, 0.4f}},
        {-0.1f, 0.5f, {0, 1, 4.83f, 0.8f, 0.69f}}, {-0.4f, 0.7f, {0, 1, 5.55f, 1, 0.15f}},
        {-0.05f, 0.5f, {0, 1, 5.9f, 0.8f, 0.6f}}, {-0.2f, 0.6f, {0, 1, 0, 0, 1}},
    };
    constexpr f32 shadeStep = 1 / 15.0f;            // from the darkest shade (0) to the brightest one (15)
    ASSERT(tabard.color < 16 && tabard.shade < 16);
    const auto& row = rows[tabard.color];
    ColorTransform transform = row.transform;
    // Replaces the 0 in the table. Colour 0 runs from -0.4 to 0.4, so shade 3 gives -0.4 + 0.8 * 3
    // / 15 = -0.24.
    transform.brightness = row.darkest + (row.brightest - row.darkest) * f32(tabard.shade) * shadeStep;
    return transform;
}

ColorTransform ConstColorTabardByteTransform(u32 byte) {
    return ConstColorTabardTransform(ConstColorUnpackTabard(byte));
}

// Unpacks five numbers of 2 or 5 bits, each of which covers its range evenly.
ColorTransform ConstColorFromPackedWord(u32 packed) {
    const auto unpack = [packed](u32 shift, u32 bits, f32 lowest, f32 highest) {
        const u32 maximum = (1u << bits) - 1;
        // Divides by the largest value, not by the number of values, so that `highest` is reached:
        // with 2 bits from 0.5 to 1.25, the values 0 to 3 give 0.5, 0.75, 1 and 1.25.
        return f32(packed >> shift & maximum) * (highest - lowest) / f32(maximum) + lowest;
    };
    // The fields fill the low 16 bits without gaps; higher bits are ignored.
    return {unpack(14, 2, -0.25f, 0), unpack(12, 2, 0.5f, 1.25f), unpack(7, 5, 0, TURN), unpack(2, 5, 0, 2.214f),
            unpack(0, 2, 1, 1.3f)};
}

bool ConstColorIsDefault(u32 color, u32 itemFlags) {
    // ConstColorFromPackedWord turns this into brightness 0, contrast 1, hue 0, saturation 14 *
    // 2.214 / 31, which is almost exactly 1, and lightness 1.
    constexpr u32 unchanged = 0xE038;
    return color == (itemFlags & ITEM_IS_DYED ? 0 : unchanged);
}

ColorTransform ConstItemColorTransform(u32 color, u32 itemFlags, u32 material) {
    // The flag decides how the same number is read, so `color` must never be interpreted without
    // the item's flags. The material only matters for dyes.
    return itemFlags & ITEM_IS_DYED ? ConstItemColorDyeTransform(color, material) : ConstColorFromPackedWord(color);
}

const DyeBytes& ConstItemGetDyeColor(u32 material, u32 dye) {
    static constexpr struct { u32 material, dye; DyeBytes color; } rows[] = {
#include "Game/Const/Data/DyeColors.txt"
    };
    struct Table { DyeBytes colors[DYE_MATERIALS][DYE_COLORS]; };
    // Sorts the rows into a grid once, on the first call, so that a lookup is a plain index. If
    // two rows have the same material and dye, the last one counts.
    static const Table table = [] {
        Table table;
        for (const auto& row : rows)
            table.colors[row.material][row.dye] = row.color;
        return table;
    }();
    ASSERT(material < DYE_MATERIALS && dye < DYE_COLORS);
    return table.colors[material][dye];
}

// Unpacks up to four dyes of 4 bits each, and returns those that are valid.
static std::vector<u32> UnpackDyes(u32 packed) {
    std::vector<u32> dyes;
    for (u32 shift = 0; shift < 16; shift += 4) {
        const u32 dye = packed >> shift & 15;
        // Empty and invalid slots are left out so that they don't take part in the average. If
        // both dyes are valid, 0x52 gives 2 and then 5, as the lowest slot comes first.
        if (dye > 0 && dye < DYE_COLORS)
            dyes.push_back(dye);
    }
    return dyes;
}

// Averages the dyes' RGB colours and converts the result back to a dye, with slightly more contrast and saturation.
static DyeBytes MixDyes(std::span<const u32> dyes, u32 material) {
    enum : size_t { BRIGHTNESS, CONTRAST };                 // in DyeBytes
    std::vector<DyeColor> colors;
    // These two are averaged as bytes because the RGB colours don't contain them. `dyes` must not
    // be empty, since the averages divide by the count.
    u32 brightnessSum = 0, contrastSum = 0;
    for (u32 dye : dyes) {
        const DyeBytes& dyeBytes = ConstItemGetDyeColor(material, dye);
        const Color32 color = ConstColorDyeBytesToRgb(dyeBytes);
        colors.push_back({color.r, color.g, color.b});
        brightnessSum += dyeBytes.bytes[BRIGHTNESS];
        contrastSum += dyeBytes.bytes[CONTRAST];
    }
    const DyeColor mixed = DyeMixColors(colors);
    const ColorHsl hsl = ColorRgbToHsl({f32(mixed.red) / 255, f32(mixed.green) / 255, f32(mixed.blue) / 255});
    const f32 count = f32(colors.size());

    constexpr f32 extraContrast = 10, extraSaturation = 0.1f;
    // A quarter of 255. It rounds to 64, which ConstColorFromDyeBytes reads as a factor of 1. A
    // mixed saturation of 0.5 becomes 0.6 * 63.75, stored as 38.
    constexpr f32 fullSaturation = 63.75f;                  // the byte for a saturation of 1
    const u8 brightness = ToByte(f32(brightnessSum) / count);
    const u8 contrast = ToByte(extraContrast + f32(contrastSum) / count);
    const u8 hue = ToByte(hsl.hue * 255);
    const u8 saturation = ToByte((hsl.saturation + extraSaturation) * fullSaturation);
    const u8 lightness = ToByte(hsl.lightness * 255);
    return {{brightness, contrast, hue, saturation, lightness}};
}

// Returns the colour of an item with up to four dyes, which are packed with 4 bits each.
ColorTransform ConstItemColorDyeTransform(u32 packedDyes, u32 material) {
    constexpr u32 defaultMaterial = 1;
    // Replaces an unknown material before the lookup, where it would fail the assertion.
    if (material >= DYE_MATERIALS)
        material = defaultMaterial;
    // One dye in the lowest slot keeps its exact values from the table; MixDyes would add contrast
    // and saturation.
    const bool isSingleDye = packedDyes > 0 && packedDyes < DYE_COLORS;
    if (isSingleDye)
        return ConstColorFromDyeBytes(ConstItemGetDyeColor(material, packedDyes));
    const std::vector<u32> dyes = UnpackDyes(packedDyes);
    // Reached for 0 and for numbers without a valid dye. It also keeps the empty list away from
    // MixDyes.
    if (dyes.empty())
        return {};
    return ConstColorFromDyeBytes(MixDyes(dyes, material));
}

u32 ConstItemColorCreationDye(u32 index) {
    static constexpr u32 dyes[] = {9, 2, 3, 4, 5, 6, 7, 8};
    // Index 0 is dye 9, and 1 to 7 are dyes 2 to 8. Higher indices give 0, which isn't a valid
    // dye.
    return index < std::size(dyes) ? dyes[index] : 0;
}

ColorTransform ConstColorGadgetAdjust(u32 hue, u32 saturation, u32 lightness) {
    // Only the low byte of each argument counts, as a signed percentage. A negative hue is moved
    // up by a full turn: 0xF6 is -10 and becomes 90, or 0.9 of a turn. The other two are offsets
    // from a factor of 1, so 0xEC, which is -20, gives 0.8.
    const s32 huePercent = s8(hue) + (s8(hue) < 0 ? 100 : 0);
    return {0, 1, f32(huePercent) * TURN / 100, 1 + f32(s8(saturation)) / 100, 1 + f32(s8(lightness)) / 100};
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

// Bit 0 is set if randomly generated characters can have the colour. It is always set, because no colour is rare yet.
u32 ConstColorSkinGetValue(u32 color) {
    ASSERT(color < SKIN_COLORS);
    return 1;
}
u32 ConstColorHairGetValue(u32 color) {
    ASSERT(color < HAIR_COLORS);
    return 1;
}
