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

// What comes back is the picture at sixteen levels without its empty rows.
TEST(FntRle, AnyPictureComesBack) {
    constexpr u8 between[] = {102, 121, 141, 151, 165, 175, 189, 198, 206, 214, 222, 231, 239, 247};
    std::mt19937 random(7);
    for (int round = 0; round < 500; ++round) {
        const u32 width = 1 + random() % 60, height = 1 + random() % 60;
        std::vector<u8> picture(width * height);
        u8 value = 0;
        for (u8& pixel : picture) {
            if (random() % 5 == 0)
                value = random() % 3 ? u8(random() % 2 * 255) : between[random() % std::size(between)];
            pixel = value;
        }
        picture[random() % picture.size()] = 255;
        std::vector<u8> stream;
        GlyphWrite(stream, picture.data(), width, height);

        FntGlyphHead head{};
        const std::vector<u8> back = Decode(stream, head);
        ASSERT_EQ(back.size(), head.width * head.height);
        ASSERT_EQ(head.width, width);
        ASSERT_TRUE(std::equal(back.begin(), back.end(), picture.begin() + head.top * width)) << "round " << round;
        const auto isEmpty = [](u8 pixel) { return pixel == 0; };
        EXPECT_TRUE(std::all_of(picture.begin(), picture.begin() + head.top * width, isEmpty));
        EXPECT_TRUE(std::all_of(picture.begin() + (head.top + head.height) * width, picture.end(), isEmpty));
    }
}

// Cut after any byte, or with any byte changed, a glyph ends early and is never read beyond its data.
TEST(FntRle, DamagedGlyphsEnd) {
    const FntBuiltinSet& set = FntBuiltinGlyphs();
    FntGlyphHead head;
    for (size_t length = 0; length < 300; ++length) {
        const std::vector<u8> cut(set.data.begin(), set.data.begin() + length);
        EXPECT_LE(Decode(cut, head).size(), 128u * 128);
    }
    std::vector<u8> changed(set.data.begin(), set.data.begin() + 60);
    for (u8& byte : changed)
        for (int value = 0; value < 256; ++value) {
            const u8 kept = std::exchange(byte, u8(value));
            EXPECT_LE(Decode(changed, head).size(), 128u * 128);
            byte = kept;
        }
}

TEST(FntRle, TheBuiltInSetHoldsEveryPrintableCharacterWithinItsCell) {
    const FntBuiltinSet& set = FntBuiltinGlyphs();
    std::span<const u8> rest = set.data;
    u32 count = 0, widest = 0;
    while (!rest.empty()) {
        FntRle glyph;
        ASSERT_TRUE(glyph.Open(rest)) << "glyph " << count;
        EXPECT_LE(glyph.Head().top + glyph.Head().height, set.cellHeight);
        widest = std::max(widest, glyph.Head().width);
        ASSERT_TRUE(glyph.Skip(0xFFFFFFFF));
        rest = rest.subspan(glyph.End());
        ++count;
    }
    EXPECT_EQ(count, 94u);
    EXPECT_EQ(widest, set.widest);
}
