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

}  // namespace

void GlyphWrite(std::vector<u8>& out, const u8* pixels, u32 width, u32 height) {
    auto isEmpty = [&](u32 row) {
        return std::all_of(pixels + row * width, pixels + (row + 1) * width, [](u8 value) { return value == 0; });
    };
    u32 top = 0;
    while (top + 1 < height && isEmpty(top))
        ++top;
    while (height > top + 1 && isEmpty(height - 1))
        --height;

    NibbleWriter writer(out);
    writer.PutSmall(top);
    writer.PutSmall(width - 1);
    writer.PutSmall(height - top - 1);
    writer.Put(FORMAT_SIXTEEN_LEVELS);
    auto findLevel = [](u8 value) {
        u32 nearest = 0;
        for (u32 i = 1; i < 16; ++i) {
            if (std::abs(FNT_LEVELS[i] - value) < std::abs(FNT_LEVELS[nearest] - value))
                nearest = i;
        }
        return nearest;
    };
    const u8* pixel = pixels + top * width;
    const u8* end = pixels + height * width;
    // Empty and full levels are stored with the number of pixels, all others pixel by pixel.
    while (pixel != end) {
        u32 level = findLevel(*pixel++), length = 1;
        writer.Put(level);
        if (level != 0 && level != LEVEL_FULL)
            continue;
        for (; pixel != end && findLevel(*pixel) == level; ++pixel)
            ++length;
        writer.PutLength(length);
    }
}
