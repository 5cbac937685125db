#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// Glyph images with run-length encoding. The data consists of nibbles, beginning with the lower one of each byte:
//   top offset, width - 1, height - 1: one nibble each if the value is below 8. Otherwise, the nibble has bit 3 and the
//   low 3 bits of the value, and the next nibble has the higher bits.
//   mode: 0 or 15 for two levels of coverage, 1 for sixteen
//   runs: all pixels, row by row from the top left. With two levels, a run is just a length, and the coverage
//   alternates between 0 and 255; in mode 15 it begins with 255. With sixteen levels, a run begins with its level. Only
//   levels 0 and 15 are followed by a length; a run of any other level is one pixel.
//   length: a nibble plus 1. If a nibble is 15, the next one is added.
// Each glyph begins with a new byte. The data may come from a corrupt file: FntRle reports invalid glyphs and never
// reads past the end.

constexpr u8 FNT_LEVELS[16] = {0, 102, 121, 141, 151, 165, 175, 189, 198, 206, 214, 222, 231, 239, 247, 255};

struct FntGlyphHead {
    u32 top;                                      // empty rows above the image in its character cell
    u32 width, height;
};

class FntRle {
public:
    // Returns false if there is no valid glyph.
    bool Open(std::span<const u8> data);
    const FntGlyphHead& Head() const { return m_head; }

    // Reads the remaining pixels of the current run. Returns false if there are none, or the data is invalid.
    bool ReadRun(u8& value, u32& length);
    bool ReadPixel(u8& value);
    bool Skip(u32 pixels);                        // 0xFFFFFFFF: to the end of the glyph
    size_t End() const { return (m_nibble + 1) / 2; }                         // bytes read so far

private:
    u32  ReadNibble();
    u32  ReadSmallValue();
    u32  ReadLength();
    void NextRun();

    std::span<const u8> m_data;
    size_t m_nibble = 0;                          // index of the next one
    bool   m_isValid = false;
    FntGlyphHead m_head{};
    u32    m_mode = 0;
    u32    m_remainingPixels = 0;                 // of the glyph, including the current run
    u32    m_runLength = 0;
    u8     m_runValue = 0;
};
