// Draws the characters of an outline font as glyph streams for the client. Run it by hand to change a font, and commit
// the results, so that builds don't depend on installed fonts:
//
//   Glyphs sans 21 Engine/Graphics/FntBuiltin.inc     the built-in characters (33 to 126), as numbers for the compiler
//   Glyphs sans 12 Practice/Data/Fonts/12             font files for the European ranges: 12-0.glyphs and so on

#include "Game/Const/ConstFont.h"
#include "Host/HostFont.h"
#include "Practice/GlyphFile.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

namespace {

// The characters after this one are arrows, mathematical symbols and box drawings. They stay blank.
constexpr u32 LAST_DRAWN_CHARACTER = 0x2122;

struct Glyphs {
    std::vector<u8> streams;
    u32 maxWidth = 0;
};

using PixelRow = std::vector<u8>;

// The image of a character, row by row. It includes what extends above the cell.
struct CharacterImage {
    u32 width;
    std::vector<PixelRow> rows;
};

bool HasInk(const PixelRow& row) {
    return std::ranges::any_of(row, [](u8 value) { return value > 0; });
}

u32 GetDifference(const PixelRow& a, const PixelRow& b) {
    u32 difference = 0;
    for (size_t x = 0; x < a.size(); ++x)
        difference += u32(std::abs(a[x] - b[x]));
    return difference;
}

// Returns the row of a letter that is most similar to the next one, or the end if the letter is empty.
std::vector<PixelRow>::iterator FindRowLikeNext(std::vector<PixelRow>& rows) {
    const auto first = std::ranges::find_if(rows, HasInk);
    if (first == rows.end())
        return first;
    u32 minDifference = ~0u;
    auto mostSimilar = first;
    for (auto row = first; row != rows.end() - 1; ++row) {
        const PixelRow& nextRow = *(row + 1);
        const u32 difference = GetDifference(*row, nextRow);
        if (HasInk(nextRow) && difference < minDifference) {
            minDifference = difference;
            mostSimilar = row;
        }
    }
    return mostSimilar;
}

// Makes a letter shorter by removing `count` rows that differ little from the next one. The image keeps its height.
void ReduceHeight(CharacterImage& letter, u32 count) {
    for (; count; --count) {
        const auto row = FindRowLikeNext(letter.rows);
        if (row == letter.rows.end())
            return;
        letter.rows.erase(row);
        letter.rows.insert(letter.rows.begin(), PixelRow(letter.width));
    }
}

// Draws a character at the bottom of an image. Some letters are wider than their advance width, so there is a margin on
// both sides.
CharacterImage DrawImage(HostFont* font, u32 height, char16_t character) {
    constexpr u32 margin = 4, bytesPerPixel = 4;
    const u32 width = HostFontWidth(font, &character, 1) + 2 * margin;
    std::vector<u8> pixels(size_t(width) * height * bytesPerPixel);
    HostSurface surface{pixels.data(), width, height, width * bytesPerPixel, bytesPerPixel};
    if (character <= LAST_DRAWN_CHARACTER)
        HostFontDraw(surface, font, s32(margin), s32(height - HostFontHeight(font)), nullptr, 0xFFFFFF, &character, 1);
    CharacterImage image = {width, std::vector(height, PixelRow(width))};
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            image.rows[y][x] = pixels[(y * width + x) * bytesPerPixel];    // all channels are the same
    return image;
}

// Removes the empty columns at both sides. At least one column remains.
void TrimColumns(CharacterImage& image) {
    const auto isEmpty = [&](u32 x) {
        return std::ranges::none_of(image.rows, [=](const PixelRow& row) { return row[x]; });
    };
    u32 left = 0, right = image.width;
    while (left + 1 < right && isEmpty(left))
        ++left;
    while (right > left + 1 && isEmpty(right - 1))
        --right;
    for (PixelRow& row : image.rows)
        row = PixelRow(row.begin() + left, row.begin() + right);
    image.width = right - left;
}

// Appends the stream of a character.
void DrawCharacter(Glyphs& glyphs, HostFont* font, u32 cellHeight, char16_t character) {
    constexpr u32 rowsAbove = 8, firstLetterWithAccent = 0xC0;
    CharacterImage letter = DrawImage(font, rowsAbove + cellHeight, character);
    // Accents that extend above the cell would be cut off, so make the letter smaller.
    const u32 top = u32(std::ranges::find_if(letter.rows, HasInk) - letter.rows.begin());
    if (top < rowsAbove && character >= firstLetterWithAccent)
        ReduceHeight(letter, rowsAbove - top);
    letter.rows.erase(letter.rows.begin(), letter.rows.begin() + rowsAbove);
    TrimColumns(letter);

    std::vector<u8> coverage;
    for (const PixelRow& row : letter.rows)
        coverage.insert(coverage.end(), row.begin(), row.end());
    GlyphWrite(glyphs.streams, coverage.data(), letter.width, cellHeight);
    glyphs.maxWidth = std::max(glyphs.maxWidth, letter.width);
}

Glyphs DrawRange(HostFont* font, u32 cellHeight, const FontRange& range) {
    Glyphs glyphs;
    for (u32 character = range.first; character < range.end; ++character)
        DrawCharacter(glyphs, font, cellHeight, char16_t(character));
    return glyphs;
}

bool WriteFile(const std::string& path, const Glyphs& glyphs) {
    std::ofstream out(path, std::ios::binary);
    if (path.ends_with(".inc")) {
        for (size_t i = 0; i < glyphs.streams.size(); ++i)
            out << int(glyphs.streams[i]) << (i % 24 == 23 ? ",\n" : ",");
        out << "\n";
    } else {
        out.write(reinterpret_cast<const char*>(glyphs.streams.data()), std::streamsize(glyphs.streams.size()));
    }
    std::printf("%s: %zu bytes, widest glyph %u\n", path.c_str(), glyphs.streams.size(), glyphs.maxWidth);
    return bool(out);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "usage: Glyphs FAMILY CELL-HEIGHT FILE\n");
        return 2;
    }
    const u32 cellHeight = u32(std::atoi(argv[2]));
    const std::string path = argv[3];
    // At small sizes, text is easier to read if the font is one pixel taller than the cell. That leaves no space above
    // capital letters, so capitals with accents are made shorter.
    const u32 fontHeight = cellHeight <= 16 ? cellHeight + 1 : cellHeight;
    HostFont* font = HostFontCreate(argv[1], s32(fontHeight), false, false);
    const auto ranges = ConstFontGetGlyphRanges();
    bool isWritten = true;
    if (path.ends_with(".inc")) {
        isWritten = WriteFile(path, DrawRange(font, cellHeight, ranges[0]));
    } else {
        for (u32 range = 0; range < ConstFontEuropeanRanges; ++range) {
            const std::string rangePath = path + "-" + std::to_string(range) + ".glyphs";
            isWritten &= WriteFile(rangePath, DrawRange(font, cellHeight, ranges[range]));
        }
    }
    HostFontDestroy(font);
    return isWritten ? 0 : 1;
}
