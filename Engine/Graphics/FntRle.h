#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// Glyph images, run-length coded in nibbles, the low one of a byte first:
//   top offset, width - 1, height - 1: a nibble below 8, or its low 3 bits and the next nibble above them;
//   mode: 0 or 15 for two levels, 1 for sixteen;
//   runs over the rows from left to right, top to bottom. With two levels each run is a length, and the value
//   alternates between 0 and 255 (mode 15 begins with 255). With sixteen, a level comes first; levels 0 and 15 have a
//   length, any other is one pixel.
//   length: a nibble plus 1, and while a nibble is 15, the next one is added.
// A glyph begins on a byte. The data may come from a damaged file: a bad glyph is told, never read past its end.

constexpr u8 FNT_LEVELS[16] = {0, 102, 121, 141, 151, 165, 175, 189, 198, 206, 214, 222, 231, 239, 247, 255};

struct FntGlyphHead {
    u32 top;                                      // empty rows above the picture in its character cell
    u32 width, height;
};

class FntRle {
public:
    // False when there is no glyph here.
    bool Open(std::span<const u8> data);
    const FntGlyphHead& Head() const { return m_head; }

    // The rest of the current run. False when no pixel is left, or the data is bad.
    bool ReadRun(u8& value, u32& length);
    bool ReadPixel(u8& value);
    bool Skip(u32 pixels);                        // 0xFFFFFFFF: to the end
    bool IsGood() const { return m_good; }
    size_t End() const { return (m_nibble + 1) / 2; }                         // bytes used so far

private:
    u32  Nibble();
    u32  SmallValue();
    u32  Length();
    void NextRun();

    std::span<const u8> m_data;
    size_t m_nibble = 0;
    bool   m_good = false;
    FntGlyphHead m_head{};
    u32    m_mode = 0;
    u32    m_left = 0;                            // pixels
    u32    m_run = 0;
    u8     m_value = 0;
};
