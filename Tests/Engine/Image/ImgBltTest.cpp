#include "Engine/Image/ImgBlt.h"

#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgPixel.h"
#include "Engine/Image/ImgPrec.h"
#include "Tests/Engine/Image/ImgReference.h"

#include <cmath>

namespace {

u32 Convert(RefImage& target, const RefImage& source, u32 variant = 0) {
    u8* dst = target.bytes.data();
    const u8* src = source.bytes.data();
    u32 passes = 0;
    ImgBltConvert(&dst, target.palette, target.format, nullptr, &src, source.palette, source.format, nullptr,
                  source.size, 1, variant, &passes);
    return passes;
}

bool IsLossy(ImgFormat format) {
    return (ImgFmtGetFlags(format) & IMG_FMT_BLOCK) || format == IMG_P_8;
}

const u32* PaletteOf(ImgFormat format) {
    return format == IMG_P_8 ? RefPalette().data() : nullptr;
}

// What a lossy format can keep of a colour, if it were exact.
RefColor Keep(ImgFormat format, RefColor c) {
    switch (format) {
    case IMG_P_8:
        if (c.alpha < 128)
            return {0, 0, 0, 0};
        c.alpha = 255;
        return c;
    case IMG_DXT1: c.alpha = c.alpha < 128 ? 0 : 255; return c;
    case IMG_DXTA: return {255, 255, 255, c.alpha};
    case IMG_DXTL:
    case IMG_DXTN: c.alpha = 255; return c;
    default: return c;
    }
}

std::string Pair(ImgFormat source, ImgFormat target) {
    std::string text;
    for (const char16_t* name : {ImgFmtGetName(source), u" to ", ImgFmtGetName(target)})
        for (; *name; ++name)
            text += char(*name);
    return text;
}

}  // namespace

TEST(ImgBlt, EveryFormatConvertsIntoEveryOther) {
    const ImgSize size = {22, 9};  // whole and cut blocks, and rows that no register divides
    const RefImage picture = RefPicture(size);
    for (u32 s = 0; s < IMG_FORMATS; ++s) {
        RefImage source(ImgFormat(s), size, PaletteOf(ImgFormat(s)));
        if (IsLossy(source.format)) {
            Convert(source, picture);
        } else {
            for (u32 i = 0; i < size.width * size.height; ++i)
                source.Set(i % size.width, i / size.width, picture.Get(i % size.width, i / size.width));
        }
        for (u32 t = 0; t < IMG_FORMATS; ++t) {
            if (t == IMG_R_32F && s != t)
                continue;  // only ever a source
            SCOPED_TRACE(Pair(ImgFormat(s), ImgFormat(t)));
            RefImage target(ImgFormat(t), size, PaletteOf(ImgFormat(t)));
            Convert(target, source);
            if (s == t) {
                EXPECT_EQ(target.bytes, source.bytes);
                continue;
            }
            RefImage expected = target;
            f64 colorError = 0;
            f64 alphaError = 0;
            for (u32 y = 0; y < size.height; ++y) {
                for (u32 x = 0; x < size.width; ++x) {
                    const RefColor from = source.Get(x, y);
                    if (!IsLossy(target.format)) {
                        expected.Set(x, y, from);
                        continue;
                    }
                    const RefColor want = Keep(target.format, from);
                    const RefColor have = target.Get(x, y);
                    if (want.alpha != 0) {
                        const f64 weight = want.alpha / 255.0;  // colours that can't be seen don't count
                        colorError += weight * (std::abs(want.red - have.red) + std::abs(want.green - have.green) +
                                                std::abs(want.blue - have.blue));
                    }
                    alphaError += std::abs(want.alpha - have.alpha);
                }
            }
            EXPECT_EQ(target.bytes, expected.bytes);
            const f64 pixels = size.width * size.height;
            EXPECT_LT(colorError / pixels / 3, 14);
            EXPECT_LT(alphaError / pixels, 5);
        }
    }
}

// So a new picture needs no clearing before one is copied over all of it.
TEST(ImgBlt, NothingShinesThroughWhatIsCopiedWhole) {
    const ImgSize size = {22, 9};
    for (u32 s = 0; s < IMG_FORMATS; ++s)
        for (u32 t = 0; t < IMG_FORMATS; ++t) {
            if (!ImgBltHasRoute(ImgFormat(t), ImgFormat(s), 0))
                continue;
            const RefImage source(ImgFormat(s), size, PaletteOf(ImgFormat(s)));
            RefImage black(ImgFormat(t), size, PaletteOf(ImgFormat(t))), white = black;
            std::ranges::fill(black.bytes, u8(0));
            std::ranges::fill(white.bytes, u8(0xFF));
            Convert(black, source);
            Convert(white, source);
            EXPECT_EQ(black.bytes, white.bytes) << Pair(source.format, black.format);
        }
}

TEST(ImgBlt, WideningAgreesWithThePixelRuleForEveryValue) {
    for (ImgFormat format : {IMG_ARGB_4444, IMG_ARGB_1555, IMG_RGB_565, IMG_RGB_555, IMG_AL_88, IMG_AL_44, IMG_AL_8,
                             IMG_L_8, IMG_A_8}) {
        const u32 bytes = ImgFmtGetBitsPerPixel(format) / 8;
        const ImgSize size = {1u << (8 * bytes), 1};
        RefImage source(format, size);
        for (u32 i = 0; i < size.width; ++i)
            std::memcpy(&source.bytes[i * bytes], &i, bytes);
        RefImage target(IMG_ARGB_8888, size);
        Convert(target, source);
        const u32* pixels = reinterpret_cast<const u32*>(target.bytes.data());
        for (u32 i = 0; i < size.width; ++i) {
            ASSERT_EQ(pixels[i], ImgFmtConvertPixel(IMG_ARGB_8888, format, i))
                << "format " << format << ", pixel " << i;
            // And back again.
            if (!(ImgFmtGetFlags(format) & IMG_FMT_LUMINANCE) && format != IMG_RGB_555) {
                ASSERT_EQ(ImgFmtConvertPixel(format, IMG_ARGB_8888, pixels[i]), i);
            }
        }
    }
}

TEST(ImgBlt, CompositingFollowsTheWeightTable) {
    // Every alpha over every pair of values, by the fast code for many pixels.
    RefImage source(IMG_ARGB_8888, {256 * 256, 1});
    RefImage target = source;
    u32* from = reinterpret_cast<u32*>(source.bytes.data());
    u32* to = reinterpret_cast<u32*>(target.bytes.data());
    for (u32 alpha = 0; alpha < 256; ++alpha) {
        for (u32 i = 0; i < 65536; ++i) {
            from[i] = alpha << 24 | (i & 0xFF) * 0x010101;
            to[i] = 0x40000000 | (i >> 8) * 0x010101;
        }
        Convert(target, source, IMG_BLT_BLEND);
        const u32 weight = ImgAlphaToWeight(alpha);
        for (u32 i = 0; i < 65536; ++i) {
            const u32 value = ImgAlphaWeight[weight][i & 0xFF] + ImgAlphaWeight[15 - weight][i >> 8];
            ASSERT_EQ(to[i], std::max(alpha, 0x40u) << 24 | value * 0x010101) << alpha << " over " << i;
        }
    }
}

TEST(ImgBlt, CompositingIntoEveryFormat) {
    const ImgSize size = {22, 9};
    const RefImage picture = RefPicture(size);
    for (u32 t = 0; t < IMG_FORMATS; ++t) {
        const ImgFormat format = ImgFormat(t);
        if (format == IMG_R_32F || format == IMG_VU_88 || format == IMG_DXTN)
            continue;
        SCOPED_TRACE(Pair(IMG_ARGB_8888, format));
        RefImage plain(IMG_ARGB_8888, size);
        for (u32 i = 0; i < size.width * size.height; ++i)
            plain.Set(i % size.width, i / size.width, {40, 90, 200, 150});
        RefImage target(format, size, PaletteOf(format));
        Convert(target, plain);
        const RefImage before = target;
        Convert(target, picture, IMG_BLT_BLEND);

        RefImage expected = target;
        f64 error = 0;
        for (u32 y = 0; y < size.height; ++y) {
            for (u32 x = 0; x < size.width; ++x) {
                const RefColor over = picture.Get(x, y);
                const RefColor under = before.Get(x, y);
                const int w = (15 * over.alpha + 128) / 255;
                const auto mix = [&](int a, int b) { return int(ImgAlphaWeight[w][a] + ImgAlphaWeight[15 - w][b]); };
                const RefColor mixed = {mix(over.red, under.red), mix(over.green, under.green),
                                        mix(over.blue, under.blue), std::max(over.alpha, under.alpha)};
                if (!IsLossy(format)) {
                    expected.Set(x, y, mixed);
                    continue;
                }
                const RefColor have = target.Get(x, y);
                const RefColor want = Keep(format, mixed);
                error += std::abs(want.red - have.red) + std::abs(want.green - have.green) +
                         std::abs(want.blue - have.blue) + std::abs(want.alpha - have.alpha);
            }
        }
        if (format == IMG_XRGB_8888) {
            for (size_t i = 3; i < target.bytes.size(); i += 4)
                expected.bytes[i] = target.bytes[i];
        }
        EXPECT_EQ(target.bytes, expected.bytes);
        EXPECT_LT(error / 4 / (size.width * size.height), 13);
    }
}

TEST(ImgBlt, RoutesAndPasses) {
    const u32 reversed[256] = {0xFF102030, 0xFFFFFFFF};
    RefImage grey(IMG_L_8, {4, 4});
    RefImage color(IMG_RGB_565, {4, 4});
    EXPECT_EQ(Convert(color, grey), 1u);
    EXPECT_EQ(Convert(grey, color), 2u);

    // Indices stay within one palette; another palette chooses them anew.
    RefImage indexed(IMG_P_8, {4, 4}, RefPalette().data());
    std::fill(indexed.bytes.begin(), indexed.bytes.end(), u8(215));  // white
    RefImage same = indexed;
    RefImage other(IMG_P_8, {4, 4}, reversed);
    EXPECT_EQ(Convert(same, indexed), 1u);
    EXPECT_EQ(same.bytes[0], 215);
    EXPECT_EQ(Convert(other, indexed), 2u);
    EXPECT_EQ(other.bytes[0], 1);

    // All levels, down to one pixel in both directions.
    const ImgSize size = {256, 64};
    std::vector<std::vector<u8>> from, to;
    std::vector<u8*> src, dst;
    for (u32 level = 0; level < 9; ++level) {
        from.emplace_back(ImgCalcLevelBytes(IMG_RGB_555, size, level), u8(0xFF));
        to.emplace_back(ImgCalcLevelBytes(IMG_L_8, size, level));
        src.push_back(from.back().data());
        dst.push_back(to.back().data());
    }
    ImgBltConvert(dst.data(), nullptr, IMG_L_8, nullptr, src.data(), nullptr, IMG_RGB_555, nullptr, size, 9, 0,
                  nullptr);
    EXPECT_EQ(to[8], std::vector<u8>{255});
}

TEST(ImgBltDeathTest, RefusesWhatCannotBe) {
    u8 pixels[64] = {};
    u8* levels[17] = {pixels};
    const auto convert = [&](ImgFormat target, ImgFormat source, u32 count, u32 variant) {
        ImgBltConvert(levels, nullptr, target, nullptr, levels, nullptr, source, nullptr, {1, 1}, count, variant,
                      nullptr);
    };
    EXPECT_EXIT(convert(IMG_R_32F, IMG_L_8, 1, 0), testing::ExitedWithCode(1), "second");
    EXPECT_EXIT(convert(IMG_VU_88, IMG_ARGB_8888, 1, IMG_BLT_BLEND), testing::ExitedWithCode(1), "second");
    EXPECT_EXIT(convert(IMG_P_8, IMG_L_8, 1, 0), testing::ExitedWithCode(1), "Palette");
    EXPECT_EXIT(convert(IMG_L_8, IMG_L_8, 17, 0), testing::ExitedWithCode(1), "levels");
}
