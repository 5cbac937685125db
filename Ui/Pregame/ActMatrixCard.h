#pragma once
#include "Engine/Frame/Frame.h"

// Asks for three numbers from the card that came with the account. Create parameter: u32[3], the indices of their
// cells, row by row.
intptr_t ActMatrixCardProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 ACT_MATRIX_COLUMNS = 9, ACT_MATRIX_CELLS = ACT_MATRIX_COLUMNS * ACT_MATRIX_COLUMNS;
constexpr u32 ACT_FILE_MATRIX_CELL = 282827;      // 32 x 32: the border of a cell
enum : u32 {
    ACT_MATRIX_NOTIFY_CANCELLED = 6,
    ACT_MATRIX_NOTIFY_ANSWER = 7,                 // a: the digits as text
};
