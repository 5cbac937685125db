#pragma once
#include "Base/rtl/Types.h"

#include <array>

// Compositing uses only 16 levels of alpha: weights from 0 to 15.
constexpr u32 ImgAlphaToWeight(u32 alpha) { return (15 * alpha + 128) / 255; }

// `ImgAlphaWeight[weight][value]` is value * weight / 15, rounded. The entries for complementary weights add up to the
// value itself, so a channel that is equal in both images doesn't change.
inline constexpr auto ImgAlphaWeight = [] {
    std::array<std::array<u8, 256>, 16> table{};
    for (u32 weight = 0; weight < 8; ++weight) {
        for (u32 value = 0; value < 256; ++value) {
            table[weight][value] = static_cast<u8>((weight * value + 8) / 15);
            table[15 - weight][value] = static_cast<u8>(value - table[weight][value]);
        }
    }
    return table;
}();

// Maps a 4-bit alpha to the alpha byte of an ARGB 8888 pixel.
inline constexpr auto ImgAlphaNibble = [] {
    std::array<u32, 16> table{};
    for (u32 nibble = 0; nibble < 16; ++nibble)
        table[nibble] = nibble * 0x11000000;
    return table;
}();

// The weights add up to slightly more than 1, so that white stays white.
constexpr u32 ImgLuminance(u32 red, u32 green, u32 blue) { return (14443 * red + 46649 * green + 4701 * blue) >> 16; }
