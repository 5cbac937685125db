#pragma once
#include "Base/rtl/Types.h"

#include <algorithm>
#include <cstring>

// Reads the tables that compilers write into programs. Reading beyond the end returns 0.
struct HostTableReader {
    const u8* position = nullptr;
    const u8* end = nullptr;

    template <typename T>
    T Read() {
        T value = {};
        if (size_t(end - position) < sizeof value) {
            position = end;
            return value;
        }
        std::memcpy(&value, position, sizeof value);
        position += sizeof value;
        return value;
    }
    // DWARF's unsigned and signed numbers of variable length. Each byte has 7 bits of the number, lowest first, and its
    // high bit is set if another byte follows.
    u64 ReadUleb() {
        u64 value = 0;
        for (u32 shift = 0; position < end; shift += 7) {
            const u8 byte = *position++;
            if (shift < 64)
                value |= u64(byte & 0x7F) << shift;
            if (!(byte & 0x80))
                break;
        }
        return value;
    }
    s64 ReadSleb() {
        s64 value = 0;
        u32 bits = 0;
        u8 byte = 0x80;
        while (position < end && (byte & 0x80)) {
            byte = *position++;
            if (bits < 64)
                value |= s64(byte & 0x7F) << bits;
            bits += 7;
        }
        const bool isComplete = !(byte & 0x80);
        const bool isNegative = byte & 0x40;          // the highest bit of the last byte's 7
        if (isComplete && isNegative && bits < 64)
            value |= -(s64(1) << bits);
        return value;
    }
    const char* ReadText() {
        const void* zero = std::memchr(position, 0, size_t(end - position));
        if (!zero) {
            position = end;
            return "";
        }
        const char* text = reinterpret_cast<const char*>(position);
        position = static_cast<const u8*>(zero) + 1;
        return text;
    }
    void Skip(u64 size) { position += std::min(size, u64(end - position)); }
    HostTableReader Slice(u64 offset, u64 size) const {
        const u64 totalSize = u64(end - position);
        if (offset > totalSize)
            return {};
        return {position + offset, position + offset + std::min(size, totalSize - offset)};
    }
};
