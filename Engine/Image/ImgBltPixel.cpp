/*
 * Converts, copies and composites pixels between uncompressed formats, with a table that names one
 * function for each set of target, source and variant. Most conversions meet in 32-bit ARGB: a
 * format's Widen rule turns its pixels into ARGB and its Narrow rule packs them again. BlitRows
 * runs such a pair over the rows, with vectors as wide as the processor allows. Formats of three
 * bytes, palettes and floats go pixel by pixel through ForEachPixel instead, and equal layouts are
 * copied as bytes.
 */
#include "Engine/Image/ImgBltKernels.h"
#include "Engine/Image/ImgPal.h"
#include "Engine/Image/ImgPixel.h"
#include "Engine/Image/ImgPrec.h"

#include <algorithm>

namespace {

// Going through memcpy lets src have any alignment, which matters because a row may start at any
// byte.
template <typename Packed> IMG_INLINE u32 Load(const u8* src) {
    Packed packed;
    std::memcpy(&packed, src, sizeof packed);
    return packed;
}

template <typename Packed> IMG_INLINE void Store(u8* dst, u32 pixel) {
    const Packed packed = static_cast<Packed>(pixel);
    std::memcpy(dst, &packed, sizeof packed);
}

// Reads N packed pixels and gives each its own 32-bit lane: eight 16-bit pixels take 16 bytes of
// the row and fill a 32-byte vector.
template <typename Packed, u32 N> IMG_INLINE ImgVector<u32, N> LoadMany(const u8* src) {
    ImgVector<Packed, N> packed;
    std::memcpy(&packed, src, sizeof packed);
    return __builtin_convertvector(packed, ImgVector<u32, N>);
}

// Each lane is cut to the size of Packed, so only its low bits reach the image.
template <typename Packed, u32 N> IMG_INLINE void StoreMany(u8* dst, ImgVector<u32, N> pixels) {
    const auto packed = __builtin_convertvector(pixels, ImgVector<Packed, N>);
    std::memcpy(dst, &packed, sizeof packed);
}

// Converts one row, N pixels at a time, and the rest one by one.
template <typename From, typename To> struct ConvertRow {
    // With a width of 21 and N = 8, the first loop converts pixels 0 to 15 and the second 16 to
    // 20. The same Widen and Narrow rules serve both loops, so they must accept a vector as well
    // as a single u32.
    template <u32 N> IMG_INLINE void Run(u8* dst, const u8* src, size_t width) {
        using In = typename From::Packed;
        using Out = typename To::Packed;
        size_t x = 0;
        // Testing x + N, not x, keeps a whole vector from reading or writing past the row's end. A
        // row narrower than N is left entirely to the second loop.
        for (; x + N <= width; x += N)
            StoreMany<Out, N>(dst + x * sizeof(Out), To::Narrow(From::Widen(LoadMany<In, N>(src + x * sizeof(In)))));
        for (; x < width; ++x)
            Store<Out>(dst + x * sizeof(Out), To::Narrow(From::Widen(Load<In>(src + x * sizeof(In)))));
    }
};

// Composites one row over another, N pixels at a time, and the rest one by one.
template <typename From, typename To> struct CompositeRow {
    template <u32 N> IMG_INLINE void Run(u8* dst, const u8* src, size_t width) {
        using In = typename From::Packed;
        using Out = typename To::Packed;
        size_t x = 0;
        for (; x + N <= width; x += N) {
            const auto source = From::Widen(LoadMany<In, N>(src + x * sizeof(In)));
            // The target is an input here, so dst must already hold valid pixels, unlike in
            // ConvertRow.
            const auto target = To::Widen(LoadMany<Out, N>(dst + x * sizeof(Out)));
            StoreMany<Out, N>(dst + x * sizeof(Out), To::Narrow(ImgComposite(source, target)));
        }
        for (; x < width; ++x) {
            const u32 source = From::Widen(Load<In>(src + x * sizeof(In)));
            const u32 target = To::Widen(Load<Out>(dst + x * sizeof(Out)));
            Store<Out>(dst + x * sizeof(Out), To::Narrow(ImgComposite(source, target)));
        }
    }
};

// This and Run are meant to be inlined into their callers, because that is how they take on the
// caller's target instruction set. A separate copy would be compiled for the baseline processor.
template <typename Row, u32 N = 8> IMG_INLINE void ProcessRows(const ImgBltArea& area) {
    u8* dst = area.dst;
    const u8* src = area.src;
    // The pitches are in bytes and may exceed the row's size; the padding after each row is
    // skipped.
    for (u32 y = 0; y < area.size.height; ++y, dst += area.dstPitch, src += area.srcPitch)
        Row::template Run<N>(dst, src, area.size.width);
}

#ifdef __x86_64__
// ProcessRows, compiled for processors whose registers hold eight pixels.
template <typename Row> [[gnu::target("avx2")]] void ProcessRowsAvx2(const ImgBltArea& area) {
    ProcessRows<Row>(area);
}

// ProcessRows, compiled for processors whose registers hold sixteen pixels.
template <typename Row> [[gnu::target("avx512bw")]] void ProcessRowsAvx512(const ImgBltArea& area) {
    ProcessRows<Row, 16>(area);
}

// The processor is checked once per blit, and the check has to come before the call: AVX code
// stops with an illegal instruction on a processor that lacks it.
template <typename Row> void BlitRows(const ImgBltArea& area) {
    // Narrow images keep to steps of eight, which leave at most 7 pixels per row to the one-by-one
    // loop, where steps of sixteen can leave 15.
    if (__builtin_cpu_supports("avx512bw") && area.size.width >= 64)
        ProcessRowsAvx512<Row>(area);
    else if (__builtin_cpu_supports("avx2"))
        ProcessRowsAvx2<Row>(area);
    else
        ProcessRows<Row>(area);
}
#else
template <typename Row> void BlitRows(const ImgBltArea& area) {
    ProcessRows<Row>(area);
}
#endif

// Calls convert(dst, src) for each pixel. For formats that have no rule in ImgPixel.h.
template <u32 DstBytes, u32 SrcBytes, typename Convert> void ForEachPixel(const ImgBltArea& area, Convert convert) {
    for (u32 y = 0; y < area.size.height; ++y) {
        // Widening y first keeps the product from wrapping at 32 bits: 70000 rows of 65536 bytes
        // come to more than 4 GB.
        u8* dst = area.dst + size_t(y) * area.dstPitch;
        const u8* src = area.src + size_t(y) * area.srcPitch;
        for (u32 x = 0; x < area.size.width; ++x, dst += DstBytes, src += SrcBytes)
            convert(dst, src);
    }
}

// Blue is stored first and alpha is set to opaque: the bytes 10 20 30 (hex) become 0xFF302010.
u32 Load888(const u8* src) {
    return 0xFF000000 | u32(src[2]) << 16 | u32(src[1]) << 8 | src[0];
}

void Store888(u8* dst, u32 argb) {
    dst[0] = static_cast<u8>(argb);
    dst[1] = static_cast<u8>(argb >> 8);
    dst[2] = static_cast<u8>(argb >> 16);
}

// Palettes have no partial alpha, so it is cut at half: 127 gives the transparent entry, 128 the
// colour's. Colours that narrow to the same 565 value share an index.
u8 FindPaletteIndex(const u8* lookup, u32 argb) {
    if (argb >> 24 < 128)
        return lookup[IMG_LOOKUP_TRANSPARENT];
    return lookup[ImgRgb565::Narrow(argb)];
}

template <u32 Bytes> void CopyPixels(const ImgBltArea& area) {
    ImgBltCopyRows(area, size_t(area.size.width) * Bytes, area.size.height);
}

void Widen888(const ImgBltArea& area) {
    ForEachPixel<4, 3>(area, [](u8* dst, const u8* src) { Store<u32>(dst, Load888(src)); });
}

void Narrow888(const ImgBltArea& area) {
    ForEachPixel<3, 4>(area, [](u8* dst, const u8* src) { Store888(dst, Load<u32>(src)); });
}

// Load888 makes the target opaque, so the composite needs no stored alpha.
void Composite888(const ImgBltArea& area) {
    ForEachPixel<3, 4>(area, [](u8* dst, const u8* src) { Store888(dst, ImgComposite(Load<u32>(src), Load888(dst))); });
}

// Floating-point intensities are from 0 to 1. Others are clamped.
void WidenFloat(const ImgBltArea& area) {
    ForEachPixel<4, 4>(area, [](u8* dst, const u8* src) {
        f32 value;
        std::memcpy(&value, src, sizeof value);
        // NaN and negative values fail the comparison and become 0, so the cast never sees a value
        // it can't convert. The fraction is dropped: 0.5 gives 127.5, stored as 127.
        const u32 grey = value > 0 ? static_cast<u32>(255 * std::min(value, 1.0f)) : 0;
        Store<u32>(dst, ImgL8::Widen(grey));
    });
}

// The palette must have an entry for every index in the source, which can go up to 255.
void WidenPalette(const ImgBltArea& area) {
    ForEachPixel<4, 1>(area, [&](u8* dst, const u8* src) { Store<u32>(dst, area.srcPalette[*src]); });
}

// The palette's alpha is dropped, so transparent entries show their stored colour.
void PaletteTo888(const ImgBltArea& area) {
    ForEachPixel<3, 1>(area, [&](u8* dst, const u8* src) { Store888(dst, area.srcPalette[*src]); });
}

void NarrowPalette(const ImgBltArea& area) {
    ForEachPixel<1, 4>(area, [&](u8* dst, const u8* src) { *dst = FindPaletteIndex(area.dstLookup, Load<u32>(src)); });
}

// The target index is turned into a colour, composited in ARGB and looked up again. dstPalette and
// dstLookup must therefore describe the same palette.
void CompositePalette(const ImgBltArea& area) {
    ForEachPixel<1, 4>(area, [&](u8* dst, const u8* src) {
        *dst = FindPaletteIndex(area.dstLookup, ImgComposite(Load<u32>(src), area.dstPalette[*dst]));
    });
}

// Nothing is mixed: a source entry with alpha of 128 or more replaces the target. Its colour goes
// through dstLookup because an index means something else in the other palette.
void OverlayPalette(const ImgBltArea& area) {
    ForEachPixel<1, 1>(area, [&](u8* dst, const u8* src) {
        const u32 source = area.srcPalette[*src];
        *dst = FindPaletteIndex(area.dstLookup, source >> 24 >= 128 ? source : area.dstPalette[*dst]);
    });
}

// The source's alpha bit selects one of the two pixels.
void Overlay1555(const ImgBltArea& area) {
    ForEachPixel<2, 2>(area, [](u8* dst, const u8* src) {
        // Pixels are little-endian, so the alpha bit is the top bit of the second byte: 0xFC00 is
        // copied, 0x7C00 leaves the target as it is.
        if (src[1] & 0x80)
            std::memcpy(dst, src, 2);
    });
}

// These are constant function pointers, which lets the table be constexpr. The processor check
// still runs inside each call.
template <typename From> constexpr auto Widen = BlitRows<ConvertRow<From, ImgArgb8888>>;
template <typename To> constexpr auto Narrow = BlitRows<ConvertRow<ImgArgb8888, To>>;
template <typename To> constexpr auto Composite = BlitRows<CompositeRow<ImgArgb8888, To>>;
// Both sides are widened to ARGB, composited there and narrowed back to their common format.
template <typename To> constexpr auto CompositeSame = BlitRows<CompositeRow<To, To>>;

// Variant 0 replaces the target without reading it. Some BLEND entries, such as RGB 565 onto
// itself, are plain copies too, as the source has no alpha to blend with.
constexpr u32 BLEND = IMG_BLT_BLEND;

// Target, source, variant, function.
constexpr ImgBlitter BLITTERS[] = {
    {IMG_ARGB_8888, IMG_ARGB_8888, 0, CopyPixels<4>},
    {IMG_XRGB_8888, IMG_XRGB_8888, 0, CopyPixels<4>},
    {IMG_ARGB_4444, IMG_ARGB_4444, 0, CopyPixels<2>},
    {IMG_ARGB_1555, IMG_ARGB_1555, 0, CopyPixels<2>},
    {IMG_RGB_888, IMG_RGB_888, 0, CopyPixels<3>},
    {IMG_RGB_565, IMG_RGB_565, 0, CopyPixels<2>},
    {IMG_RGB_555, IMG_RGB_555, 0, CopyPixels<2>},
    {IMG_R_32F, IMG_R_32F, 0, CopyPixels<4>},
    {IMG_AL_88, IMG_AL_88, 0, CopyPixels<2>},
    {IMG_AL_44, IMG_AL_44, 0, CopyPixels<1>},
    {IMG_AL_8, IMG_AL_8, 0, CopyPixels<1>},
    {IMG_L_8, IMG_L_8, 0, CopyPixels<1>},
    {IMG_A_8, IMG_A_8, 0, CopyPixels<1>},
    {IMG_P_8, IMG_P_8, 0, CopyPixels<1>},
    {IMG_VU_88, IMG_VU_88, 0, CopyPixels<2>},

    {IMG_ARGB_8888, IMG_XRGB_8888, 0, Widen<ImgXrgb8888>},
    {IMG_ARGB_8888, IMG_ARGB_4444, 0, Widen<ImgArgb4444>},
    {IMG_ARGB_8888, IMG_ARGB_1555, 0, Widen<ImgArgb1555>},
    {IMG_ARGB_8888, IMG_RGB_888, 0, Widen888},
    {IMG_ARGB_8888, IMG_RGB_565, 0, Widen<ImgRgb565>},
    {IMG_ARGB_8888, IMG_RGB_555, 0, Widen<ImgRgb555>},
    {IMG_ARGB_8888, IMG_R_32F, 0, WidenFloat},
    {IMG_ARGB_8888, IMG_AL_88, 0, Widen<ImgAl88>},
    {IMG_ARGB_8888, IMG_AL_44, 0, Widen<ImgAl44>},
    {IMG_ARGB_8888, IMG_AL_8, 0, Widen<ImgAl8>},
    {IMG_ARGB_8888, IMG_L_8, 0, Widen<ImgL8>},
    {IMG_ARGB_8888, IMG_A_8, 0, Widen<ImgA8>},
    {IMG_ARGB_8888, IMG_P_8, 0, WidenPalette},
    {IMG_ARGB_8888, IMG_VU_88, 0, Widen<ImgVu88>},

    {IMG_XRGB_8888, IMG_ARGB_8888, 0, CopyPixels<4>},
    {IMG_ARGB_4444, IMG_ARGB_8888, 0, Narrow<ImgArgb4444>},
    {IMG_ARGB_1555, IMG_ARGB_8888, 0, Narrow<ImgArgb1555>},
    {IMG_RGB_888, IMG_ARGB_8888, 0, Narrow888},
    {IMG_RGB_565, IMG_ARGB_8888, 0, Narrow<ImgRgb565>},
    {IMG_RGB_555, IMG_ARGB_8888, 0, Narrow<ImgRgb555>},
    {IMG_AL_88, IMG_ARGB_8888, 0, Narrow<ImgAl88>},
    {IMG_AL_44, IMG_ARGB_8888, 0, Narrow<ImgAl44>},
    {IMG_AL_8, IMG_ARGB_8888, 0, Narrow<ImgAl8>},
    {IMG_L_8, IMG_ARGB_8888, 0, Narrow<ImgL8>},
    {IMG_A_8, IMG_ARGB_8888, 0, Narrow<ImgA8>},
    {IMG_P_8, IMG_ARGB_8888, 0, NarrowPalette},
    {IMG_VU_88, IMG_ARGB_8888, 0, Narrow<ImgVu88>},

    {IMG_RGB_888, IMG_P_8, 0, PaletteTo888},
    {IMG_ARGB_4444, IMG_A_8, 0, BlitRows<ConvertRow<ImgA8, ImgArgb4444>>},
    {IMG_RGB_565, IMG_L_8, 0, BlitRows<ConvertRow<ImgL8, ImgRgb565>>},

    // In XRGB 8888, the unused byte is treated as the alpha.
    {IMG_ARGB_8888, IMG_ARGB_8888, BLEND, Composite<ImgArgb8888>},
    {IMG_XRGB_8888, IMG_ARGB_8888, BLEND, Composite<ImgArgb8888>},
    {IMG_ARGB_4444, IMG_ARGB_8888, BLEND, Composite<ImgArgb4444>},
    {IMG_ARGB_1555, IMG_ARGB_8888, BLEND, Composite<ImgArgb1555>},
    {IMG_RGB_888, IMG_ARGB_8888, BLEND, Composite888},
    {IMG_RGB_565, IMG_ARGB_8888, BLEND, Composite<ImgRgb565>},
    {IMG_RGB_555, IMG_ARGB_8888, BLEND, Composite<ImgRgb555>},
    {IMG_AL_88, IMG_ARGB_8888, BLEND, Composite<ImgAl88>},
    {IMG_AL_44, IMG_ARGB_8888, BLEND, Composite<ImgAl44>},
    {IMG_AL_8, IMG_ARGB_8888, BLEND, Composite<ImgAl8>},
    {IMG_L_8, IMG_ARGB_8888, BLEND, Composite<ImgL8>},
    {IMG_A_8, IMG_ARGB_8888, BLEND, Composite<ImgA8>},
    {IMG_P_8, IMG_ARGB_8888, BLEND, CompositePalette},

    {IMG_XRGB_8888, IMG_XRGB_8888, BLEND, Composite<ImgArgb8888>},
    {IMG_ARGB_4444, IMG_ARGB_4444, BLEND, CompositeSame<ImgArgb4444>},
    {IMG_ARGB_1555, IMG_ARGB_1555, BLEND, Overlay1555},
    {IMG_RGB_888, IMG_RGB_888, BLEND, CopyPixels<3>},
    {IMG_RGB_565, IMG_RGB_565, BLEND, CopyPixels<2>},
    {IMG_RGB_555, IMG_RGB_555, BLEND, CopyPixels<2>},
    {IMG_AL_88, IMG_AL_88, BLEND, CompositeSame<ImgAl88>},
    {IMG_AL_44, IMG_AL_44, BLEND, CompositeSame<ImgAl44>},
    {IMG_AL_8, IMG_AL_8, BLEND, CompositeSame<ImgAl8>},
    {IMG_L_8, IMG_L_8, BLEND, CopyPixels<1>},
    {IMG_A_8, IMG_A_8, BLEND, CompositeSame<ImgA8>},
    {IMG_P_8, IMG_P_8, BLEND, OverlayPalette},
    {IMG_VU_88, IMG_VU_88, BLEND, CopyPixels<2>},
};

}  // namespace

// The caller gives the row's bytes and the number of rows; area.size is not read.
void ImgBltCopyRows(const ImgBltArea& area, size_t rowBytes, size_t rowCount) {
    // Without padding on either side, the image is one block: 50 rows of 400 bytes move as 20000.
    // If either pitch is 512, rows are copied singly and the target's padding stays untouched.
    if (area.dstPitch == rowBytes && area.srcPitch == rowBytes) {
        // Here memmove allows the two images to overlap as a whole; in the loop below it covers
        // overlap only within one row.
        std::memmove(area.dst, area.src, rowBytes * rowCount);
        return;
    }
    for (size_t row = 0; row < rowCount; ++row)
        std::memmove(area.dst + row * area.dstPitch, area.src + row * area.srcPitch, rowBytes);
}

// The span refers to a constant array that lives as long as the program, so callers may keep it.
std::span<const ImgBlitter> ImgBltPixelBlitters() {
    return BLITTERS;
}
