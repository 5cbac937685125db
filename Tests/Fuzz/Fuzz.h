#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// For targets with several parsers: the first byte selects one of them, and the rest is its input.
using Bytes = std::span<const u8>;
inline int FuzzOneOf(std::initializer_list<void (*)(Bytes)> parsers, const u8* data, size_t size) {
    if (size) {
        // A copy of the exact size, so that reading past the end is detected
        const std::vector<u8> body(data + 1, data + size);
        parsers.begin()[data[0] % parsers.size()](body);
    }
    return 0;
}

// For formats that random bytes would hardly ever match: changes single bytes of a valid file. In `changes`, two bytes
// are the position, and the third is the new value.
inline std::vector<u8> FuzzCorrupt(Bytes valid, Bytes changes) {
    std::vector<u8> bytes(valid.begin(), valid.end());
    for (; changes.size() >= 3; changes = changes.subspan(3))
        bytes[(changes[0] | changes[1] << 8) % bytes.size()] = changes[2];
    return bytes;
}
