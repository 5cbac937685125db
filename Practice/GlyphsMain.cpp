// Draws the characters of an outline font as the client's glyph streams. Run by hand when a font is to change; what it
// writes is committed, so that no build depends on the fonts of its machine:
//
//   Glyphs sans 21 Engine/Graphics/FntBuiltin.inc     the built-in set (33 to 126), as numbers for the compiler
//   Glyphs sans 12 Practice/Data/Fonts/12             font files for the European ranges: 12-0.glyphs and so on

#include "Engine/Graphics/FntRle.h"
#include "Game/Const/ConstFont.h"
#include "Host/HostFont.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

namespace {

// Arrows, mathematics and frames, which follow, are left blank.
constexpr u32 LAST_SIGN = 0x2122;

struct Glyphs {
    std::vector<u8> streams;
    u32 widest = 0;
};

void Draw(Glyphs& out, HostFont* font, u32 cell, char16_t character) {
    // A margin keeps what reaches over the advance width; its empty columns are cut again.
    const u32 margin = 4, width = HostFontWidth(font, &character, 1) + 2 * margin;
    std::vector<u8> picture(size_t(width) * cell * 4);
    HostSurface surface{picture.data(), width, cell, width * 4, 4};
    if (character <= LAST_SIGN)
        HostFontDraw(surface, font, s32(margin), s32(cell - HostFontHeight(font)), nullptr, 0xFFFFFF, &character, 1);

    auto isEmpty = [&](u32 x) {
        for (u32 y = 0; y < cell; ++y)
            if (picture[(y * width + x) * 4])
                return false;
        return true;
    };
    u32 left = 0, right = width;
    while (left + 1 < right && isEmpty(left))
        ++left;
    while (right > left + 1 && isEmpty(right - 1))
        --right;
    std::vector<u8> coverage;
    for (u32 y = 0; y < cell; ++y)
        for (u32 x = left; x < right; ++x)
            coverage.push_back(picture[(y * width + x) * 4]);
    FntRleEncode(out.streams, coverage.data(), right - left, cell);
    out.widest = std::max(out.widest, right - left);
}

Glyphs Draw(HostFont* font, u32 cell, const FontRange& range) {
    Glyphs glyphs;
    for (u32 character = range.first; character < range.end; ++character)
        Draw(glyphs, font, cell, char16_t(character));
    return glyphs;
}

bool Write(const std::string& path, const Glyphs& glyphs) {
    std::ofstream out(path, std::ios::binary);
    if (path.ends_with(".inc")) {
        for (size_t i = 0; i < glyphs.streams.size(); ++i)
            out << int(glyphs.streams[i]) << (i % 24 == 23 ? ",\n" : ",");
        out << "\n";
    } else {
        out.write(reinterpret_cast<const char*>(glyphs.streams.data()), std::streamsize(glyphs.streams.size()));
    }
    std::printf("%s: %zu bytes, widest glyph %u\n", path.c_str(), glyphs.streams.size(), glyphs.widest);
    return bool(out);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "usage: Glyphs FAMILY CELL-HEIGHT FILE\n");
        return 2;
    }
    const u32 cell = u32(std::atoi(argv[2]));
    const std::string path = argv[3];
    // Small letters are easier to read one size larger, at the cost of the room above accented capitals.
    HostFont* font = HostFontCreate(argv[1], s32(cell <= 16 ? cell + 1 : cell), false, false);
    const auto ranges = ConstFontGetGlyphRanges();
    bool isWritten = true;
    if (path.ends_with(".inc"))
        isWritten = Write(path, Draw(font, cell, ranges[0]));
    else
        for (u32 range = 0; range < ConstFontEuropeanRanges; ++range)
            isWritten &= Write(path + "-" + std::to_string(range) + ".glyphs", Draw(font, cell, ranges[range]));
    HostFontDestroy(font);
    return isWritten ? 0 : 1;
}
