#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgBltKernels.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Image/ImgPixel.h"

#include <algorithm>

namespace {

constexpr u32 BLEND = IMG_BLT_BLEND;
constexpr u32 COLOR_ONLY = IMG_BLT_COLOR_ONLY;
constexpr u32 ALPHA_ONLY = IMG_BLT_ALPHA_ONLY;

// The number of 32-bit words that each part of a block takes. Alpha comes first. DXT1 has only colours, and DXTA only
// alpha.
constexpr u32 ALPHA_WORDS = 2;
constexpr u32 COLOR_WORDS = 2;
constexpr u32 BOTH_WORDS = ALPHA_WORDS + COLOR_WORDS;

struct Codec {
    DxtLayout    layout;
    DxtAlphaMode mode;
    u32          words;  // in a block
};

constexpr Codec GetCodec(ImgFormat format) {
    switch (format) {
    case IMG_DXT1: return {DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT, COLOR_WORDS};
    case IMG_DXT2: return {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_PREMULTIPLIED, BOTH_WORDS};
    case IMG_DXT3: return {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_STRAIGHT, BOTH_WORDS};
    case IMG_DXT4: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_PREMULTIPLIED, BOTH_WORDS};
    case IMG_DXTA: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_ONLY, ALPHA_WORDS};
    case IMG_DXTL: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_INTENSITY, BOTH_WORDS};
    default: return {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_STRAIGHT, BOTH_WORDS};
    }
}

// The distances in bytes to the next row of blocks and to the next block in the row.
struct Steps {
    size_t row;
    size_t column;
};

constexpr Steps BlockSteps(u32 pitch, u32 words) {
    return {pitch, 4 * words};
}

template <typename Pixel> constexpr Steps PixelSteps(u32 pitch) {
    return {size_t(4) * pitch, 4 * sizeof(typename Pixel::Packed)};
}

// Calls visit(dst, src, width, height) for each block. Width and height are those of the part that is inside the image.
template <typename Visit> void ForEachBlock(const ImgBltArea& area, Steps dstSteps, Steps srcSteps, Visit visit) {
    u8* dstRow = area.dst;
    const u8* srcRow = area.src;
    for (u32 y = 0; y < area.size.height; y += 4, dstRow += dstSteps.row, srcRow += srcSteps.row) {
        const u32 height = std::min(4u, area.size.height - y);
        u8* dst = dstRow;
        const u8* src = srcRow;
        for (u32 x = 0; x < area.size.width; x += 4, dst += dstSteps.column, src += srcSteps.column)
            visit(dst, src, std::min(4u, area.size.width - x), height);
    }
}

// ForEachBlock for two block formats: calls visit(dst, src) for each pair of blocks.
template <typename Visit> void ForEachBlockPair(const ImgBltArea& area, u32 dstWords, u32 srcWords, Visit visit) {
    ForEachBlock(area, BlockSteps(area.dstPitch, dstWords), BlockSteps(area.srcPitch, srcWords),
                 [&](u8* dst, const u8* src, u32, u32) {
                     visit(reinterpret_cast<u32*>(dst), reinterpret_cast<const u32*>(src));
                 });
}

// DXTN stores the red channel of a normal as alpha.
u32 MoveAlphaToRed(u32 texel) {
    const u32 red = texel >> 24;
    return 0xFF000000 | red << 16 | (texel & 0xFFFF);
}

u32 MoveRedToAlpha(u32 texel) {
    const u32 red = texel >> 16 & 0xFF;
    return red << 24 | 0x800000 | (texel & 0xFFFF);
}

// DecodeTexels and EncodeTexels read and write a DXT block. LoadTexels and StoreTexels read and write the 4 x 4 pixels
// at its position in an uncompressed image.

template <ImgFormat Format> void DecodeTexels(u32* texels, const u32* block) {
    constexpr Codec codec = GetCodec(Format);
    DxtDecodeBlock(texels, block, codec.layout, codec.mode);
    if constexpr (Format == IMG_DXTA) {
        for (u32 i = 0; i < 16; ++i)
            texels[i] |= 0xFFFFFF;
    } else if constexpr (Format == IMG_DXTN) {
        for (u32 i = 0; i < 16; ++i)
            texels[i] = MoveAlphaToRed(texels[i]);
    }
}

template <ImgFormat Format> void EncodeTexels(u32* block, u32* texels) {
    constexpr Codec codec = GetCodec(Format);
    if constexpr (Format == IMG_DXTN) {
        for (u32 i = 0; i < 16; ++i)
            texels[i] = MoveRedToAlpha(texels[i]);
    }
    u32 words;
    DxtEncodeBlock(block, words, texels, codec.layout, codec.mode);
    ASSERT(words == codec.words);
}

// Reads the pixels of a block. Texels outside the image become equal to the one before them in the array. The first
// texel is always inside.
template <typename From> void LoadTexels(u32* texels, const u8* src, u32 pitch, u32 width, u32 height) {
    for (u32 i = 0; i < 16; ++i) {
        const u32 x = i % 4;
        const u32 y = i / 4;
        if (x < width && y < height) {
            typename From::Packed pixel;
            std::memcpy(&pixel, src + size_t(y) * pitch + x * sizeof pixel, sizeof pixel);
            texels[i] = From::Widen(u32(pixel));
        } else {
            texels[i] = texels[i - 1];
        }
    }
}

// Writes the pixels of a block that are inside the image.
template <typename To> void StoreTexels(u8* dst, u32 pitch, const u32* texels, u32 width, u32 height) {
    typename To::Packed pixels[16];
    for (u32 i = 0; i < 16; ++i)
        pixels[i] = static_cast<typename To::Packed>(To::Narrow(texels[i]));
    for (u32 y = 0; y < height; ++y, dst += pitch) {
        if (width == 4)
            std::memcpy(dst, pixels + 4 * y, sizeof(pixels) / 4);       // the constant size is faster
        else
            std::memcpy(dst, pixels + 4 * y, width * sizeof(pixels[0]));
    }
}

template <ImgFormat Source, typename To> void Decode(const ImgBltArea& area) {
    ForEachBlock(area, PixelSteps<To>(area.dstPitch), BlockSteps(area.srcPitch, GetCodec(Source).words),
                 [&](u8* dst, const u8* src, u32 width, u32 height) {
                     u32 texels[16];
                     DecodeTexels<Source>(texels, reinterpret_cast<const u32*>(src));
                     StoreTexels<To>(dst, area.dstPitch, texels, width, height);
                 });
}

// Calls visit(block, texels, width, height) for each block of the target, with the source pixels at its position.
template <ImgFormat Target, typename From, typename Visit>
void ForEachLoadedBlock(const ImgBltArea& area, Visit visit) {
    ForEachBlock(area, BlockSteps(area.dstPitch, GetCodec(Target).words), PixelSteps<From>(area.srcPitch),
                 [&](u8* dst, const u8* src, u32 width, u32 height) {
                     u32 texels[16];
                     LoadTexels<From>(texels, src, area.srcPitch, width, height);
                     visit(reinterpret_cast<u32*>(dst), texels, width, height);
                 });
}

template <ImgFormat Target, typename From> void Encode(const ImgBltArea& area) {
    ForEachLoadedBlock<Target, From>(area,
                                     [](u32* block, u32* texels, u32, u32) { EncodeTexels<Target>(block, texels); });
}

template <ImgFormat Format> void CopyBlocks(const ImgBltArea& area) {
    const size_t columns = (size_t(area.size.width) + 3) / 4;
    const size_t rows = (size_t(area.size.height) + 3) / 4;
    ImgBltCopyRows(area, columns * GetCodec(Format).words * 4, rows);
}

// The Replace functions change only the alpha or only the colours of existing blocks.

void ReplaceDxt3Alpha(const ImgBltArea& area) {
    ForEachLoadedBlock<IMG_DXT3, ImgArgb8888>(area,
                                              [](u32* block, u32* texels, u32, u32) { DxtPackAlpha4(block, texels); });
}

void ReplaceDxt5Alpha(const ImgBltArea& area) {
    ForEachLoadedBlock<IMG_DXT5, ImgArgb8888>(area,
                                              [](u32* block, u32* texels, u32, u32) { DxtPackAlpha8(block, texels); });
}

template <u32 ReplacedBits> void ReplaceInDxt1(const ImgBltArea& area) {
    ForEachLoadedBlock<IMG_DXT1, ImgArgb8888>(area, [](u32* block, u32* texels, u32, u32) {
        u32 oldTexels[16];
        DecodeTexels<IMG_DXT1>(oldTexels, block);
        for (u32 i = 0; i < 16; ++i)
            texels[i] = (texels[i] & ReplacedBits) | (oldTexels[i] & ~ReplacedBits);
        EncodeTexels<IMG_DXT1>(block, texels);
    });
}

// Returns a composited texel, but with the old value of the channels that the variant doesn't change.
template <u32 Variant> u32 KeepUnchangedChannels(u32 composited, u32 old) {
    if constexpr (Variant & COLOR_ONLY)
        return (old & 0xFF000000) | (composited & 0xFFFFFF);
    else if constexpr (Variant & ALPHA_ONLY)
        return (composited & 0xFF000000) | (old & 0xFFFFFF);
    else
        return composited;
}

// Composites pixels over blocks.
template <ImgFormat Target, typename From, u32 Variant> void Composite(const ImgBltArea& area) {
    static constexpr Codec codec = GetCodec(Target);
    ForEachLoadedBlock<Target, From>(area, [](u32* block, const u32* sourceTexels, u32 width, u32 height) {
        u32 texels[16];
        DxtDecodeBlock(texels, block, codec.layout, codec.mode);
        for (u32 i = 0; i < 16; ++i) {            // a single loop, so that the compiler vectorises it
            const bool isInImage = i % 4 < width && i / 4 < height;
            const u32 composited = ImgComposite(sourceTexels[i], texels[i]);
            texels[i] = isInImage ? KeepUnchangedChannels<Variant>(composited, texels[i]) : texels[i];
        }
        EncodeTexels<Target>(block, texels);
    });
}

enum class Opacity { Mixed, Opaque, Transparent };

Opacity GetExplicitOpacity(const u32* block) {
    if (block[0] == ~0u && block[1] == ~0u)
        return Opacity::Opaque;
    return block[0] == 0 && block[1] == 0 ? Opacity::Transparent : Opacity::Mixed;
}

Opacity GetInterpolatedOpacity(const u32* block) {
    constexpr u64 ones = 0x249249249249;  // code 1 for every texel
    const u32 a0 = block[0] & 0xFF;
    const u32 a1 = block[0] >> 8 & 0xFF;
    const u64 codes = (u64(block[1]) << 32 | block[0]) >> 16;
    if ((a0 == 255 && codes == 0) || (a0 <= a1 && codes == 7 * ones))
        return Opacity::Opaque;
    return (a1 == 0 && codes == ones) || (a0 == 0 && codes == 0) ? Opacity::Transparent : Opacity::Mixed;
}

bool HasFourColors(const u32* colors) {
    return (colors[0] & 0xFFFF) > colors[0] >> 16;
}

// Returns a mask in which bit 2 * i is set if texel i has index 3.
u32 GetIndex3Mask(const u32* colors) {
    return colors[1] & colors[1] >> 1 & 0x55555555;
}

Opacity GetDxt1Opacity(const u32* block) {
    if (HasFourColors(block))
        return Opacity::Opaque;
    return block[1] == ~0u ? Opacity::Transparent : Opacity::Mixed;
}

template <ImgFormat Format> Opacity GetOpacity(const u32* block) {
    if constexpr (Format == IMG_DXT1)
        return GetDxt1Opacity(block);
    else if constexpr (GetCodec(Format).layout == DXT_LAYOUT_EXPLICIT)
        return GetExplicitOpacity(block);
    else
        return GetInterpolatedOpacity(block);
}

// Makes an opaque DXT1 block from the colour half of a DXT2 to DXT5 block. If that has three colours, indices 2 and 3
// are the same colour, but index 3 is transparent in DXT1. So index 3 becomes 2.
void CopyColorsToDxt1(u32* dst, const u32* colors) {
    dst[0] = colors[0];
    dst[1] = HasFourColors(colors) ? colors[1] : colors[1] & ~GetIndex3Mask(colors);
}

// Composites a source texel over a target texel. Premultiplied colours aren't multiplied by their alpha again.
template <bool Premultiplied> u32 CompositeTexel(u32 source, u32 target) {
    if constexpr (!Premultiplied)
        return ImgComposite(source, target);
    const auto& targetWeight = ImgAlphaWeight[15 - ImgAlphaToWeight(source >> 24)];
    u32 result = std::max(source >> 24, target >> 24) << 24;
    for (u32 shift = 0; shift < 24; shift += 8)
        result |= std::min(255u, (source >> shift & 0xFF) + targetWeight[target >> shift & 0xFF]) << shift;
    return result;
}

// Copies the alpha and the colours of a block, or only those that the variant allows to change.
template <u32 Variant> void CopyParts(u32* dst, const u32* src) {
    const u32 firstWord = Variant & COLOR_ONLY ? ALPHA_WORDS : 0;
    const u32 endWord = Variant & ALPHA_ONLY ? ALPHA_WORDS : BOTH_WORDS;
    std::copy(src + firstWord, src + endWord, dst + firstWord);
}

// Copies an opaque block to a DXT1 block. Returns false if the caller has to decode and composite the block instead.
// With COLOR_ONLY, this is necessary if the target has transparent texels. They have to stay transparent, but copying
// would make them opaque: in DXT1, the same indices select the colour and the alpha.
template <ImgFormat Source, u32 Variant> bool CopyOpaqueBlockToDxt1(u32* dst, const u32* src) {
    static_assert(!(Variant & ALPHA_ONLY));
    if constexpr (Source == IMG_DXT1) {
        // Copying would be enough for opaque targets. But they have always been composited, which encodes the colours
        // again and can change them slightly, and textures must keep looking the same.
        if (Variant & COLOR_ONLY)
            return false;
        std::copy_n(src, COLOR_WORDS, dst);
    } else {
        const bool canTargetBeTransparent = !HasFourColors(dst);
        if ((Variant & COLOR_ONLY) && canTargetBeTransparent)
            return false;
        CopyColorsToDxt1(dst, src + ALPHA_WORDS);
    }
    return true;
}

// Composites an opaque block by copying it. Returns false if the texels have to be composited one by one.
template <ImgFormat Target, ImgFormat Source, u32 Variant> bool CopyOpaqueBlock(u32* dst, const u32* src) {
    if constexpr (Target == IMG_DXT1) {
        return CopyOpaqueBlockToDxt1<Source, Variant>(dst, src);
    } else {
        CopyParts<Variant>(dst, src);
        return true;
    }
}

// Composites a block over another one by decoding both. Premultiplied colours of the source are decoded as they are,
// because CompositeTexel expects them like that.
template <ImgFormat Target, ImgFormat Source, u32 Variant> void CompositeMixedBlock(u32* dst, const u32* src) {
    constexpr Codec targetCodec = GetCodec(Target);
    constexpr Codec sourceCodec = GetCodec(Source);
    constexpr bool isPremultiplied = sourceCodec.mode == DXT_ALPHA_PREMULTIPLIED;
    u32 sourceTexels[16];
    u32 texels[16];
    DxtDecodeBlock(sourceTexels, src, sourceCodec.layout, DXT_ALPHA_STRAIGHT);
    DxtDecodeBlock(texels, dst, targetCodec.layout, targetCodec.mode);
    for (u32 i = 0; i < 16; ++i) {
        const u32 composited = CompositeTexel<isPremultiplied>(sourceTexels[i], texels[i]);
        texels[i] = KeepUnchangedChannels<Variant>(composited, texels[i]);
    }
    EncodeTexels<Target>(dst, texels);
}

// Composites blocks over blocks. Only blocks that are partly transparent are decoded.
template <ImgFormat Target, ImgFormat Source, u32 Variant> void CompositeBlocks(const ImgBltArea& area) {
    ForEachBlockPair(area, GetCodec(Target).words, GetCodec(Source).words, [](u32* dst, const u32* src) {
        const Opacity opacity = GetOpacity<Source>(src);
        if (opacity == Opacity::Transparent)
            return;
        if (opacity == Opacity::Opaque && CopyOpaqueBlock<Target, Source, Variant>(dst, src))
            return;
        CompositeMixedBlock<Target, Source, Variant>(dst, src);
    });
}

// All functions from here to CopyAlphaBlocks convert blocks directly. They decode texels only if there is no simpler
// way.

void Dxt1ToDxt3(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, COLOR_WORDS, [](u32* dst, const u32* src) {
        const u32 transparentMask = HasFourColors(src) ? 0 : GetIndex3Mask(src);
        dst[0] = dst[1] = 0;
        for (u32 i = 0; i < 16; ++i) {
            const bool isTransparent = transparentMask >> (2 * i) & 1;
            const u32 alpha = isTransparent ? 0 : 15;
            dst[i / 8] |= alpha << (4 * (i % 8));
        }
        std::copy_n(src, COLOR_WORDS, dst + ALPHA_WORDS);
    });
}

void Dxt1ToDxt5(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, COLOR_WORDS, [](u32* dst, const u32* src) {
        dst[0] = dst[1] = ~0u;  // opaque
        if (!HasFourColors(src)) {
            u32 texels[16];
            DxtDecodeBlock(texels, src, DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT);
            DxtPackAlpha8(dst, texels);
        }
        std::copy_n(src, COLOR_WORDS, dst + ALPHA_WORDS);
    });
}

// Writes a transparent DXT1 block. Equal colours select the mode with three colours, where index 3 is transparent.
void WriteTransparentDxt1(u32* dst, u32 color) {
    dst[0] = color | color << 16;
    dst[1] = ~0u;
}

// Writes a black DXT1 block, in which all texels use the second colour, 0.
void WriteBlackDxt1(u32* dst) {
    dst[0] = 1;
    dst[1] = 0x55555555;
}

void Dxt3ToDxt1(const ImgBltArea& area) {
    ForEachBlockPair(area, COLOR_WORDS, BOTH_WORDS, [](u32* dst, const u32* src) {
        const u32* colors = src + ALPHA_WORDS;
        switch (GetExplicitOpacity(src)) {
        case Opacity::Opaque: CopyColorsToDxt1(dst, colors); break;
        case Opacity::Transparent: WriteTransparentDxt1(dst, colors[0] & 0xFFFF); break;
        case Opacity::Mixed:
            u32 texels[16];
            DecodeTexels<IMG_DXT3>(texels, src);
            EncodeTexels<IMG_DXT1>(dst, texels);
            break;
        }
    });
}

void Dxt5ToDxt3(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, BOTH_WORDS, [](u32* dst, const u32* src) {
        u32 texels[16] = {};
        DxtUnpackAlpha8(texels, src);
        DxtPackAlpha4(dst, texels);
        std::copy_n(src + ALPHA_WORDS, COLOR_WORDS, dst + ALPHA_WORDS);
    });
}

// The alpha part of a DXTL block is the intensity of its colours: 255 keeps them, and 0 makes them black.
void DxtlToDxt1(const ImgBltArea& area) {
    ForEachBlockPair(area, COLOR_WORDS, BOTH_WORDS, [](u32* dst, const u32* src) {
        switch (GetInterpolatedOpacity(src)) {
        case Opacity::Opaque: CopyColorsToDxt1(dst, src + ALPHA_WORDS); break;
        case Opacity::Transparent: WriteBlackDxt1(dst); break;
        case Opacity::Mixed:
            u32 texels[16];
            u32 words;
            // Decode the intensity as if it were alpha. The encoder then multiplies the colours by it.
            DxtDecodeBlock(texels, src, DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_STRAIGHT);
            DxtEncodeBlock(dst, words, texels, DXT_LAYOUT_OPAQUE, DXT_ALPHA_PREMULTIPLIED);
            ASSERT(words == COLOR_WORDS);
            break;
        }
    });
}

void DxtaToDxt5(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, ALPHA_WORDS, [](u32* dst, const u32* src) {
        std::copy_n(src, ALPHA_WORDS, dst);
        dst[2] = 0xFFFEFFFF;  // white
        dst[3] = 0;
    });
}

void CopyDxtaToDxt3Alpha(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, ALPHA_WORDS, [](u32* dst, const u32* src) {
        u32 texels[16] = {};
        DxtUnpackAlpha8(texels, src);
        DxtPackAlpha4(dst, texels);
    });
}

void CopyDxtaToDxt5Alpha(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, ALPHA_WORDS,
                     [](u32* dst, const u32* src) { std::copy_n(src, ALPHA_WORDS, dst); });
}

// Makes the same texels transparent as in the source. Transparent texels need the mode with three colours, in which the
// old indices would mean other colours. So all opaque texels get the first colour.
void CopyDxt1Alpha(const ImgBltArea& area) {
    ForEachBlockPair(area, COLOR_WORDS, COLOR_WORDS, [](u32* dst, const u32* src) {
        const Opacity sourceOpacity = GetDxt1Opacity(src);
        if (sourceOpacity != Opacity::Mixed && sourceOpacity == GetDxt1Opacity(dst))
            return;
        // If the smaller colour comes first, the block has three colours.
        const u32 c0 = dst[0] & 0xFFFF;
        const u32 c1 = dst[0] >> 16;
        dst[0] = std::min(c0, c1) | std::max(c0, c1) << 16;
        // The mask has a 1 for each transparent texel, which needs index 3.
        const u32 transparentMask = HasFourColors(src) ? 0 : GetIndex3Mask(src);
        dst[1] = 3 * transparentMask;
    });
}

void CopyAlphaBlocks(const ImgBltArea& area) {
    ForEachBlockPair(area, BOTH_WORDS, BOTH_WORDS,
                     [](u32* dst, const u32* src) { std::copy_n(src, ALPHA_WORDS, dst); });
}

template <ImgFormat Format> constexpr auto ToArgb = Decode<Format, ImgArgb8888>;
template <ImgFormat Format> constexpr auto FromArgb = Encode<Format, ImgArgb8888>;
template <ImgFormat Format, u32 Variant> constexpr auto CompositeArgb = Composite<Format, ImgArgb8888, Variant>;
template <ImgFormat Format, u32 Variant> constexpr auto CompositeSameFormat = CompositeBlocks<Format, Format, Variant>;

// Target, source, variant, function.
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

    {IMG_DXT1, IMG_ARGB_8888, COLOR_ONLY, ReplaceInDxt1<0x00FFFFFF>},
    {IMG_DXT1, IMG_ARGB_8888, ALPHA_ONLY, ReplaceInDxt1<0xFF000000>},
    {IMG_DXT3, IMG_ARGB_8888, ALPHA_ONLY, ReplaceDxt3Alpha},
    {IMG_DXT5, IMG_ARGB_8888, ALPHA_ONLY, ReplaceDxt5Alpha},
    {IMG_DXT1, IMG_DXT1, ALPHA_ONLY, CopyDxt1Alpha},
    {IMG_DXT3, IMG_DXT3, ALPHA_ONLY, CopyAlphaBlocks},
    {IMG_DXT5, IMG_DXT5, ALPHA_ONLY, CopyAlphaBlocks},
    {IMG_DXT3, IMG_DXTA, ALPHA_ONLY, CopyDxtaToDxt3Alpha},
    {IMG_DXT5, IMG_DXTA, ALPHA_ONLY, CopyDxtaToDxt5Alpha},

    {IMG_DXT1, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXT1, BLEND>},
    {IMG_DXT2, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXT2, BLEND>},
    {IMG_DXT3, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXT3, BLEND>},
    {IMG_DXT4, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXT4, BLEND>},
    {IMG_DXT5, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXT5, BLEND>},
    {IMG_DXTA, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXTA, BLEND>},
    {IMG_DXTL, IMG_ARGB_8888, BLEND, CompositeArgb<IMG_DXTL, BLEND>},
    {IMG_DXT5, IMG_ARGB_4444, BLEND, Composite<IMG_DXT5, ImgArgb4444, BLEND>},
    {IMG_DXT1, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXT1, BLEND | COLOR_ONLY>},
    {IMG_DXT2, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXT2, BLEND | COLOR_ONLY>},
    {IMG_DXT3, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXT3, BLEND | COLOR_ONLY>},
    {IMG_DXT4, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXT4, BLEND | COLOR_ONLY>},
    {IMG_DXT5, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXT5, BLEND | COLOR_ONLY>},
    {IMG_DXTA, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXTA, BLEND | COLOR_ONLY>},
    {IMG_DXTL, IMG_ARGB_8888, BLEND | COLOR_ONLY, CompositeArgb<IMG_DXTL, BLEND | COLOR_ONLY>},

    {IMG_DXT1, IMG_DXT1, BLEND, CompositeSameFormat<IMG_DXT1, BLEND>},
    {IMG_DXT2, IMG_DXT2, BLEND, CompositeSameFormat<IMG_DXT2, BLEND>},
    {IMG_DXT3, IMG_DXT3, BLEND, CompositeSameFormat<IMG_DXT3, BLEND>},
    {IMG_DXT4, IMG_DXT4, BLEND, CompositeSameFormat<IMG_DXT4, BLEND>},
    {IMG_DXT5, IMG_DXT5, BLEND, CompositeSameFormat<IMG_DXT5, BLEND>},
    {IMG_DXTA, IMG_DXTA, BLEND, CopyBlocks<IMG_DXTA>},
    {IMG_DXTL, IMG_DXTL, BLEND, CopyBlocks<IMG_DXTL>},
    {IMG_DXT1, IMG_DXT1, BLEND | COLOR_ONLY, CompositeSameFormat<IMG_DXT1, BLEND | COLOR_ONLY>},
    {IMG_DXT2, IMG_DXT2, BLEND | COLOR_ONLY, CompositeSameFormat<IMG_DXT2, BLEND | COLOR_ONLY>},
    {IMG_DXT3, IMG_DXT3, BLEND | COLOR_ONLY, CompositeSameFormat<IMG_DXT3, BLEND | COLOR_ONLY>},
    {IMG_DXT4, IMG_DXT4, BLEND | COLOR_ONLY, CompositeSameFormat<IMG_DXT4, BLEND | COLOR_ONLY>},
    {IMG_DXT5, IMG_DXT5, BLEND | COLOR_ONLY, CompositeSameFormat<IMG_DXT5, BLEND | COLOR_ONLY>},
    {IMG_DXT5, IMG_DXT5, BLEND | ALPHA_ONLY, CompositeSameFormat<IMG_DXT5, BLEND | ALPHA_ONLY>},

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
