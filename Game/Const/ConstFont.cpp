/*
 * Describes the fonts of each language and size level, the glyph files they need and the styles of
 * text. The first call of ConstFontGet builds all records at once: it walks through LEVELS,
 * reduces each height to an available one and finds a file for each glyph range. The range number
 * links ConstFontGetFile, the faces of a record and ConstFontGetGlyphRanges, so these must keep
 * the same order.
 */
#include "Game/Const/ConstFont.h"

#include "Base/rtl/File.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Text/Text.h"

namespace {

constexpr u32 FONTS_PER_LEVEL = 8;
// The sizes are the width of the widest glyph and the height, in pixels.
constexpr struct {
    u32       language;
    u32       level;
    // Indexed by fontId. The order of rows and sizes determines the index for ConstFontGet, so
    // reordering them changes which font an index means.
    FontSizes sizes[FONTS_PER_LEVEL];
} LEVELS[] = {
    {TextEnglish, 0, {{14, 12}, {13, 12}, {13, 12}, {16, 14}, {18, 16}, {18, 16}, {25, 24}, {53, 52}}},
    {TextEnglish, 1, {{16, 14}, {15, 14}, {15, 14}, {18, 16}, {20, 18}, {20, 18}, {28, 28}, {60, 60}}},
    {TextEnglish, 2, {{18, 16}, {17, 16}, {17, 16}, {20, 18}, {22, 21}, {22, 21}, {33, 33}, {64, 70}}},
    {TextKorean, 0, {{12, 12}, {12, 12}, {12, 12}, {14, 14}, {14, 14}, {14, 14}, {24, 24}, {52, 52}}},
    {TextKorean, 1, {{14, 14}, {12, 12}, {12, 12}, {16, 16}, {18, 18}, {18, 18}, {28, 28}, {60, 60}}},
    {TextKorean, 2, {{16, 16}, {14, 14}, {14, 14}, {18, 18}, {20, 20}, {20, 20}, {32, 32}, {70, 70}}},
    {TextChineseTraditional, 0, {{12, 12}, {12, 12}, {12, 12}, {14, 14}, {18, 18}, {18, 18}, {28, 28}, {60, 60}}},
    {TextChineseTraditional, 1, {{14, 14}, {14, 14}, {14, 14}, {16, 16}, {20, 20}, {20, 20}, {28, 28}, {60, 60}}},
    {TextChineseTraditional, 2, {{16, 16}, {16, 16}, {16, 16}, {18, 18}, {20, 20}, {24, 24}, {32, 32}, {70, 70}}},
    {TextChineseSimplified, 0, {{12, 12}, {12, 12}, {12, 12}, {14, 14}, {18, 18}, {18, 18}, {28, 28}, {60, 60}}},
    {TextChineseSimplified, 1, {{14, 14}, {14, 14}, {14, 14}, {16, 16}, {20, 20}, {20, 20}, {28, 28}, {60, 60}}},
    {TextChineseSimplified, 2, {{16, 16}, {16, 16}, {16, 16}, {18, 18}, {24, 24}, {24, 24}, {32, 32}, {70, 70}}},
    {TextJapanese, 0, {{12, 12}, {12, 12}, {12, 12}, {14, 14}, {16, 16}, {16, 16}, {24, 24}, {52, 52}}},
    {TextJapanese, 1, {{14, 14}, {14, 14}, {14, 14}, {16, 16}, {18, 18}, {18, 18}, {28, 28}, {60, 60}}},
    {TextJapanese, 2, {{16, 16}, {16, 16}, {16, 16}, {18, 18}, {20, 20}, {20, 20}, {32, 32}, {70, 70}}},
};
// The constructor of Fonts divides indexes up to ConstFontCount to find a row, so a missing row
// would be read past the end. Here, 15 rows * 8 fonts = 120.
static_assert(std::size(LEVELS) * FONTS_PER_LEVEL == ConstFontCount);

// Returns the index of the greatest height that doesn't exceed `height`.
u32 FindHeightIndex(u32 height) {
    u32 index = u32(std::size(ConstFontHeights)) - 1;
    // Needs ascending heights. Index 0 isn't compared, so a height below all of them still gets
    // the smallest font.
    while (index > 0 && ConstFontHeights[index] > height)
        --index;
    return index;
}

// In Korean, fonts 1 and 2 have equal sizes at all three levels, so bold is what sets font 2
// apart.
u32 GetEffects(u32 language, u32 font) {
    constexpr u32 boldFont = 2;
    return language == TextKorean && font == boldFont ? u32(FONT_BOLD) : 0;
}

struct Fonts {
    ConstFontRecord records[ConstFontCount] = {};
    FileStreamName  fileNames[ConstFontCount][ConstFontRanges];

    Fonts() {
        for (u32 i = 0; i < ConstFontCount; ++i) {
            // For example, i = 26 gives row 3, Korean at level 0, and font 2, which is bold and 12
            // by 12.
            const auto& level = LEVELS[i / FONTS_PER_LEVEL];
            const u32 font = i % FONTS_PER_LEVEL;
            const FontSizes& sizes = level.sizes[font];
            const u32 height = sizes.b;             // `a` is the width
            records[i] = {.language = level.language, .level = level.level, .fontId = font,
                          .effects = GetEffects(level.language, font), .sizes = sizes, .faces = {}};
            for (u32 range = 0; range < ConstFontRanges; ++range) {
                const u32 file = ConstFontGetFile(FindHeightIndex(height), range);
                fileNames[i][range] = FileIdToName(file);
                records[i].faces[range] = fileNames[i][range];
            }
        }
    }
};

} // namespace

u32 ConstFontGetFile(u32 heightIndex, u32 range) {
    constexpr u32 smallestFonts[ConstFontRanges] = {123023, 123043, 281662, 153869, 198020, 152665, 152666,
                                                    152669, 123049, 123055, 123065, 123067, 152684};
    constexpr u32 firstLargerFont = 920'000, filesPerRange = 16;
    ASSERT(heightIndex < std::size(ConstFontHeights) && range < ConstFontRanges);
    // Ranges from ConstFontEuropeanRanges on have only the listed files, so they use the smallest
    // font at any height.
    if (heightIndex == 0 || range >= ConstFontEuropeanRanges)
        return smallestFonts[range];
    // Each range has a block of 16 numbers, so height indexes must stay below 16 or they would run
    // into the next block. Height index 3 in range 1 would be 920'000 + 16 + 3 = 920'019.
    return firstLargerFont + range * filesPerRange + heightIndex;
}

const ConstFontRecord& ConstFontGet(u32 index) {
    // Built on the first call and kept until the program ends, so returned references stay valid.
    static const Fonts fonts;
    ASSERT(index < ConstFontCount);
    return fonts.records[index];
}

// The second number fits an exclusive end: 55204 is one past U+D7A3, the last Hangul syllable. The
// space, 32, is in none of the ranges.
std::span<const FontRange, ConstFontRanges> ConstFontGetGlyphRanges() {
    static constexpr FontRange ranges[ConstFontRanges] = {
        {33, 127}, {161, 255}, {256, 384}, {913, 1120}, {8208, 9835}, {0x3000, 12320}, {12353, 0x3100}, {12549, 12586},
        {12593, 12687}, {0xAC00, 55204}, {19968, 40870}, {0xF900, 64107}, {65281, 65511},
    };
    return ranges;
}

const TextStyle& ConstTxtStyleGet(u32 style) {
    // Color32 is initialised in the order blue, green, red, alpha; this lets the table list red
    // first and makes each colour opaque.
    const auto Rgb = [](u8 red, u8 green, u8 blue) { return Color32{blue, green, red, 255}; };
    // Font, effects, colour, name
    static const TextStyle styles[ConstTxtStyleCount] = {
        {0, 0, Rgb(240, 240, 240), u"Body"},
        {1, 0, Rgb(255, 255, 255), u"Emphasis"},
        {0, 0, Rgb(180, 180, 180), u"Deemphasis"},
        {0, FONT_SHADOW_SOFT | FONT_HOTKEY, Rgb(255, 234, 184), u""},
        {0, FONT_SHADOW_SOFT | FONT_HOTKEY, Rgb(160, 160, 160), u""},
        {0, FONT_SHADOW_SOFT | FONT_HOTKEY, Rgb(255, 245, 223), u""},
        {2, FONT_SHADOW_SOFT, Rgb(255, 241, 215), u""},
        {3, FONT_SHADOW_SOFT, Rgb(255, 245, 223), u"Header1"},
        {4, FONT_SHADOW_SOFT, Rgb(255, 234, 184), u"Header2"},
        {6, FONT_SHADOW, Rgb(235, 215, 160), u"BannerSub"},
        {7, FONT_SHADOW, Rgb(255, 235, 180), u""},
        {5, FONT_SHADOW_SOFT, Rgb(240, 240, 240), u""},
        {0, 0, Rgb(15, 15, 15), u""},
        {3, 0, Rgb(0, 10, 32), u""},
        {4, 0, Rgb(0, 21, 71), u""},
    };
    ASSERT(style < ConstTxtStyleCount);
    return styles[style];
}
