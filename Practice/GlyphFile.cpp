#include "Practice/GlyphFile.h"

#include <algorithm>

namespace {

constexpr u32 FORMAT_SIXTEEN_LEVELS = 1, LEVEL_FULL = 15, HAS_HIGH_BITS = 8;

class NibbleWriter {
public:
    explicit NibbleWriter(std::vector<u8>& out) : m_out(out) {}

    void Put(u32 nibble) {
        if (m_half)
            m_out.back() |= u8(nibble << 4);
        else
            m_out.push_back(u8(nibble));
        m_half = !m_half;
    }
    // Writes values below 8 in one nibble, and others in two.
    void PutSmall(u32 value) {
        ASSERT(value < 128);
        if (value < HAS_HIGH_BITS) {
            Put(value);
        } else {
            Put((value & 7) | HAS_HIGH_BITS);
            Put(value >> 3);
        }
    }
    void PutLength(u32 length) {
        u32 remaining = length - 1;
        for (; remaining >= 15; remaining -= 15)
            Put(15);
        Put(remaining);
    }

private:
    std::vector<u8>& m_out;
    bool m_half = false;
};

// Returns the index of the level that is nearest to a coverage value.
u32 FindNearestLevel(u8 value) {
    u32 nearest = 0;
    for (u32 i = 1; i < 16; ++i)
        if (std::abs(FNT_LEVELS[i] - value) < std::abs(FNT_LEVELS[nearest] - value))
            nearest = i;
    return nearest;
}

// Writes the levels of the pixels. Runs of empty or full pixels are stored as a level and a length, and all other
// pixels one by one.
void PutPixels(NibbleWriter& writer, const u8* pixel, const u8* end) {
    while (pixel != end) {
        const u32 level = FindNearestLevel(*pixel);
        ++pixel;
        writer.Put(level);
        if (level != 0 && level != LEVEL_FULL)
            continue;
        u32 length = 1;
        while (pixel != end && FindNearestLevel(*pixel) == level) {
            ++pixel;
            ++length;
        }
        writer.PutLength(length);
    }
}

}  // namespace

// Writes a glyph: the position of its first row, its size, and then its pixels in sixteen levels.
void GlyphWrite(std::vector<u8>& out, const u8* pixels, u32 width, u32 height) {
    const auto isEmpty = [&](u32 row) {
        return std::all_of(pixels + row * width, pixels + (row + 1) * width, [](u8 value) { return value == 0; });
    };
    // Leave out empty rows, but keep at least one row.
    u32 top = 0, bottom = height;
    while (top + 1 < bottom && isEmpty(top))
        ++top;
    while (bottom > top + 1 && isEmpty(bottom - 1))
        --bottom;

    NibbleWriter writer(out);
    writer.PutSmall(top);
    writer.PutSmall(width - 1);
    writer.PutSmall(bottom - top - 1);
    writer.Put(FORMAT_SIXTEEN_LEVELS);
    PutPixels(writer, pixels + top * width, pixels + bottom * width);
}
