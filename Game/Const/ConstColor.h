#pragma once
#include "Base/rtl/Math.h"

#include <span>

// Colours of teams, capes, skin, hair and dyes. A ColorTransform tints a texture by changing its existing colours.

struct ColorTransform {
    f32 brightness = 0;                             // added
    f32 contrast = 1;
    f32 hue = 0;                                    // rotation in radians
    f32 saturation = 1;
    f32 lightness = 1;
    bool operator==(const ColorTransform&) const = default;
};

// A transform in five bytes, as stored in tables. For the hue, 256 would be a full rotation.
struct DyeBytes {
    u8 bytes[5] = {128, 64, 0, 64, 128};
};
ColorTransform ConstColorFromDyeBytes(const DyeBytes& dye);
Color32 ConstColorDyeBytesToRgb(const DyeBytes& dye);           // for display without a texture

// Teams 1 to 7; higher numbers count as 7.
Color32 ConstColorGetTeamColor(u32 team);
Color32 ConstColorGetTeamColorAlt(u32 team);                    // lighter
u32 ConstColorGetTeamName(u32 team);                            // text id
ColorTransform ConstColorGetTeamTint(u32 team);

// Colours of capes: 16 colours with 16 shades each, packed into a byte.
struct TabardColor { u32 color, shade; };
u32 ConstColorPackTabard(TabardColor tabard);
TabardColor ConstColorUnpackTabard(u32 byte);
ColorTransform ConstColorTabardTransform(TabardColor tabard);
ColorTransform ConstColorTabardByteTransform(u32 byte);

// The colour of an item. If this bit is set in the item's flags, the item is dyed: `color` contains up to four dyes
// with 4 bits each, and the result depends on the material. Otherwise, it contains a packed transform.
constexpr u32 ITEM_IS_DYED = 0x20000000;
bool ConstColorIsDefault(u32 color, u32 itemFlags);
ColorTransform ConstItemColorTransform(u32 color, u32 itemFlags, u32 material);
ColorTransform ConstItemColorDyeTransform(u32 dyes, u32 material);
ColorTransform ConstColorFromPackedWord(u32 packed);
u32 ConstItemColorCreationDye(u32 index);                       // offered to new characters; 0 after the last
const DyeBytes& ConstItemGetDyeColor(u32 material, u32 dye);

// Returns the colour adjustment of a gadget. The arguments are signed percentages in a byte, as sent by the server.
ColorTransform ConstColorGadgetAdjust(u32 hue, u32 saturation, u32 lightness);

// The skin and hair colours for new characters. GetPalette returns the colours of a campaign. GetValue takes the number
// of a colour in packed appearances; bit 0 of the result is set if randomly generated characters can have the colour.
constexpr u32 SKIN_COLORS = 161, HAIR_COLORS = 243;
std::span<const DyeBytes> ConstColorSkinGetPalette(u32 campaign, u32 sex, u32 profession);
std::span<const DyeBytes> ConstColorHairGetPalette(u32 campaign, u32 sex, u32 profession);
u32 ConstColorSkinGetValue(u32 color);
u32 ConstColorHairGetValue(u32 color);
