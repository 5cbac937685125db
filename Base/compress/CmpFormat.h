#pragma once
#include "Base/rtl/Types.h"

#include <bit>

// The compressed stream: repeated strings (LZ77) and Huffman codes.
//
// Bits come from 32-bit little-endian words, most significant bit first. After the last word, all bits are 0.
//
//   4   mode: 0 plain, 1 with reference data
//   4   shortest copy from the output, minus 1
//   4   mode 1 only: shortest copy from the reference, minus 1
//       blocks, until the output is full:
//           code table of literals and lengths, code table of distances, mode 1: code table of reference offsets
//       4   number of the block's symbols in units of 4,096, minus 1; the last block may end early
//           symbols:
//               0 to 255     this byte
//               256 to 284   copy from the output: length bits, distance symbol, distance bits
//               285 to 313   copy from the reference: length bits, offset symbol, offset bits
//
// A code table is the number of symbols in 16 bits, followed by their code lengths from the last symbol to the first.
// Each length is coded as a byte, length + 32 * (repeats - 1), with the fixed code CmpRunLengths. If no symbol has a
// length, the last one has a code of 0 bits. Codes are assigned from the largest down, to shorter lengths first and
// then by symbol.
//
// An offset is the distance between the current position in the reference and the position to copy from. The current
// position moves with the output. After a copy from near the previous one, it is the end of that copy.

constexpr u32 CmpLiterals = 256;
constexpr u32 CmpLengthCodes = 29;
constexpr u32 CmpFirstReference = CmpLiterals + CmpLengthCodes;
constexpr u32 CmpPlainSymbols = CmpFirstReference;
constexpr u32 CmpReferenceSymbols = CmpFirstReference + CmpLengthCodes;
constexpr u32 CmpDistanceSymbols = 32;
constexpr u32 CmpDistanceCodes = 30;
constexpr u32 CmpOffsetSymbols = 124;

constexpr u32 CmpBlockUnit = 4096;
constexpr u32 CmpWindow = 32768;
constexpr u32 CmpMaxCodeLength = 31;

// Lengths above the shortest copy: the first length of each code, and the number of bits that follow the code.
constexpr u8 CmpLengthBase[CmpLengthCodes] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 20, 24,
                                              28, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 255};
constexpr u8 CmpLengthBits[CmpLengthCodes] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                              2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};

// Distances and offsets have two codes for each power of two.
constexpr u32 CmpMagnitudeBits(u32 code) { return code < 4 ? 0 : code / 2 - 1; }
constexpr u32 CmpMagnitudeBase(u32 code) { return code < 4 ? code : (2 + code % 2) << (code / 2 - 1); }
constexpr u32 CmpMagnitudeCode(u32 value) {
    if (value < 4)
        return value;
    u32 top = 31 - std::countl_zero(value);
    return 2 * top + ((value >> (top - 1)) & 1);
}

// Lengths of the fixed code for the bytes that describe a code table.
constexpr u8 CmpRunLengths[256] = {
    4, 10, 10, 7, 6, 6, 5, 4, 3, 3, 3, 4, 4, 7, 11, 15,
    15, 15, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    6, 16, 13, 9, 8, 7, 7, 7, 6, 5, 5, 6, 6, 10, 13, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    6, 16, 16, 10, 10, 10, 9, 8, 7, 7, 6, 8, 8, 11, 14, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    9, 16, 16, 9, 11, 10, 10, 9, 9, 8, 8, 11, 11, 14, 16, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    10, 16, 16, 12, 11, 11, 12, 10, 9, 9, 10, 11, 13, 15, 16, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    9, 16, 16, 16, 11, 11, 12, 12, 10, 10, 11, 15, 15, 16, 16, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    10, 16, 16, 16, 13, 16, 14, 12, 11, 10, 12, 16, 15, 16, 16, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
    5, 16, 16, 16, 13, 11, 13, 12, 9, 10, 15, 16, 14, 16, 16, 16,
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
};
