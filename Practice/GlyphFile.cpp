#include "Practice/GlyphFile.h"

#include <algorithm>

namespace {

constexpr u32 SIXTEEN_LEVELS = 1, LEVEL_FULL = 15, EXTENDED = 8;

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
    void PutSmall(u32 value) {
        ASSERT(value < 128);
        if (value < EXTENDED) {
            Put(value);
        } else {
            Put((value & 7) | EXTENDED);
            Put(value >> 3);
        }
    }
    void PutLength(u32 length) {
        u32 rest = length - 1;
        for (; rest >= 15; rest -= 15)
            Put(15);
        Put(rest);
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
    writer.Put(SIXTEEN_LEVELS);
    auto levelOf = [](u8 value) {
        u32 best = 0;
        for (u32 i = 1; i < 16; ++i) {
            if (std::abs(FNT_LEVELS[i] - value) < std::abs(FNT_LEVELS[best] - value))
                best = i;
        }
        return best;
    };
    const u8* at = pixels + top * width;
    const u8* end = pixels + height * width;
    while (at != end) {
        u32 level = levelOf(*at++), length = 1;
        writer.Put(level);
        if (level != 0 && level != LEVEL_FULL)
            continue;
        for (; at != end && levelOf(*at) == level; ++at)
            ++length;
        writer.PutLength(length);
    }
}
