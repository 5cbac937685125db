#include "Engine/Graphics/FntRle.h"

#include <algorithm>

static constexpr u32 SIXTEEN_LEVELS = 1, LEVEL_FULL = 15, EXTENDED = 8;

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
        m_value = FNT_LEVELS[level];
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
