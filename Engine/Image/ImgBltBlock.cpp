#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgBltKernels.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Image/ImgPixel.h"

#include <algorithm>

namespace {

constexpr u32 BLEND = IMG_BLT_BLEND;
constexpr u32 COLOR_ONLY = IMG_BLT_COLOR_ONLY;
constexpr u32 ALPHA_ONLY = IMG_BLT_ALPHA_ONLY;

struct Codec {
    DxtLayout    layout;
    DxtAlphaMode mode;
    u32          words;  // in a block
};

constexpr Codec CodecOf(ImgFormat format) {
    switch (format) {
    case IMG_DXT1: return {DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT, 2};
    case IMG_DXT2: return {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_PREMULTIPLIED, 4};
    case IMG_DXT3: return {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_STRAIGHT, 4};
    case IMG_DXT4: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_PREMULTIPLIED, 4};
    case IMG_DXTA: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_ONLY, 2};
    case IMG_DXTL: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_INTENSITY, 4};
    default: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_STRAIGHT, 4};
    }
}

// Bytes to the next row of blocks and to the next block.
struct Steps {
    size_t row;
    size_t column;
};

constexpr Steps BlockSteps(u32 pitch, u32 words) {
    return {pitch, 4 * words};
}

template <typename Pixel> constexpr Steps PixelSteps(u32 pitch) {
    return {size_t(4) * pitch, 4 * sizeof(typename Pixel::Word)};
}

// Calls step(dst, src, width, height) for every block; width and height tell how much of it lies in the image.
template <typename Step> void EachBlock(const ImgBltArea& area, Steps dstSteps, Steps srcSteps, Step step) {
    u8* dstRow = area.dst;
    const u8* srcRow = area.src;
    for (u32 y = 0; y < area.size.height; y += 4, dstRow += dstSteps.row, srcRow += srcSteps.row) {
        const u32 height = std::min(4u, area.size.height - y);
        u8* dst = dstRow;
        const u8* src = srcRow;
        for (u32 x = 0; x < area.size.width; x += 4, dst += dstSteps.column, src += srcSteps.column)
            step(dst, src, std::min(4u, area.size.width - x), height);
    }
}

template <typename Step> void EachBlockPair(const ImgBltArea& area, u32 dstWords, u32 srcWords, Step step) {
    EachBlock(area, BlockSteps(area.dstPitch, dstWords), BlockSteps(area.srcPitch, srcWords),
              [&](u8* dst, const u8* src, u32, u32) {
                  step(reinterpret_cast<u32*>(dst), reinterpret_cast<const u32*>(src));
              });
}

// The next four functions are the border between blocks and pixels.

template <ImgFormat Format> void DecodeTexels(u32* texels, const u32* block) {
    constexpr Codec codec = CodecOf(Format);
    DxtDecodeBlock(texels, block, codec.layout, codec.mode);
    if constexpr (Format == IMG_DXTA) {
        for (u32 i = 0; i < 16; ++i)
            texels[i] |= 0xFFFFFF;
    } else if constexpr (Format == IMG_DXTN) {
        for (u32 i = 0; i < 16; ++i)
            texels[i] = 0xFF000000 | (texels[i] >> 8 & 0xFF0000) | (texels[i] & 0xFFFF);
    }
}

template <ImgFormat Format> void EncodeTexels(u32* block, u32* texels) {
    constexpr Codec codec = CodecOf(Format);
    if constexpr (Format == IMG_DXTN) {
        for (u32 i = 0; i < 16; ++i)
            texels[i] = (texels[i] << 8 & 0xFF000000) | 0x800000 | (texels[i] & 0xFFFF);
    }
    u32 words;
    DxtEncodeBlock(block, words, texels, codec.layout, codec.mode);
    ASSERT(words == codec.words);
}

// Texels outside the image repeat the one before them.
template <typename From> void GatherTexels(u32* texels, const u8* src, u32 pitch, u32 width, u32 height) {
    for (u32 i = 0; i < 16; ++i) {
        const u32 x = i % 4;
        const u32 y = i / 4;
        if (x < width && y < height) {
            typename From::Word pixel;
            std::memcpy(&pixel, src + size_t(y) * pitch + x * sizeof pixel, sizeof pixel);
            texels[i] = From::Widen(u32(pixel));
        } else {
            texels[i] = texels[i - 1];
        }
    }
}

template <typename To> void ScatterTexels(u8* dst, u32 pitch, const u32* texels, u32 width, u32 height) {
    typename To::Word pixels[16];
    for (u32 i = 0; i < 16; ++i)
        pixels[i] = static_cast<typename To::Word>(To::Narrow(texels[i]));
    for (u32 y = 0; y < height; ++y, dst += pitch) {
        if (width == 4)
            std::memcpy(dst, pixels + 4 * y, sizeof(pixels) / 4);
        else
            std::memcpy(dst, pixels + 4 * y, width * sizeof(pixels[0]));
    }
}

template <ImgFormat Source, typename To> void Decode(const ImgBltArea& area) {
    EachBlock(area, PixelSteps<To>(area.dstPitch), BlockSteps(area.srcPitch, CodecOf(Source).words),
              [&](u8* dst, const u8* src, u32 width, u32 height) {
                  u32 texels[16];
                  DecodeTexels<Source>(texels, reinterpret_cast<const u32*>(src));
                  ScatterTexels<To>(dst, area.dstPitch, texels, width, height);
              });
}

// Calls step(block, texels, width, height) with the pixels that belong to each block of the target.
template <ImgFormat Target, typename From, typename Step> void EachGathered(const ImgBltArea& area, Step step) {
    EachBlock(area, BlockSteps(area.dstPitch, CodecOf(Target).words), PixelSteps<From>(area.srcPitch),
              [&](u8* dst, const u8* src, u32 width, u32 height) {
                  u32 texels[16];
                  GatherTexels<From>(texels, src, area.srcPitch, width, height);
                  step(reinterpret_cast<u32*>(dst), texels, width, height);
              });
}

template <ImgFormat Target, typename From> void Encode(const ImgBltArea& area) {
    EachGathered<Target, From>(area, [](u32* block, u32* texels, u32, u32) { EncodeTexels<Target>(block, texels); });
}

template <ImgFormat Format> void CopyBlocks(const ImgBltArea& area) {
    const size_t columns = (size_t(area.size.width) + 3) / 4;
    const size_t rows = (size_t(area.size.height) + 3) / 4;
    ImgBltCopyRows(area, columns * CodecOf(Format).words * 4, rows);
}

// Puts the alpha of the pixels into existing blocks, or their colour.

void AlphaOntoDxt3(const ImgBltArea& area) {
    EachGathered<IMG_DXT3, ImgArgb8888>(area, [](u32* block, u32* texels, u32, u32) { DxtPackAlpha4(block, texels); });
}

void AlphaOntoDxt5(const ImgBltArea& area) {
    EachGathered<IMG_DXT5, ImgArgb8888>(area, [](u32* block, u32* texels, u32, u32) { DxtPackAlpha8(block, texels); });
}

template <u32 TakenMask> void PartOntoDxt1(const ImgBltArea& area) {
    EachGathered<IMG_DXT1, ImgArgb8888>(area, [](u32* block, u32* texels, u32, u32) {
        u32 kept[16];
        DecodeTexels<IMG_DXT1>(kept, block);
        for (u32 i = 0; i < 16; ++i)
            texels[i] = (texels[i] & TakenMask) | (kept[i] & ~TakenMask);
        EncodeTexels<IMG_DXT1>(block, texels);
    });
}

// Compositing pixels over blocks.
template <ImgFormat Target, typename From, u32 Variant> void Composite(const ImgBltArea& area) {
    static constexpr Codec codec = CodecOf(Target);
    EachGathered<Target, From>(area, [](u32* block, const u32* source, u32 width, u32 height) {
        u32 texels[16];
        DxtDecodeBlock(texels, block, codec.layout, codec.mode);
        for (u32 i = 0; i < 16; ++i) {
            if (i % 4 >= width || i / 4 >= height)
                continue;
            const u32 mixed = ImgComposite(source[i], texels[i]);
            texels[i] = Variant & COLOR_ONLY ? (mixed & 0xFFFFFF) | (texels[i] & 0xFF000000) : mixed;
        }
        EncodeTexels<Target>(block, texels);
    });
}

enum class Cover { Mixed, Opaque, Transparent };

Cover CoverOfExplicit(const u32* block) {
    if (block[0] == ~0u && block[1] == ~0u)
        return Cover::Opaque;
    return block[0] == 0 && block[1] == 0 ? Cover::Transparent : Cover::Mixed;
}

Cover CoverOfInterpolated(const u32* block) {
    constexpr u64 ones = 0x249249249249;  // code 1 for every texel
    const u32 a0 = block[0] & 0xFF;
    const u32 a1 = block[0] >> 8 & 0xFF;
    const u64 codes = (u64(block[1]) << 32 | block[0]) >> 16;
    if ((a0 == 255 && codes == 0) || (a0 <= a1 && codes == 7 * ones))
        return Cover::Opaque;
    return (a1 == 0 && codes == ones) || (a0 == 0 && codes == 0) ? Cover::Transparent : Cover::Mixed;
}

bool HasFourColors(const u32* colors) {
    return (colors[0] & 0xFFFF) > colors[0] >> 16;
}

// Bit 2i is set where texel i has index 3.
u32 ThirdIndices(const u32* colors) {
    return colors[1] & colors[1] >> 1 & 0x55555555;
}

Cover CoverOfDxt1(const u32* block) {
    if (HasFourColors(block))
        return Cover::Opaque;
    return block[1] == ~0u ? Cover::Transparent : Cover::Mixed;
}

template <ImgFormat Format> Cover CoverOf(const u32* block) {
    if constexpr (Format == IMG_DXT1)
        return CoverOfDxt1(block);
    else if constexpr (CodecOf(Format).layout == DXT_LAYOUT_EXPLICIT)
        return CoverOfExplicit(block);
    else
        return CoverOfInterpolated(block);
}

// Makes a colour block that had its alpha elsewhere an opaque DXT1 block. In three-colour mode its indices 2
// and 3 were the same colour, of which DXT1 would make a hole.
void CopyColorsToDxt1(u32* dst, const u32* colors) {
    dst[0] = colors[0];
    dst[1] = HasFourColors(colors) ? colors[1] : colors[1] & ~ThirdIndices(colors);
}

// A source texel over a target texel; premultiplied colours are added as they are.
template <bool Premultiplied> u32 CompositeTexel(u32 source, u32 target) {
    if constexpr (!Premultiplied)
        return ImgComposite(source, target);
    const auto& rest = ImgAlphaWeight[15 - ImgAlphaToWeight(source >> 24)];
    u32 result = std::max(source >> 24, target >> 24) << 24;
    for (u32 shift = 0; shift < 24; shift += 8)
        result |= std::min(255u, (source >> shift & 0xFF) + rest[target >> shift & 0xFF]) << shift;
    return result;
}

// Compositing blocks over blocks. Only blocks that are neither opaque nor transparent are decoded.
template <ImgFormat Target, ImgFormat Source, u32 Variant> void CompositeBlocks(const ImgBltArea& area) {
    static constexpr Codec to = CodecOf(Target);
    static constexpr Codec from = CodecOf(Source);
    EachBlockPair(area, to.words, from.words, [](u32* dst, const u32* src) {
        const Cover cover = CoverOf<Source>(src);
        if (cover == Cover::Transparent)
            return;
        if constexpr (Target == IMG_DXT1 && Source == IMG_DXT1) {
            if (cover == Cover::Opaque && !(Variant & COLOR_ONLY)) {
                std::copy_n(src, 2, dst);
                return;
            }
        } else if constexpr (Target == IMG_DXT1) {
            if (cover == Cover::Opaque && (!(Variant & COLOR_ONLY) || HasFourColors(dst))) {
                CopyColorsToDxt1(dst, src + 2);
                return;
            }
        } else if (cover == Cover::Opaque) {
            const u32 first = Variant & COLOR_ONLY ? 2 : 0;
            const u32 end = Variant & ALPHA_ONLY ? 2 : 4;
            std::copy(src + first, src + end, dst + first);
            return;
        }

        u32 source[16];
        u32 texels[16];
        DxtDecodeBlock(source, src, from.layout, DXT_ALPHA_STRAIGHT);
        DxtDecodeBlock(texels, dst, to.layout, to.mode);
        for (u32 i = 0; i < 16; ++i) {
            u32 mixed = CompositeTexel<from.mode == DXT_ALPHA_PREMULTIPLIED>(source[i], texels[i]);
            if constexpr (Variant & COLOR_ONLY)
                mixed = (mixed & 0xFFFFFF) | (texels[i] & 0xFF000000);
            else if constexpr (Variant & ALPHA_ONLY)
                mixed = (mixed & 0xFF000000) | (texels[i] & 0xFFFFFF);
            texels[i] = mixed;
        }
        EncodeTexels<Target>(dst, texels);
    });
}

// Transcoders: from block to block, texels are decoded only where nothing else helps.

void Dxt1ToDxt3(const ImgBltArea& area) {
    EachBlockPair(area, 4, 2, [](u32* dst, const u32* src) {
        const u32 holes = HasFourColors(src) ? 0 : ThirdIndices(src);
        dst[0] = dst[1] = 0;
        for (u32 i = 0; i < 16; ++i)
            dst[i / 8] |= (holes >> (2 * i) & 1 ? 0 : 15) << (4 * (i % 8));
        std::copy_n(src, 2, dst + 2);
    });
}

void Dxt1ToDxt5(const ImgBltArea& area) {
    EachBlockPair(area, 4, 2, [](u32* dst, const u32* src) {
        dst[0] = dst[1] = ~0u;
        if (!HasFourColors(src)) {
            u32 texels[16];
            DxtDecodeBlock(texels, src, DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT);
            DxtPackAlpha8(dst, texels);
        }
        std::copy_n(src, 2, dst + 2);
    });
}

void Dxt3ToDxt1(const ImgBltArea& area) {
    EachBlockPair(area, 2, 4, [](u32* dst, const u32* src) {
        const Cover cover = CoverOfExplicit(src);
        if (cover == Cover::Opaque) {
            CopyColorsToDxt1(dst, src + 2);
        } else if (cover == Cover::Transparent) {
            dst[0] = (src[2] & 0xFFFF) * 0x10001;
            dst[1] = ~0u;
        } else {
            u32 texels[16];
            DecodeTexels<IMG_DXT3>(texels, src);
            EncodeTexels<IMG_DXT1>(dst, texels);
        }
    });
}

void Dxt5ToDxt3(const ImgBltArea& area) {
    EachBlockPair(area, 4, 4, [](u32* dst, const u32* src) {
        u32 texels[16] = {};
        DxtUnpackAlpha8(texels, src);
        DxtPackAlpha4(dst, texels);
        std::copy_n(src + 2, 2, dst + 2);
    });
}

void DxtlToDxt1(const ImgBltArea& area) {
    EachBlockPair(area, 2, 4, [](u32* dst, const u32* src) {
        const Cover cover = CoverOfInterpolated(src);
        if (cover == Cover::Opaque) {
            CopyColorsToDxt1(dst, src + 2);
        } else if (cover == Cover::Transparent) {
            dst[0] = 1;  // black, with both colours opaque
            dst[1] = 0x55555555;
        } else {
            u32 texels[16];
            u32 words;
            DxtDecodeBlock(texels, src, DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_STRAIGHT);
            DxtEncodeBlock(dst, words, texels, DXT_LAYOUT_OPAQUE, DXT_ALPHA_PREMULTIPLIED);
            ASSERT(words == 2);
        }
    });
}

void DxtaToDxt5(const ImgBltArea& area) {
    EachBlockPair(area, 4, 2, [](u32* dst, const u32* src) {
        std::copy_n(src, 2, dst);
        dst[2] = 0xFFFEFFFF;  // white
        dst[3] = 0;
    });
}

void DxtaOntoDxt3(const ImgBltArea& area) {
    EachBlockPair(area, 4, 2, [](u32* dst, const u32* src) {
        u32 texels[16] = {};
        DxtUnpackAlpha8(texels, src);
        DxtPackAlpha4(dst, texels);
    });
}

void DxtaOntoDxt5(const ImgBltArea& area) {
    EachBlockPair(area, 4, 2, [](u32* dst, const u32* src) { std::copy_n(src, 2, dst); });
}

void AlphaDxt1(const ImgBltArea& area) {
    EachBlockPair(area, 2, 2, [](u32* dst, const u32* src) {
        const Cover from = CoverOfDxt1(src);
        if (from != Cover::Mixed && from == CoverOfDxt1(dst))
            return;
        // Transparency needs the three-colour mode, in which the old indices would mean other colours.
        const u32 c0 = dst[0] & 0xFFFF;
        const u32 c1 = dst[0] >> 16;
        dst[0] = std::min(c0, c1) | std::max(c0, c1) << 16;
        dst[1] = HasFourColors(src) ? 0 : 3 * ThirdIndices(src);
    });
}

void AlphaHalf(const ImgBltArea& area) {
    EachBlockPair(area, 4, 4, [](u32* dst, const u32* src) { std::copy_n(src, 2, dst); });
}

template <ImgFormat Format> constexpr auto ToArgb = Decode<Format, ImgArgb8888>;
template <ImgFormat Format> constexpr auto FromArgb = Encode<Format, ImgArgb8888>;
template <ImgFormat Format, u32 Variant> constexpr auto ArgbOnto = Composite<Format, ImgArgb8888, Variant>;
template <ImgFormat Format, u32 Variant> constexpr auto Onto = CompositeBlocks<Format, Format, Variant>;

constexpr ImgBlitter BLITTERS[] = {
    {IMG_DXT1, IMG_DXT1, 0, CopyBlocks<IMG_DXT1>},
    {IMG_DXT2, IMG_DXT2, 0, CopyBlocks<IMG_DXT2>},
    {IMG_DXT3, IMG_DXT3, 0, CopyBlocks<IMG_DXT3>},
    {IMG_DXT4, IMG_DXT4, 0, CopyBlocks<IMG_DXT4>},
    {IMG_DXT5, IMG_DXT5, 0, CopyBlocks<IMG_DXT5>},
    {IMG_DXTA, IMG_DXTA, 0, CopyBlocks<IMG_DXTA>},
    {IMG_DXTL, IMG_DXTL, 0, CopyBlocks<IMG_DXTL>},
    {IMG_DXTN, IMG_DXTN, 0, CopyBlocks<IMG_DXTN>},

    {IMG_ARGB_8888, IMG_DXT1, 0, ToArgb<IMG_DXT1>},
    {IMG_ARGB_8888, IMG_DXT2, 0, ToArgb<IMG_DXT2>},
    {IMG_ARGB_8888, IMG_DXT3, 0, ToArgb<IMG_DXT3>},
    {IMG_ARGB_8888, IMG_DXT4, 0, ToArgb<IMG_DXT4>},
    {IMG_ARGB_8888, IMG_DXT5, 0, ToArgb<IMG_DXT5>},
    {IMG_ARGB_8888, IMG_DXTA, 0, ToArgb<IMG_DXTA>},
    {IMG_ARGB_8888, IMG_DXTL, 0, ToArgb<IMG_DXTL>},
    {IMG_ARGB_8888, IMG_DXTN, 0, ToArgb<IMG_DXTN>},

    {IMG_RGB_565, IMG_DXT1, 0, Decode<IMG_DXT1, ImgRgb565>},
    {IMG_ARGB_1555, IMG_DXT1, 0, Decode<IMG_DXT1, ImgArgb1555>},
    {IMG_L_8, IMG_DXT1, 0, Decode<IMG_DXT1, ImgL8>},
    {IMG_A_8, IMG_DXT1, 0, Decode<IMG_DXT1, ImgA8>},
    {IMG_ARGB_4444, IMG_DXT2, 0, Decode<IMG_DXT2, ImgArgb4444>},
    {IMG_ARGB_4444, IMG_DXT3, 0, Decode<IMG_DXT3, ImgArgb4444>},
    {IMG_ARGB_4444, IMG_DXT4, 0, Decode<IMG_DXT4, ImgArgb4444>},
    {IMG_ARGB_4444, IMG_DXT5, 0, Decode<IMG_DXT5, ImgArgb4444>},
    {IMG_ARGB_4444, IMG_DXTA, 0, Decode<IMG_DXTA, ImgArgb4444>},
    {IMG_RGB_565, IMG_DXTL, 0, Decode<IMG_DXTL, ImgRgb565>},

    {IMG_DXT1, IMG_ARGB_8888, 0, FromArgb<IMG_DXT1>},
    {IMG_DXT2, IMG_ARGB_8888, 0, FromArgb<IMG_DXT2>},
    {IMG_DXT3, IMG_ARGB_8888, 0, FromArgb<IMG_DXT3>},
    {IMG_DXT4, IMG_ARGB_8888, 0, FromArgb<IMG_DXT4>},
    {IMG_DXT5, IMG_ARGB_8888, 0, FromArgb<IMG_DXT5>},
    {IMG_DXTA, IMG_ARGB_8888, 0, FromArgb<IMG_DXTA>},
    {IMG_DXTL, IMG_ARGB_8888, 0, FromArgb<IMG_DXTL>},
    {IMG_DXTN, IMG_ARGB_8888, 0, FromArgb<IMG_DXTN>},
    {IMG_DXT5, IMG_ARGB_4444, 0, Encode<IMG_DXT5, ImgArgb4444>},

    {IMG_DXT3, IMG_DXT1, 0, Dxt1ToDxt3},
    {IMG_DXT5, IMG_DXT1, 0, Dxt1ToDxt5},
    {IMG_DXT1, IMG_DXT3, 0, Dxt3ToDxt1},
    {IMG_DXT3, IMG_DXT5, 0, Dxt5ToDxt3},
    {IMG_DXT1, IMG_DXTL, 0, DxtlToDxt1},
    {IMG_DXT5, IMG_DXTA, 0, DxtaToDxt5},

    {IMG_DXT1, IMG_ARGB_8888, COLOR_ONLY, PartOntoDxt1<0x00FFFFFF>},
    {IMG_DXT1, IMG_ARGB_8888, ALPHA_ONLY, PartOntoDxt1<0xFF000000>},
    {IMG_DXT3, IMG_ARGB_8888, ALPHA_ONLY, AlphaOntoDxt3},
    {IMG_DXT5, IMG_ARGB_8888, ALPHA_ONLY, AlphaOntoDxt5},
    {IMG_DXT1, IMG_DXT1, ALPHA_ONLY, AlphaDxt1},
    {IMG_DXT3, IMG_DXT3, ALPHA_ONLY, AlphaHalf},
    {IMG_DXT5, IMG_DXT5, ALPHA_ONLY, AlphaHalf},
    {IMG_DXT3, IMG_DXTA, ALPHA_ONLY, DxtaOntoDxt3},
    {IMG_DXT5, IMG_DXTA, ALPHA_ONLY, DxtaOntoDxt5},

    {IMG_DXT1, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXT1, BLEND>},
    {IMG_DXT2, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXT2, BLEND>},
    {IMG_DXT3, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXT3, BLEND>},
    {IMG_DXT4, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXT4, BLEND>},
    {IMG_DXT5, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXT5, BLEND>},
    {IMG_DXTA, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXTA, BLEND>},
    {IMG_DXTL, IMG_ARGB_8888, BLEND, ArgbOnto<IMG_DXTL, BLEND>},
    {IMG_DXT5, IMG_ARGB_4444, BLEND, Composite<IMG_DXT5, ImgArgb4444, BLEND>},
    {IMG_DXT1, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXT1, BLEND | COLOR_ONLY>},
    {IMG_DXT2, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXT2, BLEND | COLOR_ONLY>},
    {IMG_DXT3, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXT3, BLEND | COLOR_ONLY>},
    {IMG_DXT4, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXT4, BLEND | COLOR_ONLY>},
    {IMG_DXT5, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXT5, BLEND | COLOR_ONLY>},
    {IMG_DXTA, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXTA, BLEND | COLOR_ONLY>},
    {IMG_DXTL, IMG_ARGB_8888, BLEND | COLOR_ONLY, ArgbOnto<IMG_DXTL, BLEND | COLOR_ONLY>},

    {IMG_DXT1, IMG_DXT1, BLEND, Onto<IMG_DXT1, BLEND>},
    {IMG_DXT2, IMG_DXT2, BLEND, Onto<IMG_DXT2, BLEND>},
    {IMG_DXT3, IMG_DXT3, BLEND, Onto<IMG_DXT3, BLEND>},
    {IMG_DXT4, IMG_DXT4, BLEND, Onto<IMG_DXT4, BLEND>},
    {IMG_DXT5, IMG_DXT5, BLEND, Onto<IMG_DXT5, BLEND>},
    {IMG_DXTA, IMG_DXTA, BLEND, CopyBlocks<IMG_DXTA>},
    {IMG_DXTL, IMG_DXTL, BLEND, CopyBlocks<IMG_DXTL>},
    {IMG_DXT1, IMG_DXT1, BLEND | COLOR_ONLY, Onto<IMG_DXT1, BLEND | COLOR_ONLY>},
    {IMG_DXT2, IMG_DXT2, BLEND | COLOR_ONLY, Onto<IMG_DXT2, BLEND | COLOR_ONLY>},
    {IMG_DXT3, IMG_DXT3, BLEND | COLOR_ONLY, Onto<IMG_DXT3, BLEND | COLOR_ONLY>},
    {IMG_DXT4, IMG_DXT4, BLEND | COLOR_ONLY, Onto<IMG_DXT4, BLEND | COLOR_ONLY>},
    {IMG_DXT5, IMG_DXT5, BLEND | COLOR_ONLY, Onto<IMG_DXT5, BLEND | COLOR_ONLY>},
    {IMG_DXT5, IMG_DXT5, BLEND | ALPHA_ONLY, Onto<IMG_DXT5, BLEND | ALPHA_ONLY>},

    {IMG_DXT1, IMG_DXT2, BLEND, CompositeBlocks<IMG_DXT1, IMG_DXT2, BLEND>},
    {IMG_DXT3, IMG_DXT2, BLEND, CompositeBlocks<IMG_DXT3, IMG_DXT2, BLEND>},
    {IMG_DXT3, IMG_DXT2, BLEND | COLOR_ONLY, CompositeBlocks<IMG_DXT3, IMG_DXT2, BLEND | COLOR_ONLY>},
    {IMG_DXT1, IMG_DXT3, BLEND, CompositeBlocks<IMG_DXT1, IMG_DXT3, BLEND>},
    {IMG_DXT1, IMG_DXT5, BLEND | COLOR_ONLY, CompositeBlocks<IMG_DXT1, IMG_DXT5, BLEND | COLOR_ONLY>},
};

}  // namespace

std::span<const ImgBlitter> ImgBltBlockBlitters() {
    return BLITTERS;
}
