#pragma once
#include "Engine/Image/ImgCalc.h"

#include <algorithm>
#include <span>

template <typename T> class TArray;

// What the readers and writers of image files have in common.
//
// A reader is a probe and a decoder. The probe takes any bytes and answers whether they are a file of its type
// that can be read; the decoder fills levels that were allocated for what the probe found. What is missing in a
// damaged file becomes 0. The palette is given, and filled, exactly for palettised formats.
//
// A writer fills an empty array, or answers false for a format or a level count that its file type doesn't have.

using ImgBytes = std::span<const u8>;

struct ImgFileInfo {
    ImgFormat format = IMG_NONE;
    ImgSize   size;
    u32       levels = 1;
};

// Larger images are nothing that the client can show; a few bytes could ask for gigabytes with them.
constexpr u32 IMG_MAX_SIDE = 4096;

inline bool ImgFileSizeIsValid(const ImgSize& size) {
    return size.width >= 1 && size.width <= IMG_MAX_SIDE && size.height >= 1 && size.height <= IMG_MAX_SIDE;
}

// Reads from front to back, or from anywhere. Behind the end everything is 0.
class ImgReader {
public:
    explicit ImgReader(ImgBytes data, size_t position = 0) : m_data(data), m_position(position) {}

    size_t Position() const { return m_position; }
    bool IsAtEnd() const { return m_position >= m_data.size(); }
    void Skip(size_t count) { m_position += count; }

    u8 Byte() {
        const u8 value = m_position < m_data.size() ? m_data[m_position] : u8(0);
        ++m_position;
        return value;
    }
    void Bytes(u8* out, size_t count) {
        const size_t left = m_position < m_data.size() ? m_data.size() - m_position : 0;
        const size_t copied = std::min(count, left);
        std::copy_n(m_data.data() + (copied ? m_position : 0), copied, out);
        std::fill_n(out + copied, count - copied, u8(0));
        m_position += count;
    }
    u32 Little16() {
        const u32 low = Byte();
        return low | u32(Byte()) << 8;
    }
    u32 Little32() {
        const u32 low = Little16();
        return low | Little16() << 16;
    }
    u32 Big16() {
        const u32 high = Byte();
        return high << 8 | Byte();
    }
    u32 Big32() {
        const u32 high = Big16();
        return high << 16 | Big16();
    }

private:
    ImgBytes m_data;
    size_t   m_position;
};

inline u32 ImgReadLittle32(ImgBytes data, size_t position) {
    return ImgReader(data, position).Little32();
}
