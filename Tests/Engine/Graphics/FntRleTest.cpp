/*
 * Checks the glyph decoder FntRle: random images must survive encoding and decoding, damaged
 * streams must come to an end, and the built-in set must be complete. Decode serves the first two
 * tests by reading pixels until the decoder has no more; a stream that can't be opened gives no
 * pixels and leaves head unchanged. The last test walks through the set itself.
 */
#include "Engine/Graphics/FntGlyph.h"
#include "Practice/GlyphFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

std::vector<u8> Decode(std::span<const u8> stream, FntGlyphHead& head) {
    FntRle glyph;
    std::vector<u8> pixels;
    if (!glyph.Open(stream))
        return pixels;
    head = glyph.Head();
    for (u8 value; glyph.ReadPixel(value);)
        pixels.push_back(value);
    return pixels;
}

}  // namespace

// The images have only the sixteen levels of glyphs. Empty rows at the top and bottom are removed.
TEST(FntRle, RoundTripsAnyImage) {
    // These 14, with 0 and 255, are the sixteen levels.
    constexpr u8 partialLevels[] = {102, 121, 141, 151, 165, 175, 189, 198, 206, 214, 222, 231, 239, 247};
    // The fixed seed makes a failing round repeatable.
    std::mt19937 random(7);
    for (int round = 0; round < 500; ++round) {
        const u32 width = 1 + random() % 60, height = 1 + random() % 60;
        std::vector<u8> image(width * height);
        u8 value = 0;
        for (u8& pixel : image) {
            // A new value is drawn for about one pixel in five, which gives runs of equal pixels.
            // Two draws in three are 0 or 255.
            if (random() % 5 == 0)
                value = random() % 3 ? u8(random() % 2 * 255) : partialLevels[random() % std::size(partialLevels)];
            pixel = value;
        }
        // At least one pixel is set, so the image is never trimmed to nothing.
        image[random() % image.size()] = 255;
        std::vector<u8> stream;
        GlyphWrite(stream, image.data(), width, height);

        FntGlyphHead head{};
        const std::vector<u8> decoded = Decode(stream, head);
        ASSERT_EQ(decoded.size(), head.width * head.height);
        ASSERT_EQ(head.width, width);
        ASSERT_TRUE(std::equal(decoded.begin(), decoded.end(), image.begin() + head.top * width)) << "round " << round;
        const auto isEmpty = [](u8 pixel) { return pixel == 0; };
        EXPECT_TRUE(std::all_of(image.begin(), image.begin() + head.top * width, isEmpty));
        EXPECT_TRUE(std::all_of(image.begin() + (head.top + head.height) * width, image.end(), isEmpty));
    }
}

// Decodes glyphs that are cut off after any byte, or in which one byte has any other value.
TEST(FntRle, DecodingCorruptGlyphsTerminates) {
    const FntBuiltinSet& set = FntBuiltinGlyphs();
    FntGlyphHead head;
    for (size_t length = 0; length < 300; ++length) {
        const std::vector<u8> cut(set.data.begin(), set.data.begin() + length);
        EXPECT_LE(Decode(cut, head).size(), 128u * 128);
    }
    std::vector<u8> corrupt(set.data.begin(), set.data.begin() + 60);
    // The byte is restored after each value, so only one is wrong at a time.
    for (u8& byte : corrupt)
        for (int value = 0; value < 256; ++value) {
            const u8 original = std::exchange(byte, u8(value));
            EXPECT_LE(Decode(corrupt, head).size(), 128u * 128);
            byte = original;
        }
}

TEST(FntRle, BuiltInGlyphsCoverAsciiAndFitTheirCells) {
    const FntBuiltinSet& set = FntBuiltinGlyphs();
    std::span<const u8> remaining = set.data;
    u32 count = 0, maxWidth = 0;
    while (!remaining.empty()) {
        FntRle glyph;
        ASSERT_TRUE(glyph.Open(remaining)) << "glyph " << count;
        EXPECT_LE(glyph.Head().top + glyph.Head().height, set.cellHeight);
        maxWidth = std::max(maxWidth, glyph.Head().width);
        // Glyphs follow each other without an index. Skipping all pixels brings End to the start
        // of the next one.
        ASSERT_TRUE(glyph.Skip(0xFFFFFFFF));
        remaining = remaining.subspan(glyph.End());
        ++count;
    }
    // ASCII 33 to 126, without the space: 126 - 33 + 1 = 94.
    EXPECT_EQ(count, 94u);
    EXPECT_EQ(maxWidth, set.maxWidth);
}
