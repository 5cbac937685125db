#pragma once
#include "Engine/Terrain/TrnTypes.h"

#include <array>
#include <span>
#include <vector>

// How heights and shadows are compressed in a map's file.

// Reads bits, beginning with the highest one of each byte. After the end of the data, all bits are 0.
class TrnBitStore {
public:
    explicit TrnBitStore(std::span<const u8> data) : m_data(data) {}

    u32  Peek(u32 bits) const;                    // at most 32
    void Skip(u32 bits) { m_position += bits; }
    u32  Read(u32 bits) {
        const u32 value = Peek(bits);
        Skip(bits);
        return value;
    }
    void Align() { m_position = ConsumedBytes() * 8; }
    bool IsExhausted() const { return m_position >= m_data.size() * 8; }
    size_t ConsumedBytes() const { return (m_position + 7) / 8; }                     // can exceed the size of the data

private:
    std::span<const u8> m_data;
    size_t m_position = 0;
};

// The heights of a chunk, without its last column and row of vertices. The data of each chunk begins at a new byte.
// Sizes are numbers of bits, minus 1.
//
//     16 + 4 bits     for the mean heights of the blocks: a signed number to add to each, and their size
//     16 + 4 bits     the same for escaped coefficients
//     8 bits          size of the following counts
//     18 counts       how many canonical Huffman codes have 1, 2 ... 18 bits
//     10 bits each    symbols of these codes
//     64 blocks       of 4 x 4 vertices: the mean height, then 15 symbols. A symbol is a coefficient plus 512, or 1023
//                     if an escaped coefficient follows
//
// Haar transforms decode the columns and then the rows of a block. They replace a, b, c, d by a - b - c, a - b + c,
// a + b - d and a + b + d.
using TrnHeightTile = std::array<f32, TRN_CHUNK_CELLS * TRN_CHUNK_CELLS>;
bool TrnCodecHeightDecode(TrnBitStore& store, TrnHeightTile& tile);

// The shadows of a chunk and of one more cell on each side. Samples without sunlight are 1. Each row is stored as the
// lengths of its runs, beginning with a run of 0s. A length of 255 means 254 samples, after which the run continues.
constexpr u32 TRN_SHADOW_SAMPLES = 8;             // along each side of a cell
constexpr u32 TRN_SHADOW_SIDE = (TRN_CHUNK_CELLS + 2) * TRN_SHADOW_SAMPLES;
using TrnShadowMask = std::array<u8, TRN_SHADOW_SIDE * TRN_SHADOW_SIDE>;
std::vector<u8> TrnShadowEncode(const TrnShadowMask& mask);
bool TrnShadowDecode(std::span<const u8> data, TrnShadowMask& mask);
