// Draws the characters 33 to 126 of an outline font as the client's glyph streams. Run by hand when a font is to
// change; what it writes is committed, so that no build depends on the fonts of its machine:
//
//   Glyphs sans 21 Engine/Graphics/FntBuiltin.inc     the built-in set, as numbers for the compiler
//   Glyphs sans 12 Practice/Data/Font12.glyphs        a font file

#include "Engine/Graphics/FntRle.h"
#include "Host/HostFont.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "usage: Glyphs FAMILY CELL-HEIGHT FILE\n");
        return 2;
    }
    const u32 cell = u32(std::atoi(argv[2]));
    HostFont* font = HostFontCreate(argv[1], s32(cell), false, false);

    std::vector<u8> glyphs;
    u32 widest = 0;
    for (char16_t character = 33; character < 127; ++character) {
        // A margin keeps what reaches over the advance width; its empty columns are cut again.
        const u32 margin = 4, width = HostFontWidth(font, &character, 1) + 2 * margin;
        std::vector<u8> picture(size_t(width) * cell * 4);
        HostSurface surface{picture.data(), width, cell, width * 4, 4};
        HostFontDraw(surface, font, s32(margin), 0, nullptr, 0xFFFFFF, &character, 1);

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
        FntRleEncode(glyphs, coverage.data(), right - left, cell);
        widest = std::max(widest, right - left);
    }
    HostFontDestroy(font);

    std::ofstream out(argv[3], std::ios::binary);
    if (std::string(argv[3]).ends_with(".inc")) {
        for (size_t i = 0; i < glyphs.size(); ++i)
            out << int(glyphs[i]) << (i % 24 == 23 ? ",\n" : ",");
        out << "\n";
    } else {
        out.write(reinterpret_cast<const char*>(glyphs.data()), std::streamsize(glyphs.size()));
    }
    std::printf("%s: %zu bytes, widest glyph %u\n", argv[3], glyphs.size(), widest);
    return out ? 0 : 1;
}
