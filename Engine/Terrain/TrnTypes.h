#pragma once
#include "Base/rtl/Types.h"

// The ground is a grid of square cells with a vertex at each corner. Columns are counted from the smallest x, rows from
// the largest y. Heights are z values: the smaller, the higher.

constexpr f32 TRN_CELL = 96;
constexpr u32 TRN_CHUNK_CELLS = 32;               // along each side of a chunk; the ground is drawn in chunks
constexpr f32 TRN_CHUNK = TRN_CELL * TRN_CHUNK_CELLS;

struct TrnCells { u32 columns, rows; };           // there is one more column and row of vertices
struct TrnVertex {                                // also the position of a chunk, counted in chunks
    u32 column = 0, row = 0;
    bool operator==(const TrnVertex&) const = default;
};

struct TrnRange {                                 // of vertices, cells or chunks; c1 and r1 are just after the range
    u32 c0 = 0, r0 = 0, c1 = 0, r1 = 0;
    bool IsEmpty() const { return c0 >= c1 || r0 >= r1; }
    bool Contains(u32 column, u32 row) const { return column >= c0 && column < c1 && row >= r0 && row < r1; }
    bool operator==(const TrnRange&) const = default;

    template <typename Visit>
    void ForEach(Visit visit) const {             // calls visit(column, row), row after row
        for (u32 row = r0; row < r1; ++row)
            for (u32 column = c0; column < c1; ++column)
                visit(column, row);
    }
};

struct TrnVertexRect {
    TrnRange  range;                              // limited to the ground; empty if the rectangle is outside
    TrnVertex centre, size;                       // before the rectangle was limited to the ground
};

// The values at the vertices of a range. A view is valid as long as its terrain exists.
template <typename T>
struct TrnGridView {
    const T* origin;                              // first value of the whole grid
    u32      pitch;
    TrnRange range;

    T At(u32 column, u32 row) const {
        ASSERT(range.Contains(column, row));
        return origin[size_t(row) * pitch + column];
    }
};
