#pragma once
#include "Base/rtl/Types.h"

#include <bit>

// The format of compressed streams, which uses repeated strings (LZ77) and Huffman codes.
//
// A stream consists of 32-bit little-endian words, whose bits are read from the highest to the lowest. After the last
// word, all bits are 0. The fields, with their size in bits:
//
//   4   mode: 0 without reference data, 1 with reference data
//   4   minimum length of copies from the output, minus 1
//   4   only in mode 1: minimum length of copies from the reference, minus 1
//       blocks, until the output is complete:
//           code table of literals and lengths
//           code table of distances
//           only in mode 1: code table of offsets
//       4   number of symbols in the block, in units of 4,096, minus 1; the last block may have fewer
//           symbols:
//               0 to 255     literal: this byte
//               256 to 284   copy from the output: extra bits of the length, distance symbol, its extra bits
//               285 to 313   copy from the reference: extra bits of the length, offset symbol, its extra bits
//
// A code table consists of the number of symbols (16 bits) and the lengths of their codes, from the last symbol to the
// first. Up to 8 equal lengths in a row are one byte, length + 32 * (repeats - 1), which has a Huffman code itself
// (CmpRunLengths). If all lengths are 0, the last symbol has a code of 0 bits. The largest codes belong to the shortest
// lengths. Among codes of the same length, the largest belongs to the first symbol.
//
// An offset is the difference between the position in the reference from which data is copied and the expected
// position. The lowest bit of its symbol is 1 if it is negative or 0. The expected position advances with the output.
// But if a copy begins near the start of the previous one, the next copy is expected to begin where this one ended in
// the reference.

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

// Lengths above the minimum: the first length of each code, and the number of extra bits that follow it.
constexpr u8 CmpLengthBase[CmpLengthCodes] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 20, 24,
                                              28, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 255};
constexpr u8 CmpLengthBits[CmpLengthCodes] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                              2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};

// Codes for the size of distances and offsets, two for each power of two: the number of extra bits that follow the
// code, its first value, and the code for a value.
constexpr u32 CmpMagnitudeBits(u32 code) { return code < 4 ? 0 : code / 2 - 1; }
constexpr u32 CmpMagnitudeBase(u32 code) { return code < 4 ? code : (2 + code % 2) << (code / 2 - 1); }
constexpr u32 CmpMagnitudeCode(u32 value) {
    if (value < 4)
        return value;
    u32 top = 31 - std::countl_zero(value);
    return 2 * top + ((value >> (top - 1)) & 1);
}

// Code lengths of the bytes that describe a code table.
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
