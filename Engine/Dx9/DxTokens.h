#pragma once
#include "Base/rtl/Types.h"

// The tokens of shader bytecode before version 2.0. A shader consists of a version, instructions and an end token. Each
// instruction is followed by its parameters: first the destination, then the sources.

namespace DxToken {

constexpr u32 VS_1_1 = 0xFFFE0101, PS_1_1 = 0xFFFF0101, PS_1_4 = 0xFFFF0104, END = 0xFFFF;

enum Opcode : u32 { MOV = 1, ADD = 2, MAD = 4, MUL = 5, RCP = 6, RSQ = 7, DP3 = 8, DP4 = 9, MIN = 10, MAX = 11,
                    SLT = 12, M4X4 = 20, M4X3 = 21, M3X3 = 23, DCL = 31, DEF = 81, COMMENT = 0xFFFE };

// The bits of a parameter token. PARAMETER is set in every parameter, but in no instruction. NUMBER is the register
// number.
constexpr u32 PARAMETER = 0x80000000, TYPE = 0x70000000, WRITE_MASK = 0xF0000, RELATIVE = 0x2000, NUMBER = 0x7FF;
constexpr u32 TYPE_INPUT = 0x10000000, TYPE_CONSTANT = 0x20000000;

// Returns the number of tokens to skip after an instruction: the text of comments, or the parameter and the four floats
// of a definition, which can look like any token.
constexpr u32 CountDataTokens(u32 instruction) {
    const u32 opcode = instruction & 0xFFFF;
    return opcode == COMMENT ? instruction >> 16 & 0x7FFF : opcode == DEF ? 5 : 0;
}

}  // namespace DxToken
