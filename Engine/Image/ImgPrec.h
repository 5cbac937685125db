/*
 * Builds lookup tables at compile time by running a rule on every index. The channel value is the
 * index, so it must be below the table's size.
 */
#pragma once
#include "Base/rtl/Types.h"

#include <array>

// Tables that widen and narrow channels between 4, 5, 6 and 8 bits. Widening repeats the upper bits in the new lower
// bits, so the maximum stays the maximum. Narrowing rounds, and exactly reverses widening.

template <size_t Count, typename Rule>
constexpr std::array<u8, Count> ImgPrecTable(Rule rule) {
    std::array<u8, Count> table{};
    for (u32 v = 0; v < Count; ++v)
        table[v] = static_cast<u8>(rule(v));
    return table;
}

inline constexpr auto ImgPrecExpand4To5 = ImgPrecTable<16>([](u32 v) { return 2 * v + v / 8; });
inline constexpr auto ImgPrecExpand4To6 = ImgPrecTable<16>([](u32 v) { return 4 * v + v / 4; });
inline constexpr auto ImgPrecExpand4To8 = ImgPrecTable<16>([](u32 v) { return 17 * v; });
inline constexpr auto ImgPrecExpand5To6 = ImgPrecTable<32>([](u32 v) { return 2 * v + v / 16; });
// The division supplies the new lower bits: 16 becomes 128 + 4 = 132, and 31 becomes 248 + 7 =
// 255.
inline constexpr auto ImgPrecExpand5To8 = ImgPrecTable<32>([](u32 v) { return 8 * v + v / 4; });
inline constexpr auto ImgPrecExpand6To8 = ImgPrecTable<64>([](u32 v) { return 4 * v + v / 16; });
inline constexpr auto ImgPrecReduce5To4 = ImgPrecTable<32>([](u32 v) { return (v - v / 16 + 1) >> 1; });
inline constexpr auto ImgPrecReduce6To4 = ImgPrecTable<64>([](u32 v) { return (v - v / 16 + 2) >> 2; });
inline constexpr auto ImgPrecReduce6To5 = ImgPrecTable<64>([](u32 v) { return (v - v / 32 + 1) >> 1; });
// Subtracting v / 16 first keeps the rounding within 4 bits: 255 gives (255 - 15 + 8) >> 4 = 15,
// but 263 >> 4 would be 16.
inline constexpr auto ImgPrecReduce8To4 = ImgPrecTable<256>([](u32 v) { return (v - v / 16 + 8) >> 4; });
inline constexpr auto ImgPrecReduce8To5 = ImgPrecTable<256>([](u32 v) { return (v - v / 32 + 4) >> 3; });
inline constexpr auto ImgPrecReduce8To6 = ImgPrecTable<256>([](u32 v) { return (v - v / 64 + 2) >> 2; });

// Each channel must be at most 255. Red 255, green 128 and blue 0 become 31, 32 and 0, packed as
// 0xFC00.
constexpr u32 ImgPackRgb565(u32 red, u32 green, u32 blue) {
    return u32(ImgPrecReduce8To5[red] << 11 | ImgPrecReduce8To6[green] << 5 | ImgPrecReduce8To5[blue]);
}
