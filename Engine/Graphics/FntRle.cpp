#include "Engine/Graphics/FntRle.h"

#include <algorithm>

namespace {

constexpr u8 LEVELS[16] = {0, 102, 121, 141, 151, 165, 175, 189, 198, 206, 214, 222, 231, 239, 247, 255};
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

u32 FntRle::Nibble() {
    size_t byte = m_nibble / 2;
    if (byte >= m_data.size()) {
        m_good = false;
        return 0;
    }
    return m_data[byte] >> (m_nibble++ % 2 * 4) & 0xF;
}

u32 FntRle::SmallValue() {
    u32 value = Nibble();
    return value < EXTENDED ? value : (value & 7) | Nibble() << 3;
}

u32 FntRle::Length() {
    u32 length = 1, nibble;
    do {
        nibble = Nibble();
        length += nibble;
    } while (nibble == 15 && m_good);
    return length;
}

void FntRle::NextRun() {
    if (m_mode == SIXTEEN_LEVELS) {
        u32 level = Nibble();
        m_value = LEVELS[level];
        m_run = level == 0 || level == LEVEL_FULL ? Length() : 1;
    } else {
        m_value = u8(255 - m_value);
        m_run = Length();
    }
    if (m_run > m_left)
        m_good = false;
}

bool FntRle::Open(std::span<const u8> data) {
    *this = {};
    m_data = data;
    m_good = true;
    m_head.top = SmallValue();
    m_head.width = SmallValue() + 1;
    m_head.height = SmallValue() + 1;
    m_mode = Nibble();
    if (m_mode != 0 && m_mode != 15 && m_mode != SIXTEEN_LEVELS)
        m_good = false;
    m_left = m_head.width * m_head.height;
    m_value = m_mode == 0 ? 255 : 0;              // the first run turns it over
    if (m_good)
        NextRun();
    return m_good;
}

bool FntRle::ReadRun(u8& value, u32& length) {
    if (!m_good || m_left == 0)
        return false;
    value = m_value;
    length = m_run;
    m_left -= m_run;
    m_run = 0;
    if (m_left > 0)
        NextRun();
    return m_good;
}

bool FntRle::ReadPixel(u8& value) {
    if (!m_good || m_left == 0)
        return false;
    value = m_value;
    --m_left;
    if (--m_run == 0 && m_left > 0)
        NextRun();
    return m_good;
}

bool FntRle::Skip(u32 pixels) {
    pixels = std::min(pixels, m_left);
    while (pixels > 0 && m_good) {
        u32 step = std::min(pixels, m_run);
        pixels -= step;
        m_left -= step;
        m_run -= step;
        if (m_run == 0 && m_left > 0)
            NextRun();
    }
    return m_good;
}

void FntRleEncode(std::vector<u8>& out, const u8* pixels, u32 width, u32 height) {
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
            if (std::abs(LEVELS[i] - value) < std::abs(LEVELS[best] - value))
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
