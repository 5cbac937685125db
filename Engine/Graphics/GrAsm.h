#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// Assembles the text of a vertex or pixel shader into the tokens that Direct3D expects:
//
//     vs_1_1                        ; or vs_2_0, ps_1_1 to ps_1_4, ps_2_0
//     dcl_position v0
//     def c4, 0.5, 0, 0, 1
//     m4x4 oPos, v0, c0
//     mad r0.xyz, -v1, c[a0.x + 5].x, r1
//
// Each line has one instruction. Its name may end in _x2, _x4, _x8, _d2, _d4, _d8 and _sat. A source `a` may be written
// as -a, 1-a, a_bias, a_bx2, a_x2, a_dz, a_dw or a_abs. Returns false and an error message if a line is invalid.
bool GrAsmShader(const char* text, std::vector<u32>& tokens, std::string& error);
