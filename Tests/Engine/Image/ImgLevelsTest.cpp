/*
 * Tests the engine's operations on image levels: generating, flipping, recolouring, copying,
 * scaling, sampling and compressing them. Most tests build a Chain, pass its level pointers to one
 * engine function, and read the result with RefImage::Get, which has its own decoder. An error in
 * an engine decoder therefore can't hide an error in the function under test. Expected values are
 * either worked out by hand or taken from a second chain that was built another way.
 */
#include "Base/rtl/Array.h"
#include "Base/rtl/Math.h"
#include "Engine/Image/ImgAdj.h"
#include "Engine/Image/ImgAtex.h"
#include "Engine/Image/ImgAtexBloat.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgBltRect.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Image/ImgFlip.h"
#include "Engine/Image/ImgMip.h"
#include "Engine/Image/ImgSample.h"
#include "Engine/Image/ImgScale.h"
#include "Engine/Image/ImgUnpack.h"
#include "Tests/Engine/Image/ImgReference.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// An image with all its levels, which are initialised with zeros.
struct Chain {
    Chain(ImgFormat format, const ImgSize& size) : format(format), size(size), count(ImgCalcMipLevels(size)) {
        for (u32 level = 0; level < count; ++level) {
            images.emplace_back(format, ImgCalcLevelSize(size, level));
            // The vector of images may move its elements as it grows. Moving an image keeps its
            // pixel buffer, so the pointers collected here stay valid; copying the elements would
            // break them.
            levels.push_back(images.back().bytes.data());
        }
    }
    // Converts an image to the format, and generates the smaller levels.
    Chain(ImgFormat format, const RefImage& image) : Chain(format, image.size) {
        const u8* source = image.bytes.data();
        // Fills only level 0. The smaller levels stay zero until GenerateLevels runs.
        ImgBltConvert(levels.data(), nullptr, format, nullptr, &source, nullptr, image.format, nullptr, size, 1, 0,
                      nullptr);
        GenerateLevels();
    }
    // Level 0 must be complete before this call, and the call must be repeated after pixels of
    // level 0 change.
    void GenerateLevels() { ImgMipGenerate(levels.data(), format, size, nullptr, 1, count); }

    ImgFormat format;
    ImgSize size;
    u32 count;
    std::vector<RefImage> images;
    // Points into the buffers of images. A copied Chain would still point at the pixels of the
    // original.
    std::vector<u8*> levels;
};

// Stops after the row in which a check fails, so a broken image doesn't flood the log. HasFailure
// covers the whole test: after a failure, later calls visit nothing, including those that fill
// images. Look at the first message of a failed test.
template <typename Visit>
void ForEachPixel(const ImgSize& size, Visit visit) {
    for (u32 y = 0; y < size.height && !testing::Test::HasFailure(); ++y)
        for (u32 x = 0; x < size.width; ++x)
            visit(x, y);
}

int MaxDifference(const RefColor& a, const RefColor& b) {
    return std::max({abs(a.red - b.red), abs(a.green - b.green), abs(a.blue - b.blue), abs(a.alpha - b.alpha)});
}

}  // namespace

// In the first case only the two opaque pixels give colour: red is (200 + 100) / 2 = 150, and the
// transparent blue vanishes. Alpha is 510 / 4, cut to 127. If all four are transparent, the plain
// mean is used: 300 / 4 = 75 for red. With one bit of alpha, one opaque pixel of four gives a
// transparent result and two give an opaque one.
TEST(ImgMip, WeightsColorsByAlpha) {
    const struct { ImgFormat format; RefColor pixels[4], reduced; } cases[] = {
        {IMG_ARGB_8888, {{200, 0, 0}, {100, 51, 0}, {0, 0, 255, 0}, {0, 0, 255, 0}}, {150, 25, 0, 127}},
        {IMG_ARGB_8888, {{200, 0, 0, 0}, {100, 50, 0, 0}, {0, 0, 255, 0}, {0, 0, 255, 0}}, {75, 13, 128, 0}},
        {IMG_ARGB_1555, {{255, 0, 0}, {0, 255, 0, 0}, {0, 255, 0, 0}, {0, 255, 0, 0}}, {255, 0, 0, 0}},
        {IMG_ARGB_1555, {{255, 0, 0}, {255, 0, 0}, {0, 255, 0, 0}, {0, 255, 0, 0}}, {255, 0, 0, 255}},
    };
    for (const auto& c : cases) {
        Chain chain(c.format, ImgSize{2, 2});
        // The pixels are listed row by row, starting at the top left.
        for (u32 i = 0; i < 4; ++i)
            chain.images[0].Set(i % 2, i / 2, c.pixels[i]);
        chain.GenerateLevels();
        EXPECT_EQ(MaxDifference(chain.images[1].Get(0, 0), c.reduced), 0) << &c - cases;
    }
}

// Halving repeatedly must neither lose nor shift brightness. The upper half is 204 and the lower
// half is black, so the mean is 102. In the sizes 32 x 4 and 1 x 16, one side reaches 1 before the
// other, and from there on only the longer side can shrink.
TEST(ImgMip, SmallestLevelIsMeanColor) {
    for (ImgSize size : {ImgSize{32, 32}, ImgSize{32, 4}, ImgSize{1, 16}}) {
        RefImage image(IMG_ARGB_8888, size);
        ForEachPixel(size, [&](u32 x, u32 y) {
            image.Set(x, y, y < size.height / 2 ? RefColor{204, 204, 204} : RefColor{});
        });
        // The limit of 10 allows for coarse formats. With 5 bits, for example, 102 is stored as
        // 12, which reads back as 99.
        for (ImgFormat format : {IMG_ARGB_8888, IMG_XRGB_8888, IMG_ARGB_4444, IMG_ARGB_1555, IMG_RGB_888, IMG_RGB_565,
                                 IMG_RGB_555, IMG_L_8, IMG_DXT1, IMG_DXT3, IMG_DXT5})
            EXPECT_LE(MaxDifference(Chain(format, image).images.back().Get(0, 0), {102, 102, 102}), 10)
                << "format " << format << ", " << size.width << " x " << size.height;
    }
}

// Demands exact equality even for the DXT formats, so texels have to be rearranged within their
// blocks; decoding and compressing again could change them.
TEST(ImgFlip, MirrorsEveryLevelWithoutLoss) {
    for (ImgFormat format : {IMG_ARGB_8888, IMG_RGB_888, IMG_RGB_565, IMG_L_8, IMG_DXT1, IMG_DXT3, IMG_DXT5}) {
        for (const auto& [isHorizontal, isVertical] : {std::pair{true, false}, {false, true}, {true, true}}) {
            // Both chains are built in the same way, so each flipped level can be compared with
            // the same level before the flip.
            const Chain before(format, RefTestImage({16, 8}));
            Chain after(format, RefTestImage({16, 8}));
            ImgFlipLevels(after.levels.data(), format, after.size, after.count, isHorizontal, isVertical);
            for (u32 level = 0; level < after.count; ++level) {
                const ImgSize size = after.images[level].size;
                ForEachPixel(size, [&](u32 x, u32 y) {
                    // Mirrors within the real size of the level, even if it is smaller than a
                    // block. In a level that is 2 wide, column 0 comes from column 1, not from
                    // column 3 of the block.
                    const u32 oldX = isHorizontal ? size.width - 1 - x : x;
                    const u32 oldY = isVertical ? size.height - 1 - y : y;
                    EXPECT_EQ(after.images[level].Get(x, y), before.images[level].Get(oldX, oldY))
                        << "format " << format << ", level " << level << ", " << isHorizontal << isVertical;
                });
            }
        }
    }
}

TEST(ImgAdj, ChangesColorsButNotAlpha) {
    // Turning the hue three times by this angle (in radians) is a full turn, which must restore
    // the colour.
    constexpr f32 thirdOfTurn = 2.0943951f;
    // Brightness 0.5 adds 127.5: 204 is clamped to 255, 102 becomes 230 and 0 becomes 128. In the
    // last case, red is 204 + 63.75 = 267.75 and is then halved to 134. Clamping before the scale
    // would give 128, so only the final result may be clamped. The third factor of ImgAdjScale
    // applies to red.
    const struct { std::function<void(ImgAdjMatrix&)> adjust; RefColor expected; } cases[] = {
        {[](ImgAdjMatrix& m) { ImgAdjBrightnessContrast(m, 0, 1); }, {204, 102, 0, 136}},
        {[](ImgAdjMatrix& m) { ImgAdjBrightnessContrast(m, 0.5f, 1); }, {255, 230, 128, 136}},
        {[](ImgAdjMatrix& m) { ImgAdjBrightnessContrast(m, 0, 0); }, {128, 128, 128, 136}},
        {[](ImgAdjMatrix& m) { ImgAdjHueSaturation(m, 0, 0, 1); }, {102, 102, 102, 136}},
        {[=](ImgAdjMatrix& m) { for (int i = 0; i < 3; ++i) ImgAdjHueSaturation(m, thirdOfTurn, 1, 1); },
         {204, 102, 0, 136}},
        {[](ImgAdjMatrix& m) { ImgAdjBrightnessContrast(m, 0.25f, 1), ImgAdjScale(m, 1, 1, 0.5f); },
         {134, 166, 64, 136}},
    };
    // A single flat colour, so one pixel per level is enough to check the level.
    RefImage image(IMG_ARGB_8888, {4, 4});
    ForEachPixel(image.size, [&](u32 x, u32 y) { image.Set(x, y, {204, 102, 0, 136}); });
    // Values of 4 bits are 17 apart, so even the nearest can be well off: 128 lies between 119 and
    // 136.
    for (const auto& [format, tolerance] : {std::pair{IMG_ARGB_8888, 1}, {IMG_ARGB_4444, 9}, {IMG_DXT5, 9}}) {
        for (const auto& c : cases) {
            Chain chain(format, image);
            ImgAdjMatrix matrix;
            // The adjustments combine with what the matrix already holds, so it must start as the
            // identity.
            ImgAdjMatrixIdentity(matrix);
            c.adjust(matrix);
            ImgAdjApply(chain.levels.data(), format, chain.size, chain.count, matrix);
            for (const RefImage& level : chain.images)
                EXPECT_LE(MaxDifference(level.Get(0, 0), c.expected), tolerance)
                    << "format " << format << ", " << &c - cases;
        }
    }
}

// Copying a rectangle must leave all levels of the target as if level 0 had been changed and the
// rest generated again.
TEST(ImgBltRect, SmallerLevelsMatchLevel0) {
    const Chain source(IMG_ARGB_8888, RefTestImage({16, 16}));
    // A source that has fewer levels than the copy needs. The null pointer ends the list.
    const u8* const firstTwo[] = {source.levels[0], source.levels[1], nullptr};
    const u8* const* const allLevels = source.levels.data();
    // Positions use width as x and height as y. At 16 the source lines up with target pixels down
    // to level 4, where it is 1 pixel wide. At 3 it starts between two pixels of level 1. At 56
    // only 8 of its 16 columns and rows fit.
    const std::pair<ImgSize, const u8* const*> cases[] = {
        {{16, 0}, allLevels}, {{8, 4}, allLevels}, {{3, 5}, allLevels}, {{56, 56}, allLevels}, {{16, 0}, firstTwo}};
    for (const auto& [position, levels] : cases) {
        Chain target(IMG_ARGB_8888, RefTestImage({64, 64})), expected(IMG_ARGB_8888, RefTestImage({64, 64}));
        ForEachPixel(source.size, [&](u32 x, u32 y) {
            // Set doesn't check its range: column 64 would land at the start of the next row.
            if (position.width + x < 64 && position.height + y < 64)
                expected.images[0].Set(position.width + x, position.height + y, source.images[0].Get(x, y));
        });
        expected.GenerateLevels();
        ImgBltRect(target.levels.data(), nullptr, target.format, position, target.size, nullptr, levels, nullptr,
                   source.format, {0, 0, 16, 16}, source.size, nullptr, target.count, 0, nullptr);
        for (u32 level = 0; level < target.count; ++level)
            EXPECT_EQ(target.images[level].bytes, expected.images[level].bytes)
                << "at " << position.width << ", level " << level;
    }
}

// Alpha, red and green are constant and must stay exact. Blue follows a wave between 28 and 228,
// which keeps clear of the limits of a byte.
TEST(ImgScale, PreservesFlatColorsAndGradients) {
    const auto getWave = [](f32 x) { return 128 + 100 * std::sin(x * TURN); };
    std::vector<u32> source(64 * 64);
    ForEachPixel({64, 64},
                 [&](u32 x, u32 y) { source[y * 64 + x] = 0x80400000 | u32(getWave((f32(x) + 0.5f) / 64) + 0.5f); });
    // Covers halving, a ratio that isn't whole (64 / 25 = 2.56), and widening while the height
    // shrinks.
    for (const ImgSize size : {ImgSize{32, 32}, ImgSize{25, 25}, ImgSize{100, 16}}) {
        std::vector<u32> scaled(size.width * size.height);
        ImgScaleResample(scaled.data(), size, source.data(), {64, 64}, 0.5f);
        ForEachPixel(size, [&](u32 x, u32 y) {
            const u32 pixel = scaled[y * size.width + x];
            EXPECT_EQ(pixel >> 8, 0x804000u);
            // The wave is evaluated at the pixel's centre as a fraction of the width, as for the
            // source. Pixel 0 of 25 stands for 0.02. A scaler that is shifted by half a pixel
            // would deviate.
            EXPECT_NEAR(pixel & 0xFF, getWave((f32(x) + 0.5f) / f32(size.width)), 3) << x << " of " << size.width;
        });
    }
}

// The low half is min(255, 2 * alpha), and the high half is max(0, 2 * (alpha - 128)). So 129
// gives 255 and 2. The colours must not change.
TEST(ImgUnpack, StretchesLowerOrUpperHalfOfAlphaToFullRange) {
    const struct { int alpha, low, high; } cases[] = {
        {0, 0, 0}, {127, 254, 0}, {128, 255, 0}, {129, 255, 2}, {255, 255, 254}};
    for (const auto& c : cases) {
        for (ImgUnpackMode mode : {IMG_UNPACK_LOW, IMG_UNPACK_HIGH}) {
            Chain chain(IMG_ARGB_8888, ImgSize{1, 1});
            chain.images[0].Set(0, 0, {1, 2, 3, c.alpha});
            ImgUnpackLevels(chain.levels.data(), chain.format, chain.size, 1, mode);
            EXPECT_EQ(chain.images[0].Get(0, 0), (RefColor{1, 2, 3, mode == IMG_UNPACK_LOW ? c.low : c.high}))
                << c.alpha;
        }
    }
}

TEST(ImgSample, MatchesDecodedAlpha) {
    // The second size is narrower than a block, so the sampler must not use the block's unused
    // columns.
    for (const ImgSize size : {ImgSize{16, 16}, ImgSize{2, 16}}) {
        const Chain chain(IMG_DXT5, RefTestImage(size));
        ForEachPixel(size, [&](u32 x, u32 y) {
            // Coordinates 0 and 1 stand for the first and the last pixel. The division needs at
            // least 2 pixels in each direction.
            const f32 u = f32(x) / f32(size.width - 1), v = f32(y) / f32(size.height - 1);
            EXPECT_NEAR(ImgSampleAlpha(chain.levels[0], IMG_DXT5, size, u, v), chain.images[0].Get(x, y).alpha, 1)
                << x << ", " << y << " of " << size.width;
        });
    }
}

TEST(ImgDxt, EncodesSolidColors) {
    // The low half of the endpoints is the first colour. With three colours it must be the smaller
    // one: 0x7BEF and 0x8410 have the reds 123 and 132, and index 2 everywhere gives their mean,
    // 128. With four colours it must be the larger one. For black the first colour is therefore 1,
    // and index 1 everywhere selects the second, which is 0.
    const struct { u32 color; bool threeColors; u32 endpoints, indices; } cases[] = {
        {0x808080, true, 0x84107BEF, 0xAAAAAAAA}, {0x808080, false, 0x7BEF8410, 0xFFFFFFFF},
        {0xFFFFFF, false, 0xFFFEFFFF, 0},         {0, false, 0x00000001, 0x55555555},
        {0xFF0000, false, 0xF800F801, 0x55555555},
    };
    for (const auto& c : cases) {
        u32 block[2];
        DxtEncodeSolidBlock(block, c.color, c.threeColors);
        EXPECT_EQ(std::pair(block[0], block[1]), std::pair(c.endpoints, c.indices)) << std::hex << c.color;
    }
}

TEST(ImgAtex, CompressesRunsAndRestoresImage) {
    // The top quarter has details. The second quarter is transparent, and the rest has a single colour.
    RefImage image = RefTestImage({64, 64});
    ForEachPixel(image.size, [&](u32 x, u32 y) {
        if (y >= 16)
            image.Set(x, y, y < 32 ? RefColor{0, 0, 0, 0} : RefColor{0, 0, 255});
    });
    for (ImgFormat format : {IMG_DXT1, IMG_DXT3, IMG_DXT5}) {
        const Chain chain(format, image);
        TArray<u8> allLevels, onlyLargestLevel, bloated;
        ASSERT_TRUE(ImgAtexEncode(chain.levels.data(), format, chain.size, chain.count, IMG_ATEX_MAGIC, allLevels));
        ASSERT_TRUE(ImgAtexEncode(chain.levels.data(), format, chain.size, 1, IMG_ATEX_MAGIC, onlyLargestLevel));
        // Rows 16 to 63 are uniform, so three quarters of the level should shrink to almost
        // nothing.
        EXPECT_LT(onlyLargestLevel.Count(), chain.images[0].bytes.size() * 2 / 3);
        // Null starts the work. ImgAtexBloat keeps its progress here between calls and sets it to
        // null again when the file is complete.
        AtexBloatState* state = nullptr;
        do
            ASSERT_TRUE(ImgAtexBloat(onlyLargestLevel.Count(), onlyLargestLevel.Data(), bloated, &state));
        while (state);

        for (const TArray<u8>* file : {&allLevels, &bloated}) {
            ImgFileInfo info;
            ASSERT_TRUE(ImgAtexProbe({file->Data(), file->Count()}, info));
            // The bloated file was made from one level but must now report the full count.
            ASSERT_EQ(std::tuple(info.format, info.size, info.levels), std::tuple(format, chain.size, chain.count));
            const Chain read(format, chain.size);
            ImgAtexDecode({file->Data(), file->Count()}, info, read.levels.data(), nullptr);
            // The levels that ImgAtexBloat generates are sharper than averages, so they match only where the colour
            // doesn't change.
            EXPECT_LE(MaxDifference(read.images[2].Get(5, 12), {0, 0, 255}), 4) << "format " << format;
            // Row 12 of level 1 covers rows 24 and 25 of level 0, inside the transparent quarter.
            // Row 12 of level 2 covers rows 48 to 51, inside the blue part.
            EXPECT_EQ(read.images[1].Get(5, 12).alpha, 0) << "format " << format;
            for (u32 level = 0; level < (file == &allLevels ? chain.count : 1); ++level) {
                ForEachPixel(read.images[level].size, [&](u32 x, u32 y) {
                    const RefColor actual = read.images[level].Get(x, y), expected = chain.images[level].Get(x, y);
                    // For a transparent pixel only the alpha is checked, since its colour may
                    // change unseen.
                    EXPECT_LE(expected.alpha ? MaxDifference(actual, expected) : actual.alpha, 4)
                        << "format " << format << ", level " << level;
                });
            }
        }
    }
}
