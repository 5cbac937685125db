#pragma once
#include "Engine/Image/ImgCalc.h"

#include <algorithm>
#include <span>

template <typename T> class TArray;

// The types that all readers and writers of image files share.
//
// A reader consists of a probe and a decoder. The probe accepts any data. It returns whether the data is a file of its
// type that can be decoded, and describes the image. The decoder fills levels that were allocated for this image. If
// data is missing in a corrupt file, the pixels become 0. `palette` must be null unless the format has a palette.
//
// A writer fills an empty array. It returns false if its file type doesn't support the format or the number of levels.

using ImgBytes = std::span<const u8>;

struct ImgFileInfo {
    ImgFormat format = IMG_NONE;
    ImgSize   size;
    u32       levels = 1;
};

// The client can't display larger images. With a higher limit, a tiny file could make it allocate gigabytes.
constexpr u32 IMG_MAX_SIDE = 4096;

inline bool ImgFileSizeIsValid(const ImgSize& size) {
    return size.width >= 1 && size.width <= IMG_MAX_SIDE && size.height >= 1 && size.height <= IMG_MAX_SIDE;
}

// Reads values one after another, from any start position. Bytes after the end of the data are 0.
class ImgReader {
public:
    explicit ImgReader(ImgBytes data, size_t position = 0) : m_data(data), m_position(position) {}

    size_t Position() const { return m_position; }
    bool IsAtEnd() const { return m_position >= m_data.size(); }
    void Skip(size_t count) { m_position += count; }

    u8 ReadByte() {
        const u8 value = m_position < m_data.size() ? m_data[m_position] : u8(0);
        ++m_position;
        return value;
    }
    void ReadBytes(u8* target, size_t count) {
        const size_t available = m_position < m_data.size() ? m_data.size() - m_position : 0;
        const size_t copyCount = std::min(count, available);
        std::copy_n(m_data.data() + (copyCount ? m_position : 0), copyCount, target);
        std::fill_n(target + copyCount, count - copyCount, u8(0));
        m_position += count;
    }
    u32 ReadLittle16() {
        const u32 low = ReadByte();
        return low | u32(ReadByte()) << 8;
    }
    u32 ReadLittle32() {
        const u32 low = ReadLittle16();
        return low | ReadLittle16() << 16;
    }
    u32 ReadBig16() {
        const u32 high = ReadByte();
        return high << 8 | ReadByte();
    }
    u32 ReadBig32() {
        const u32 high = ReadBig16();
        return high << 16 | ReadBig16();
    }

private:
    ImgBytes m_data;
    size_t   m_position;
};

inline u32 ImgReadLittle32(ImgBytes data, size_t position) {
    return ImgReader(data, position).ReadLittle32();
}
