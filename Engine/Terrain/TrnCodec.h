#pragma once
#include "Engine/Terrain/TrnTypes.h"

#include <array>
#include <span>
#include <vector>

// How heights and shadows are packed in a map's file.

// Bits from the highest of each byte down. Past the end they are 0.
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
    void Align() { m_position = Consumed() * 8; }
    bool IsExhausted() const { return m_position >= m_data.size() * 8; }
    size_t Consumed() const { return (m_position + 7) / 8; }    // bytes; more than there are when it read past the end

private:
    std::span<const u8> m_data;
    size_t m_position = 0;
};

// The heights of a chunk, without its last column and row. Each starts on a byte:
//
//     16, 4 bits      base (signed) and width less 1 of the blocks' means
//     16, 4 bits      the same for escaped coefficients
//     8 bits          width less 1 of the counts
//     18 counts       how many canonical Huffman codes have 1, 2 ... 18 bits
//     10 bits each    their symbols
//     64 blocks       of 4 x 4 vertices: the mean, then 15 symbols. A symbol is a coefficient plus 512, or 1023 before
//                     an escaped one
//
// Columns and then rows of a block are Haar transforms: a, b, c, d stand for a - b - c, a - b + c, a + b - d and
// a + b + d.
using TrnHeightTile = std::array<f32, TRN_CHUNK_CELLS * TRN_CHUNK_CELLS>;
bool TrnCodecHeightDecode(TrnBitStore& store, TrnHeightTile& tile);

// The shadows of a chunk and of one cell around it, 1 where the sun is hidden. Each row is packed as the lengths of its
// runs, beginning with one of 0s; 255 stands for 254 samples after which the run goes on.
constexpr u32 TRN_SHADOW_SAMPLES = 8;             // along a cell
constexpr u32 TRN_SHADOW_SIDE = (TRN_CHUNK_CELLS + 2) * TRN_SHADOW_SAMPLES;
using TrnShadowMask = std::array<u8, TRN_SHADOW_SIDE * TRN_SHADOW_SIDE>;
std::vector<u8> TrnShadowEncode(const TrnShadowMask& mask);
bool TrnShadowDecode(std::span<const u8> data, TrnShadowMask& mask);
