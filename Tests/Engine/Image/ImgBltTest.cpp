/*
 * Checks the image converter against reference images that are read and written one pixel at a
 * time. Formats that store pixels separately must match the reference byte for byte, while block
 * and palette formats only have to stay below an average error. Further tests cover blending, the
 * number of passes, chains of mip levels, and conversions that must end the program. Nearly all of
 * them go through one helper, which converts a single level between two images of the same size.
 */
#include "Engine/Image/ImgBlt.h"

#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgPixel.h"
#include "Engine/Image/ImgPrec.h"
#include "Tests/Engine/Image/ImgReference.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>

namespace {

// Both images must have the same size, because only that of the source is passed on. Returns the
// number of passes that the converter needed.
u32 Convert(RefImage& target, const RefImage& source, u32 variant = 0) {
    u8* dst = target.bytes.data();
    const u8* src = source.bytes.data();
    u32 passes = 0;
    ImgBltConvert(&dst, target.palette, target.format, nullptr, &src, source.palette, source.format, nullptr,
                  source.size, 1, variant, &passes);
    return passes;
}

// Lossy means here that the stored bytes depend on choices of the encoder, so that only errors can
// be measured. Formats such as RGB 565 lose precision too, but in a predictable way, and are
// compared exactly.
bool IsLossy(ImgFormat format) {
    return (ImgFmtGetFlags(format) & IMG_FMT_BLOCK) || format == IMG_P_8;
}

const u32* GetPalette(ImgFormat format) {
    return format == IMG_P_8 ? RefPalette().data() : nullptr;
}

// Returns what a lossy format keeps of a colour, apart from the errors of its compression.
RefColor GetKeptColor(ImgFormat format, RefColor color) {
    switch (format) {
    case IMG_P_8:
        // The palette format has only visible and invisible pixels: alpha 127 gives transparent
        // black, and 128 gives an opaque colour.
        if (color.alpha < 128)
            return {0, 0, 0, 0};
        color.alpha = 255;
        return color;
    case IMG_DXT1: color.alpha = color.alpha < 128 ? 0 : 255; return color;
    // This format stores no colour, and is expected to read as white.
    case IMG_DXTA: return {255, 255, 255, color.alpha};
    case IMG_DXTL:
    case IMG_DXTN: color.alpha = 255; return color;
    default: return color;
    }
}

std::string DescribeConversion(ImgFormat source, ImgFormat target) {
    std::string text;
    // Test messages need narrow characters. The cast keeps the names intact as long as they are
    // plain ASCII.
    for (const char16_t* name : {ImgFmtGetName(source), u" to ", ImgFmtGetName(target)})
        for (; *name; ++name)
            text += char(*name);
    return text;
}

std::vector<ImgFormat> AllFormats() {
    std::vector<ImgFormat> formats;
    for (u32 i = 0; i < IMG_FORMAT_COUNT; ++i)
        formats.push_back(ImgFormat(i));
    return formats;
}

}  // namespace

TEST(ImgBlt, ConvertsBetweenAllFormats) {
    // The image has complete and partial blocks, and its width isn't a multiple of what vector instructions process.
    const ImgSize size = {22, 9};
    const RefImage testImage = RefTestImage(size);
    for (ImgFormat sourceFormat : AllFormats()) {
        RefImage source(sourceFormat, size, GetPalette(sourceFormat));
        // Lossy sources are filled by the converter itself, as their pixels can't be set one by
        // one. They already differ from the test image, which is why the results below are
        // compared with the source instead.
        if (IsLossy(source.format)) {
            Convert(source, testImage);
        } else {
            for (u32 i = 0; i < size.width * size.height; ++i)
                source.Set(i % size.width, i / size.width, testImage.Get(i % size.width, i / size.width));
        }
        for (ImgFormat targetFormat : AllFormats()) {
            if (targetFormat == IMG_R_32F && sourceFormat != targetFormat)
                continue;  // can't be a target
            SCOPED_TRACE(DescribeConversion(sourceFormat, targetFormat));
            RefImage target(targetFormat, size, GetPalette(targetFormat));
            Convert(target, source);
            // The same format must give an exact copy. Lossy formats must not be compressed a
            // second time.
            if (sourceFormat == targetFormat) {
                EXPECT_EQ(target.bytes, source.bytes);
                continue;
            }
            // Starting from the result leaves bits that Set doesn't write equal. In exact formats,
            // the loop then replaces each pixel by its reference. In lossy formats nothing is
            // replaced, so the comparison of bytes can't fail and the two error sums decide.
            RefImage expected = target;
            f64 colorError = 0;
            f64 alphaError = 0;
            for (u32 y = 0; y < size.height; ++y) {
                for (u32 x = 0; x < size.width; ++x) {
                    const RefColor sourceColor = source.Get(x, y);
                    if (!IsLossy(target.format)) {
                        expected.Set(x, y, sourceColor);
                        continue;
                    }
                    const RefColor expectedColor = GetKeptColor(target.format, sourceColor);
                    const RefColor actualColor = target.Get(x, y);
                    if (expectedColor.alpha != 0) {
                        const f64 weight = expectedColor.alpha / 255.0;  // invisible colours don't count
                        colorError += weight * (std::abs(expectedColor.red - actualColor.red) +
                                                std::abs(expectedColor.green - actualColor.green) +
                                                std::abs(expectedColor.blue - actualColor.blue));
                    }
                    alphaError += std::abs(expectedColor.alpha - actualColor.alpha);
                }
            }
            EXPECT_EQ(target.bytes, expected.bytes);
            // The limits are averages over 198 pixels. The colour error is also divided by its
            // three channels, while alpha has a stricter limit of its own.
            const f64 pixels = size.width * size.height;
            EXPECT_LT(colorError / pixels / 3, 14);
            EXPECT_LT(alphaError / pixels, 5);
        }
    }
}

// A new image doesn't have to be cleared before another one is copied over all of it.
TEST(ImgBlt, ConversionOverwritesOldContentsCompletely) {
    const ImgSize size = {22, 9};
    for (ImgFormat sourceFormat : AllFormats()) {
        for (ImgFormat targetFormat : AllFormats()) {
            // The converter ends the program if there is no way between two formats, so ask first.
            if (!ImgBltHasRoute(targetFormat, sourceFormat, 0))
                continue;
            const RefImage source(sourceFormat, size, GetPalette(sourceFormat));
            RefImage black(targetFormat, size, GetPalette(targetFormat)), white = black;
            // The two targets start with opposite bits. Whatever the conversion leaves unwritten,
            // including unused bits of a pixel, makes the results differ.
            std::ranges::fill(black.bytes, u8(0));
            std::ranges::fill(white.bytes, u8(0xFF));
            Convert(black, source);
            Convert(white, source);
            EXPECT_EQ(black.bytes, white.bytes) << DescribeConversion(source.format, black.format);
        }
    }
}

TEST(ImgBlt, ImageConversionMatchesPixelConversion) {
    for (ImgFormat format : {IMG_ARGB_4444, IMG_ARGB_1555, IMG_RGB_565, IMG_RGB_555, IMG_AL_88, IMG_AL_44, IMG_AL_8,
                             IMG_L_8, IMG_A_8}) {
        const u32 bytes = ImgFmtGetBitsPerPixel(format) / 8;
        // One pixel for each possible value: 256 for formats of one byte, and 65536 for two.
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
            // Convert it back.
            if (!(ImgFmtGetFlags(format) & IMG_FMT_LUMINANCE) && format != IMG_RGB_555) {
                // RGB 555 can't take part in this because its top bit is unused: 0 and 0x8000 are
                // the same colour, so the way back can't tell them apart.
                ASSERT_EQ(ImgFmtConvertPixel(format, IMG_ARGB_8888, pixels[i]), i);
            }
        }
    }
}

TEST(ImgBlt, CompositesWithWeightsFromTable) {
    // Composite every alpha over every pair of values, with the vectorised code.
    RefImage source(IMG_ARGB_8888, {256 * 256, 1});
    RefImage target = source;
    u32* sourcePixels = reinterpret_cast<u32*>(source.bytes.data());
    u32* targetPixels = reinterpret_cast<u32*>(target.bytes.data());
    for (u32 alpha = 0; alpha < 256; ++alpha) {
        for (u32 i = 0; i < 65536; ++i) {
            // The low byte of the index is the new grey value and the high byte the old one: pixel
            // 0x1234 puts 0x34 over 0x12. The multiplication copies the value into all three
            // colour channels. The target has to be filled again for each alpha, since blending
            // overwrites it.
            sourcePixels[i] = alpha << 24 | (i & 0xFF) * 0x010101;
            targetPixels[i] = 0x40000000 | (i >> 8) * 0x010101;
        }
        Convert(target, source, IMG_BLT_BLEND);
        const u32 weight = ImgAlphaToWeight(alpha);
        for (u32 i = 0; i < 65536; ++i) {
            // The weights of the new and the old value always add up to 15.
            const u32 value = ImgAlphaWeight[weight][i & 0xFF] + ImgAlphaWeight[15 - weight][i >> 8];
            ASSERT_EQ(targetPixels[i], std::max(alpha, 0x40u) << 24 | value * 0x010101) << alpha << " over " << i;
        }
    }
}

TEST(ImgBlt, CompositesIntoEveryFormat) {
    const ImgSize size = {22, 9};
    const RefImage testImage = RefTestImage(size);
    for (ImgFormat format : AllFormats()) {
        if (format == IMG_R_32F || format == IMG_VU_88 || format == IMG_DXTN)
            continue;
        SCOPED_TRACE(DescribeConversion(IMG_ARGB_8888, format));
        RefImage background(IMG_ARGB_8888, size);
        for (u32 i = 0; i < size.width * size.height; ++i)
            background.Set(i % size.width, i / size.width, {40, 90, 200, 150});
        RefImage target(format, size, GetPalette(format));
        Convert(target, background);
        // Blending starts from what the format has kept of the background, not from the background
        // itself. So the old colours must be read from this copy, before the target is changed.
        const RefImage before = target;
        Convert(target, testImage, IMG_BLT_BLEND);

        RefImage expected = target;
        f64 error = 0;
        for (u32 y = 0; y < size.height; ++y) {
            for (u32 x = 0; x < size.width; ++x) {
                const RefColor sourceColor = testImage.Get(x, y);
                const RefColor oldColor = before.Get(x, y);
                // Rounds alpha to a weight from 0 to 15. Alpha 128 gives 2048 / 255 = 8, which
                // leaves 7 for the old colour; alpha 8 still gives 0, and 247 is the first to give
                // 15.
                const int weight = (15 * sourceColor.alpha + 128) / 255;
                const auto mix = [&](int sourceValue, int oldValue) {
                    return int(ImgAlphaWeight[weight][sourceValue] + ImgAlphaWeight[15 - weight][oldValue]);
                };
                const RefColor mixed = {mix(sourceColor.red, oldColor.red), mix(sourceColor.green, oldColor.green),
                                        mix(sourceColor.blue, oldColor.blue),
                                        std::max(sourceColor.alpha, oldColor.alpha)};
                if (!IsLossy(format)) {
                    expected.Set(x, y, mixed);
                    continue;
                }
                const RefColor actualColor = target.Get(x, y);
                const RefColor expectedColor = GetKeptColor(format, mixed);
                error +=
                    std::abs(expectedColor.red - actualColor.red) + std::abs(expectedColor.green - actualColor.green) +
                    std::abs(expectedColor.blue - actualColor.blue) + std::abs(expectedColor.alpha - actualColor.alpha);
            }
        }
        // The fourth byte of these pixels is unused, so blending may leave any value there.
        if (format == IMG_XRGB_8888) {
            for (size_t i = 3; i < target.bytes.size(); i += 4)
                expected.bytes[i] = target.bytes[i];
        }
        EXPECT_EQ(target.bytes, expected.bytes);
        EXPECT_LT(error / 4 / (size.width * size.height), 13);
    }
}

TEST(ImgBlt, UsesSecondPassOnlyIfNecessary) {
    // Index 1 is the only white entry. The entries that aren't listed are 0.
    const u32 otherPalette[256] = {0xFF102030, 0xFFFFFFFF};
    RefImage grey(IMG_L_8, {4, 4});
    RefImage color(IMG_RGB_565, {4, 4});
    EXPECT_EQ(Convert(color, grey), 1u);
    EXPECT_EQ(Convert(grey, color), 2u);

    // The indices stay the same with the same palette, and are chosen again for another one.
    RefImage indexed(IMG_P_8, {4, 4}, RefPalette().data());
    std::fill(indexed.bytes.begin(), indexed.bytes.end(), u8(215));  // white
    RefImage samePalette = indexed;
    RefImage converted(IMG_P_8, {4, 4}, otherPalette);
    EXPECT_EQ(Convert(samePalette, indexed), 1u);
    EXPECT_EQ(samePalette.bytes[0], 215);
    EXPECT_EQ(Convert(converted, indexed), 2u);
    // The colour was looked up again: white has index 215 in the old palette, but 1 in the new
    // one.
    EXPECT_EQ(converted.bytes[0], 1);
}

TEST(ImgBlt, ConvertsAllLevels) {
    const ImgSize size = {256, 64};
    std::vector<std::vector<u8>> source, target;
    std::vector<u8*> sourceLevels, targetLevels;
    // Width 256 needs nine levels to get down to 1. The height is 1 from level 6 on and must stay
    // there. The collected pointers remain valid when the outer vectors grow, because moving the
    // inner vectors keeps their buffers.
    for (u32 level = 0; level < 9; ++level) {
        source.emplace_back(ImgCalcLevelBytes(IMG_RGB_555, size, level), u8(0xFF));
        target.emplace_back(ImgCalcLevelBytes(IMG_L_8, size, level));
        sourceLevels.push_back(source.back().data());
        targetLevels.push_back(target.back().data());
    }
    ImgBltConvert(targetLevels.data(), nullptr, IMG_L_8, nullptr, sourceLevels.data(), nullptr, IMG_RGB_555, nullptr,
                  size, 9, 0, nullptr);
    // The targets were created with zeros, so 255 shows that even the last level, a single pixel,
    // was converted from white.
    EXPECT_EQ(target[8], std::vector<u8>{255});
}

TEST(ImgBltDeathTest, InvalidConversionsAreFatal) {
    u8 pixels[64] = {};
    // Only the first level has memory. The list has 17 entries to match the largest level count
    // used below, which the converter must refuse.
    u8* levels[17] = {pixels};
    const auto convert = [&](ImgFormat target, ImgFormat source, u32 levelCount, u32 variant) {
        ImgBltConvert(levels, nullptr, target, nullptr, levels, nullptr, source, nullptr, {1, 1}, levelCount, variant,
                      nullptr);
    };
    // Each call runs in a child process, which must exit with code 1 and print a message that
    // contains the given word.
    EXPECT_EXIT(convert(IMG_R_32F, IMG_L_8, 1, 0), testing::ExitedWithCode(1), "second");
    EXPECT_EXIT(convert(IMG_VU_88, IMG_ARGB_8888, 1, IMG_BLT_BLEND), testing::ExitedWithCode(1), "second");
    EXPECT_EXIT(convert(IMG_P_8, IMG_L_8, 1, 0), testing::ExitedWithCode(1), "Palette");
    // The formats are the same here, so that the number of levels is the only thing to reject.
    EXPECT_EXIT(convert(IMG_L_8, IMG_L_8, 17, 0), testing::ExitedWithCode(1), "levelCount");
}
