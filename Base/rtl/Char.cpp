#include "Base/rtl/Char.h"

#include <algorithm>
#include <iterator>

namespace {

struct Range {
    u32 first, last;
};

// The ranges that CharRangeIndex searches.
constexpr Range BLOCKS[] = {
    {0x0000, 0x001F},    // control characters
    {0x0020, 0x007E},    // Latin
    {0x00A1, 0x017F},    // Latin with accents
    {0x0391, 0x045F},    // Greek, Cyrillic
    {0x2010, 0x20B5},    // punctuation, currencies
    {0x2100, 0x266A},    // symbols
    {0x3000, 0x301F},    // ideographic punctuation
    {0x3041, 0x3094},    // Hiragana
    {0x30A1, 0x30FE},    // Katakana
    {0x3105, 0x3129},    // Bopomofo
    {0x3131, 0x318E},    // Hangul letters
    {0x4E00, 0x9FA5},    // ideographs
    {0xAC00, 0xD7A3},    // Hangul syllables
    {0xF900, 0xFA6A},    // compatibility ideographs
    {0xFF01, 0xFF64},    // full-width Latin
    {0xFF65, 0xFF9F},    // half-width Katakana
    {0xFFE0, 0xFFE6},    // full-width symbols
};

constexpr Range LETTERS[] = {
    {'A', 'Z'},       {'a', 'z'},       {0x00C0, 0x017F}, {0x0391, 0x045F}, {0x3041, 0x3094},
    {0x30A1, 0x30FE}, {0x3105, 0x3129}, {0x3131, 0x318E}, {0x4E00, 0x9FA5}, {0xAC00, 0xD7A3},
    {0xF900, 0xFA2A}, {0xFF21, 0xFF3A}, {0xFF41, 0xFF5A},
};

template <size_t N>
s32 FindRange(const Range (&ranges)[N], u32 c) {
    const Range* range = std::lower_bound(ranges, ranges + N, c, [](const Range& r, u32 c) { return r.last < c; });
    return range != ranges + N && c >= range->first ? s32(range - ranges) : -1;
}

}

bool CharIsLetter(u32 c) { return FindRange(LETTERS, c) >= 0; }
s32 CharRangeIndex(u32 c) { return FindRange(BLOCKS, c); }
u32 CharToUpperAscii(u32 c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }
u32 CharToLowerAscii(u32 c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
