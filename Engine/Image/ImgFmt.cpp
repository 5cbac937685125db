#include "Engine/Image/ImgFmt.h"

#include "Engine/Image/ImgPrec.h"

namespace {

struct FormatInfo {
    const char16_t* name;
    u32             flags;
    u8              bitsPerPixel;
    u8              alphaBits;
    u8              channelBits[4];  // blue, green, red, alpha, from the lowest bit up
};

constexpr u32 DIRECT = IMG_FMT_DIRECT | IMG_FMT_COLOR;
constexpr u32 ALPHA1 = IMG_FMT_ALPHA | IMG_FMT_ALPHA_1BIT;
constexpr u32 ALPHAN = IMG_FMT_ALPHA | IMG_FMT_ALPHA_NBIT;
constexpr u32 GREY = IMG_FMT_LUMINANCE | IMG_FMT_INTENSITY;
constexpr u32 BLOCK = IMG_FMT_BLOCK | IMG_FMT_COLOR;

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

u32 Narrow(u32 value, u32 bits) {
    switch (bits) {
    case 1: return value >> 7;
    case 4: return ImgPrecReduce8To4[value];
    case 5: return ImgPrecReduce8To5[value];
    case 6: return ImgPrecReduce8To6[value];
    default: return value;
    }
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
    if (format == IMG_AL_8)
        return {0, 0, 0xFF, 0xFF};
    if (format == IMG_VU_88)
        return {0, 0xFF00, 0xFF, 0};
    u32 masks[4];
    u32 shift = 0;
    for (u32 i = 0; i < 4; ++i) {
        const u32 bits = GetInfo(format).channelBits[i];
        masks[i] = static_cast<u32>(((u64(1) << bits) - 1) << shift);
        shift += bits;
    }
    return {masks[0], masks[1], masks[2], masks[3]};
}

const char16_t* ImgFmtGetName(ImgFormat format) {
    return GetInfo(format).name;
}

ImgFormat ImgFmtFindByMasks(const ImgMasks& masks, bool isLuminance) {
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

    u32 channels[4];
    u32 shift = 0;
    for (u32 i = 0; i < 4; ++i) {
        const u32 bits = from.channelBits[i];
        channels[i] = bits ? Widen(pixel >> shift & ((1u << bits) - 1), bits) : 255;
        shift += bits;
    }
    auto& [blue, green, red, alpha] = channels;
    if (source == IMG_AL_8)
        alpha = blue = green = red;

    const bool fromGrey = from.flags & IMG_FMT_LUMINANCE;
    const bool toGrey = to.flags & IMG_FMT_LUMINANCE;
    if (fromGrey && !toGrey)
        blue = green = red;
    else if (toGrey && !fromGrey)
        blue = green = red = (red + green + blue) / 3;

    u32 result = 0;
    shift = 0;
    for (u32 i = 0; i < 4; ++i) {
        if (const u32 bits = to.channelBits[i]) {
            result |= Narrow(channels[i], bits) << shift;
            shift += bits;
        }
    }
    return result;
}
