/*
 * Keeps the properties of the pixel formats in one table, on which the functions here are based.
 * Channel masks and pixel conversions use the same channel widths, which are added up from the
 * lowest bit to find the position of each channel. A conversion unpacks the pixel into 8-bit
 * channels, turns colour into grey or grey into colour if needed, and packs the channels for the
 * target.
 */
#include "Engine/Image/ImgFmt.h"

#include "Engine/Image/ImgPrec.h"

namespace {

struct FormatInfo {
    const char16_t* name;
    u32             flags;
    // For block formats this is the average: 4 bits mean 8 bytes for a block of 16 texels.
    u8              bitsPerPixel;
    u8              alphaBits;
    // A width of 0 means that the channel is missing and takes no space. So in AL 88, red, which
    // holds the luminance, starts at bit 0.
    u8              channelBits[4];  // blue, green, red, alpha, from the lowest bit up
};

constexpr u32 DIRECT = IMG_FMT_DIRECT | IMG_FMT_COLOR;
constexpr u32 ALPHA1 = IMG_FMT_ALPHA | IMG_FMT_ALPHA_1BIT;
constexpr u32 ALPHAN = IMG_FMT_ALPHA | IMG_FMT_ALPHA_NBIT;
constexpr u32 GREY = IMG_FMT_LUMINANCE | IMG_FMT_INTENSITY;
constexpr u32 BLOCK = IMG_FMT_BLOCK | IMG_FMT_COLOR;

// Indexed by ImgFormat, so the rows must follow the order of the enum. A forgotten row would still
// compile, but shift the rows after it and leave the last one zeroed.
constexpr FormatInfo FORMATS[IMG_FORMAT_COUNT] = {
    {u"ARGB 8888", DIRECT | ALPHAN, 32, 8, {8, 8, 8, 8}},
    {u"XRGB 8888", DIRECT, 32, 8, {8, 8, 8, 0}},
    {u"ARGB 4444", DIRECT | ALPHAN, 16, 4, {4, 4, 4, 4}},
    {u"ARGB 1555", DIRECT | ALPHA1, 16, 1, {5, 5, 5, 1}},
    {u"RGB 888", DIRECT, 24, 0, {8, 8, 8, 0}},
    {u"RGB 565", DIRECT, 16, 0, {5, 6, 5, 0}},
    {u"RGB 555", DIRECT, 16, 0, {5, 5, 5, 0}},
    {u"R 32F", IMG_FMT_INTENSITY, 32, 0, {0, 0, 32, 0}},
    {u"AL 88", GREY | ALPHAN, 16, 8, {0, 0, 8, 8}},
    {u"AL 44", GREY | ALPHAN, 8, 4, {0, 0, 4, 4}},
    {u"AL 8", GREY | ALPHAN, 8, 8, {0, 0, 8, 0}},  // the byte is both luminance and alpha
    {u"L 8", GREY, 8, 0, {0, 0, 8, 0}},
    {u"A 8", IMG_FMT_DIRECT | ALPHAN, 8, 8, {0, 0, 0, 8}},
    {u"P 8", IMG_FMT_PALETTE | IMG_FMT_COLOR | ALPHA1, 8, 1, {}},
    {u"VU 88", IMG_FMT_SIGNED, 16, 0, {}},
    {u"DXT1", BLOCK | ALPHA1, 4, 1, {}},
    {u"DXT2", BLOCK | ALPHAN, 8, 4, {}},
    {u"DXT3", BLOCK | ALPHAN, 8, 4, {}},
    {u"DXT4", BLOCK | ALPHAN, 8, 4, {}},
    {u"DXT5", BLOCK | ALPHAN, 8, 4, {}},
    {u"DXTA", IMG_FMT_BLOCK | ALPHAN, 4, 4, {}},
    {u"DXTL", BLOCK, 8, 0, {}},
    {u"DXTN", IMG_FMT_BLOCK | IMG_FMT_NORMAL, 8, 0, {}},
};

const FormatInfo& GetInfo(ImgFormat format) {
    // IMG_NONE equals IMG_FORMAT_COUNT, so the result of a failed search must not get here.
    ASSERT(format < IMG_FORMAT_COUNT);
    return FORMATS[format];
}

u32 Widen(u32 value, u32 bits) {
    switch (bits) {
    case 1: return value ? 255 : 0;
    case 4: return ImgPrecExpand4To8[value];
    case 5: return ImgPrecExpand5To8[value];
    case 6: return ImgPrecExpand6To8[value];
    default: return value;
    }
}

// `value` must be at most 255. A single bit is the highest of the eight: 127 becomes 0, and 128
// becomes 1.
u32 Narrow(u32 value, u32 bits) {
    switch (bits) {
    case 1: return value >> 7;
    case 4: return ImgPrecReduce8To4[value];
    case 5: return ImgPrecReduce8To5[value];
    case 6: return ImgPrecReduce8To6[value];
    default: return value;
    }
}

// The values of a pixel's channels, widened to 8 bits: blue, green, red, alpha.
struct Channels {
    u32 values[4];

    u32& Blue() { return values[0]; }
    u32& Green() { return values[1]; }
    u32& Red() { return values[2]; }
    u32& Alpha() { return values[3]; }
};

// Channels that the format doesn't have become 255.
Channels UnpackChannels(const FormatInfo& format, u32 pixel) {
    Channels channels;
    u32 shift = 0;
    for (u32 i = 0; i < 4; ++i) {
        const u32 bits = format.channelBits[i];
        // This shift needs a width below 32. The only 32-bit channel belongs to R 32F, which
        // ImgFmtConvertPixel doesn't accept.
        const u32 mask = (1u << bits) - 1;
        channels.values[i] = bits ? Widen(pixel >> shift & mask, bits) : 255;
        shift += bits;
    }
    return channels;
}

u32 PackChannels(const FormatInfo& format, const Channels& channels) {
    u32 pixel = 0;
    u32 shift = 0;
    for (u32 i = 0; i < 4; ++i) {
        const u32 bits = format.channelBits[i];
        // Bits without a channel stay 0, such as the upper byte of XRGB 8888.
        if (bits == 0)
            continue;
        pixel |= Narrow(channels.values[i], bits) << shift;
        shift += bits;
    }
    return pixel;
}

}  // namespace

u32 ImgFmtGetFlags(ImgFormat format) {
    return GetInfo(format).flags;
}

u32 ImgFmtGetBitsPerPixel(ImgFormat format) {
    return GetInfo(format).bitsPerPixel;
}

u32 ImgFmtGetAlphaBits(ImgFormat format) {
    return GetInfo(format).alphaBits;
}

ImgSize ImgFmtGetBlockSize(ImgFormat format) {
    return GetInfo(format).flags & IMG_FMT_BLOCK ? ImgSize{4, 4} : ImgSize{1, 1};
}

ImgMasks ImgFmtGetChannelMasks(ImgFormat format) {
    // The table doesn't describe these two: the byte of AL 8 is two channels at once, and VU 88 has no colours.
    if (format == IMG_AL_8)
        return {0, 0, 0xFF, 0xFF};
    if (format == IMG_VU_88)
        return {0, 0xFF00, 0xFF, 0};
    u32 masks[4];
    u32 shift = 0;
    // RGB 565 yields 0x1F, 0x7E0, 0xF800 and an alpha mask of 0. Palette and block formats yield
    // only zeros.
    for (u32 i = 0; i < 4; ++i) {
        const u32 bits = GetInfo(format).channelBits[i];
        const u64 mask = (u64(1) << bits) - 1;  // a channel can have 32 bits
        masks[i] = static_cast<u32>(mask << shift);
        shift += bits;
    }
    return {masks[0], masks[1], masks[2], masks[3]};
}

const char16_t* ImgFmtGetName(ImgFormat format) {
    return GetInfo(format).name;
}

ImgFormat ImgFmtFindByMasks(const ImgMasks& masks, bool isLuminance) {
    // The flag also excludes formats of neither kind. Without it, four empty masks would match P
    // 8.
    const u32 requiredFlag = isLuminance ? IMG_FMT_LUMINANCE : IMG_FMT_DIRECT;
    for (u32 i = 0; i < IMG_FORMAT_COUNT; ++i) {
        const ImgFormat format = static_cast<ImgFormat>(i);
        if ((FORMATS[i].flags & requiredFlag) && ImgFmtGetChannelMasks(format) == masks)
            return format;
    }
    return IMG_NONE;
}

u32 ImgFmtConvertPixel(ImgFormat target, ImgFormat source, u32 pixel) {
    const FormatInfo& from = GetInfo(source);
    const FormatInfo& to = GetInfo(target);
    ASSERT(from.flags & (IMG_FMT_DIRECT | IMG_FMT_LUMINANCE));
    ASSERT(to.flags & (IMG_FMT_DIRECT | IMG_FMT_LUMINANCE));

    // Formats with luminance store it in the red channel.
    Channels channels = UnpackChannels(from, pixel);
    // The table gives AL 8 no alpha channel, so unpacking has set alpha to 255.
    if (source == IMG_AL_8)
        channels.Alpha() = channels.Red();
    const bool fromGrey = from.flags & IMG_FMT_LUMINANCE;
    const bool toGrey = to.flags & IMG_FMT_LUMINANCE;
    // If both formats are grey or both are direct, the channels stay as they are. Pure red becomes
    // a grey of 85, the average of 255, 0 and 0.
    if (fromGrey && !toGrey)
        channels.Blue() = channels.Green() = channels.Red();
    else if (toGrey && !fromGrey)
        channels.Red() = (channels.Red() + channels.Green() + channels.Blue()) / 3;
    return PackChannels(to, channels);
}
