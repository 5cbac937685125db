#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Terrain/TrnTypes.h"

#include <array>
#include <vector>

// The ground as it is described in a map's file.

template <typename T>
class TrnGrid {
public:
    TrnGrid() = default;
    TrnGrid(u32 columns, u32 rows) : m_columns(columns), m_values(size_t(columns) * rows) {}

    T&       At(u32 column, u32 row) { return m_values[size_t(row) * m_columns + column]; }
    const T& At(u32 column, u32 row) const { return m_values[size_t(row) * m_columns + column]; }
    TrnGridView<T> View(const TrnRange& range) const { return {m_values.data(), m_columns, range}; }
    auto begin() { return m_values.begin(); }
    auto end() { return m_values.end(); }

private:
    u32 m_columns = 0;
    std::vector<T> m_values;
};

struct TrnShadowRecord {
    std::vector<u8> mask;                         // compressed, for TrnShadowDecode; empty if there are no shadows
    // A bit for each cell, beginning with the highest bit of each byte. It is set if the cell is completely in shadow.
    std::array<u8, TRN_CHUNK_CELLS * TRN_CHUNK_CELLS / 8> darkCells{};

    bool IsDark(u32 x, u32 y) const { return darkCells[(y * TRN_CHUNK_CELLS + x) / 8] >> (7 - x % 8) & 1; }
};

struct TrnHeightRange { f32 highest, lowest; };

struct TrnMap {
    TrnMap(const Vec2& corner, const TrnCells& size);           // `corner` is the position of vertex 0, 0

    TrnRange Vertices() const { return {0, 0, cells.columns + 1, cells.rows + 1}; }
    TrnRange Chunks() const { return {0, 0, cells.columns / TRN_CHUNK_CELLS, cells.rows / TRN_CHUNK_CELLS}; }
    Vec2 ToWorld(f32 column, f32 row) const { return {rect.left + TRN_CELL * column, rect.bottom - TRN_CELL * row}; }
    Vec2 ToGrid(const Vec2& p) const { return {(p.x - rect.left) / TRN_CELL, (rect.bottom - p.y) / TRN_CELL}; }
    Vec3 Position(u32 column, u32 row) const {
        const Vec2 p = ToWorld(f32(column), f32(row));
        return {p.x, p.y, heights.At(column, row)};
    }
    TrnRange CellsUnder(const Rect& area) const;                // empty if the area is outside the map
    Vec3 Normal(u32 column, u32 row) const;                     // of the ground at a vertex
    u32  Variation(u32 column, u32 row) const {                 // the quadrant that fills a cell; 0: a random one
        return variations.At(column / 4, row) >> column % 4 * 2 & 3;
    }

    void ComputeHeightRanges();
    void ComputeIntensities(f32 sunAngle);

    TrnCells cells;
    Rect     rect;

    // By vertex
    TrnGrid<f32> heights;
    TrnGrid<u8>  textures;                        // valid indices of the two lists below and of the terrain's layers
    TrnGrid<u8>  intensities;                     // of the sunlight
    // By cell: each byte has the values of four cells
    TrnGrid<u8>  variations;
    // By chunk
    TrnGrid<TrnHeightRange>  heightRanges;
    TrnGrid<TrnShadowRecord> shadows;
    // By texture
    std::vector<u8> priorities = {0};             // a texture covers those with lower priorities
    std::vector<u8> surfaceKinds = {0};
};

// Returns the chunks that contain these cells.
inline TrnRange TrnCellsToChunks(const TrnRange& cells) {
    constexpr u32 n = TRN_CHUNK_CELLS;
    return cells.IsEmpty() ? TrnRange{}
                           : TrnRange{cells.c0 / n, cells.r0 / n, (cells.c1 + n - 1) / n, (cells.r1 + n - 1) / n};
}
inline TrnRange TrnChunkToVertices(const TrnVertex& chunk) {
    constexpr u32 n = TRN_CHUNK_CELLS;
    return {chunk.column * n, chunk.row * n, chunk.column * n + n + 1, chunk.row * n + n + 1};
}
