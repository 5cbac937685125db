#include "Engine/Graphics/FntRle.h"

#include <algorithm>

static constexpr u32 MODE_BEGINS_WITH_0 = 0, MODE_BEGINS_WITH_255 = 15;       // two levels, which alternate
static constexpr u32 MODE_SIXTEEN_LEVELS = 1, MAX_LEVEL = 15;
static constexpr u32 HAS_UPPER_BITS = 8;          // flag in a nibble: the next one has the value's upper bits

u32 FntRle::ReadNibble() {
    size_t byte = m_nibble / 2;
    if (byte >= m_data.size()) {
        m_isValid = false;
        return 0;
    }
    return m_data[byte] >> (m_nibble++ % 2 * 4) & 0xF;
}

u32 FntRle::ReadSmallValue() {
    u32 value = ReadNibble();
    return value < HAS_UPPER_BITS ? value : (value & 7) | ReadNibble() << 3;
}

u32 FntRle::ReadLength() {
    u32 length = 1, nibble;
    do {
        nibble = ReadNibble();
        length += nibble;
    } while (nibble == 15 && m_isValid);
    return length;
}

// Reads the next run of equal pixels. With sixteen levels, only the lowest and the highest one have a length, and all
// others stand for a single pixel. Otherwise, runs alternate between 0 and 255.
void FntRle::NextRun() {
    if (m_mode == MODE_SIXTEEN_LEVELS) {
        const u32 level = ReadNibble();
        const bool hasLength = level == 0 || level == MAX_LEVEL;
        m_runValue = FNT_LEVELS[level];
        m_runLength = hasLength ? ReadLength() : 1;
    } else {
        m_runValue = u8(255 - m_runValue);
        m_runLength = ReadLength();
    }
    if (m_runLength > m_remainingPixels)
        m_isValid = false;
}

bool FntRle::Open(std::span<const u8> data) {
    *this = {};
    m_data = data;
    m_isValid = true;
    m_head.top = ReadSmallValue();
    m_head.width = ReadSmallValue() + 1;
    m_head.height = ReadSmallValue() + 1;
    m_mode = ReadNibble();
    if (m_mode != MODE_BEGINS_WITH_0 && m_mode != MODE_BEGINS_WITH_255 && m_mode != MODE_SIXTEEN_LEVELS)
        m_isValid = false;
    m_remainingPixels = m_head.width * m_head.height;
    m_runValue = m_mode == MODE_BEGINS_WITH_0 ? 255 : 0;      // NextRun() inverts it
    if (m_isValid)
        NextRun();
    return m_isValid;
}

bool FntRle::ReadRun(u8& value, u32& length) {
    if (!m_isValid || m_remainingPixels == 0)
        return false;
    value = m_runValue;
    length = m_runLength;
    m_remainingPixels -= m_runLength;
    m_runLength = 0;
    if (m_remainingPixels > 0)
        NextRun();
    return m_isValid;                             // if the next run is invalid, so is the whole glyph
}

bool FntRle::ReadPixel(u8& value) {
    if (!m_isValid || m_remainingPixels == 0)
        return false;
    value = m_runValue;
    --m_remainingPixels;
    if (--m_runLength == 0 && m_remainingPixels > 0)
        NextRun();
    return m_isValid;
}

bool FntRle::Skip(u32 pixels) {
    pixels = std::min(pixels, m_remainingPixels);
    while (pixels > 0 && m_isValid) {
        u32 step = std::min(pixels, m_runLength);
        pixels -= step;
        m_remainingPixels -= step;
        m_runLength -= step;
        if (m_runLength == 0 && m_remainingPixels > 0)
            NextRun();
    }
    return m_isValid;
}
