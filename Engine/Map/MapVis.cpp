#include "Engine/Map/MapVis.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrCull.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnApi.h"

#include <cstring>
#include <limits>

namespace {

constexpr s32 CELLS = 2;                          // of the terrain, to a square either way
constexpr u32 SETS = 2, LEVELS = 5;
constexpr s32 SIZE = 400;                         // squares either way
constexpr s32 BLOCK = s32(MapVisData::BLOCK), BLOCKS = SIZE / BLOCK, BLOCKS_BEFORE = 12;
constexpr f32 DEFAULT_MARGIN = 240;               // for what stands on the ground
constexpr f32 EYE_RISE = 50;                      // sight lines start that far above the eye
constexpr f32 BEYOND_MAP = std::numeric_limits<f32>::lowest();  // an endless wall
constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

struct Square { f32 top, bottom; };               // heights; smaller ones are higher
using BlockSquares = std::array<Square, size_t(BLOCK) * BLOCK>;

constexpr u32 SizeOf(u32 level) { return u32(SIZE) >> level; }
constexpr u32 WordsPerRow(u32 level) { return (SizeOf(level) + 31) / 32; }
using Bits = std::vector<u32>;

struct Grid {
    Grid() : squares(size_t(SIZE) * SIZE) {
        for (u32 set = 0; set < SETS; ++set) {
            seen[set].assign(size_t(SIZE) * WordsPerRow(0), 0);
            for (u32 level = 0; level < LEVELS; ++level)
                shown[set][level].assign(size_t(SizeOf(level)) * WordsPerRow(level), 0xFFFFFFFF);
        }
    }

    s32  firstColumn = 0, firstRow = 0;           // in squares of the map; may lie before its edge
    bool isBuilt = false;
    std::vector<Square> squares;
    f32  highest = 0;
    std::unordered_map<u32, BlockSquares> blocks; // by column and row, those around the last eye

    s32  eyeColumn = -1, eyeRow = -1;             // in the grid
    f32  eyeHeight = 0, waterHeight = 0;          // with which it was last worked out
    Bits seen[SETS];
    Bits shown[SETS][LEVELS];                     // what is seen and within the view, at each coarser level
};
Grid& TheGrid() {
    static auto* grid = new Grid;
    return *grid;
}

void SetBit(Bits& bits, s32 column, s32 row) {
    bits[size_t(row) * WordsPerRow(0) + u32(column) / 32] |= 1u << u32(column) % 32;
}

BlockSquares ReadBlock(const TrnTerrain& terrain, const MapVisData* data, u32 column, u32 row) {
    const f32 margin = data ? data->Margin() : DEFAULT_MARGIN;
    const MapVisData::Tops* tops = data ? data->Find(column, row) : nullptr;
    BlockSquares squares;
    for (u32 i = 0; i < squares.size(); ++i) {
        const u32 x = (column * BLOCK + i % BLOCK) * CELLS, y = (row * BLOCK + i / BLOCK) * CELLS;
        f32 top = INFINITE, bottom = -INFINITE;
        for (u32 corner = 0; corner < (CELLS + 1) * (CELLS + 1); ++corner) {
            // What lies below the sea can't be seen anyway: the sea can.
            const f32 height = std::min(0.0f, TrnHeightAt(terrain, x + corner % (CELLS + 1), y + corner / (CELLS + 1)));
            top = std::min(top, height);
            bottom = std::max(bottom, height);
        }
        squares[i] = {std::min(top - margin, tops ? (*tops)[i] : INFINITE), bottom};
    }
    return squares;
}

void BuildSquares(Grid& grid, const TrnTerrain& terrain, const MapVisData* data) {
    const TrnCells cells = TrnQueryCells(terrain);
    const s32 columns = s32(cells.columns) / CELLS / BLOCK, rows = s32(cells.rows) / CELLS / BLOCK;
    const s32 firstColumn = grid.firstColumn / BLOCK, firstRow = grid.firstRow / BLOCK;
    std::unordered_map<u32, BlockSquares> before;
    before.swap(grid.blocks);
    std::fill(grid.squares.begin(), grid.squares.end(), Square{BEYOND_MAP, BEYOND_MAP});
    grid.highest = INFINITE;
    for (s32 row = std::max(firstRow, 0); row < std::min(firstRow + BLOCKS, rows); ++row)
        for (s32 column = std::max(firstColumn, 0); column < std::min(firstColumn + BLOCKS, columns); ++column) {
            const u32 key = u32(row) << 16 | u32(column);
            const auto known = before.find(key);
            const BlockSquares& squares = grid.blocks[key] =
                known != before.end() ? known->second : ReadBlock(terrain, data, u32(column), u32(row));
            const s32 first = ((row - firstRow) * SIZE + column - firstColumn) * BLOCK;
            for (s32 y = 0; y < BLOCK; ++y)
                std::copy_n(&squares[size_t(y) * BLOCK], BLOCK, &grid.squares[size_t(first + y * SIZE)]);
            for (const Square& square : squares)
                grid.highest = std::min(grid.highest, square.top);
        }
    // Every line ends at the border.
    for (s32 i = 0; i < SIZE; ++i)
        for (const s32 at : {i, (SIZE - 1) * SIZE + i, i * SIZE, i * SIZE + SIZE - 1})
            grid.squares[size_t(at)] = {-INFINITE, -INFINITE};
    grid.isBuilt = true;
}

struct Corner { s32 x, y; };                      // where the squares (x - 1, y - 1) to (x, y) meet

// One line of sight. It passes over the squares like a stick that is lifted by what it hits: what lies wholly below it
// is hidden.
class SightLine {
public:
    SightLine(Grid& grid, f32 ceiling) : m_grid(grid), m_ceiling(ceiling) {}

    // The result is how many steps it came before it met the first hidden square.
    u32 Walk(const Corner& from, const Corner& to) {
        const Corner d = {to.x - from.x, to.y - from.y};
        const s32 stepX = d.x > 0 ? 1 : d.x < 0 ? -1 : 0, stepY = d.y > 0 ? 1 : d.y < 0 ? -1 : 0;
        const s32 lengthX = std::abs(d.x), lengthY = std::abs(d.y);
        const bool isWide = lengthX >= lengthY;
        const s32 major = isWide ? lengthX : lengthY, minor = isWide ? lengthY : lengthX;
        // The square on the line's side of a corner, after a step along the major axis and after one along the other
        Corner first, second;
        if (stepX > 0 && stepY >= 0)
            first = isWide ? Corner{-1, 0} : Corner{0, -1}, second = {-1, 0};
        else if (stepX <= 0 && stepY > 0)
            first = isWide ? Corner{0, 0} : Corner{-1, -1}, second = {-1, -1};
        else if (stepX < 0 && stepY <= 0)
            first = isWide ? Corner{0, -1} : Corner{-1, 0}, second = {0, -1};
        else
            first = isWide ? Corner{-1, -1} : Corner{0, 0}, second = {0, 0};

        m_height = m_grid.eyeHeight;
        m_slope = INFINITE;                       // straight down: the first square sets the horizon
        m_hidden = NEVER;
        m_isUnderWater = false;
        Corner at = from;
        s32 error = 0;
        for (m_steps = 1;; ++m_steps) {
            (isWide ? at.x : at.y) += isWide ? stepX : stepY;
            m_height += m_slope;
            if (m_height <= m_ceiling || !See(at.x + first.x, at.y + first.y))
                return m_hidden;
            error += minor;
            if (error >= major) {
                error -= major;
                (isWide ? at.y : at.x) += isWide ? stepY : stepX;
                if (!See(at.x + second.x, at.y + second.y))
                    return m_hidden;
            }
        }
    }

    static constexpr u32 NEVER = 0xFFFFFFFF;

private:
    // False when the line ends here.
    bool See(s32 column, s32 row) {
        ASSERT(column >= 0 && row >= 0 && column < SIZE && row < SIZE);
        const Square& square = m_grid.squares[size_t(row) * SIZE + size_t(column)];
        if (square.top >= m_height) {
            m_hidden = std::min(m_hidden, m_steps);
            return true;
        }
        if (square.bottom < m_height) {
            const bool wasFalling = m_slope > 0;
            m_height = square.bottom;
            if (m_height <= m_ceiling) {
                if (m_height == BEYOND_MAP && wasFalling)
                    SetBit(m_grid.seen[1], column, row);        // over the edge there may be sea
                return false;
            }
            m_slope = (m_height - m_grid.eyeHeight) / f32(m_steps);
        }
        m_isUnderWater |= m_height >= m_grid.waterHeight;
        SetBit(m_grid.seen[0], column, row);
        if (m_isUnderWater)
            SetBit(m_grid.seen[1], column, row);
        return true;
    }

    Grid& m_grid;
    const f32 m_ceiling;                          // above it nothing can be in the way
    f32  m_height = 0, m_slope = 0;               // for each step
    u32  m_steps = 0, m_hidden = NEVER;
    bool m_isUnderWater = false;
};

void LookAround(Grid& grid) {
    constexpr u32 NEAR = 10;
    for (Bits& bits : grid.seen)
        std::fill(bits.begin(), bits.end(), 0);
    SightLine line(grid, std::min(grid.eyeHeight, grid.highest - 1));
    const s32 vx = grid.eyeColumn, vy = grid.eyeRow, last = SIZE - 1;
    bool wasHidden = false;
    // To each square of the border, and to both of its sides where something near the eye hides what lies behind it
    const auto look = [&](s32 bx, s32 by) {
        const s32 a = bx > vx || (bx == vx && by < vy), b = by < vy || (by == vy && bx < vx);
        const bool isHidden = line.Walk({vx + 1 - b, vy + 1 - a}, {bx + b, by + a}) < NEAR;
        if (isHidden || wasHidden)
            line.Walk({vx + b, vy + a}, {bx + 1 - b, by + 1 - a});
        wasHidden = isHidden;
    };
    for (s32 y = vy; y < last; ++y)
        look(last, y);
    for (s32 x = last; x > 0; --x)
        look(x, last);
    for (s32 y = last; y > 0; --y)
        look(0, y);
    for (s32 x = 0; x < last; ++x)
        look(x, 0);
    for (s32 y = 0; y < vy; ++y)
        look(last, y);
}

// Two neighbouring bits become one.
u32 HalveBits(u32 word) {
    word = (word | word >> 1) & 0x55555555;
    word = (word | word >> 1) & 0x33333333;
    word = (word | word >> 2) & 0x0F0F0F0F;
    word = (word | word >> 4) & 0x00FF00FF;
    return (word | word >> 8) & 0x0000FFFF;
}

void Show(Grid& grid, const Rect& mapRect) {
    std::array<GrSpan, SIZE> spans;
    constexpr f32 square = TRN_CELL * CELLS;
    GrCullGroundGrid({mapRect.left + f32(grid.firstColumn) * square, mapRect.bottom - f32(grid.firstRow) * square},
                     {square, -square}, spans);
    for (u32 set = 0; set < SETS; ++set) {
        auto& levels = grid.shown[set];
        for (s32 row = 0; row < SIZE; ++row) {
            const s32 first = std::clamp(spans[size_t(row)].first, 0, SIZE),
                end = std::clamp(spans[size_t(row)].end, 0, SIZE);
            for (u32 word = 0; word < WordsPerRow(0); ++word) {
                const auto below = [&](s32 column) {            // bits of this word before the column
                    const s32 bit = column - s32(word * 32);
                    return bit <= 0 ? 0 : bit >= 32 ? 0xFFFFFFFF : (1u << bit) - 1;
                };
                const size_t at = size_t(row) * WordsPerRow(0) + word;
                levels[0][at] = grid.seen[set][at] & below(end) & ~below(first);
            }
        }
        for (u32 level = 1; level < LEVELS; ++level)
            for (u32 row = 0; row < SizeOf(level); ++row)
                for (u32 word = 0; word < WordsPerRow(level); ++word) {
                    const u32 width = WordsPerRow(level - 1);
                    const auto both = [&](u32 from) {
                        const u32* finer = &levels[level - 1][size_t(2 * row) * width];
                        return from < width ? finer[from] | finer[width + from] : 0;
                    };
                    levels[level][size_t(row) * WordsPerRow(level) + word] =
                        HalveBits(both(2 * word)) | HalveBits(both(2 * word + 1)) << 16;
                }
    }
}

} // namespace

// The chunk:
//     "VISD"    u32 0    f32 margin    u32 size of the rest
//     u32 for each block of the map: where its heights begin, or -1; counted from here
//     heights: f32 base, step, then a byte for each square, 0 for none. After two equal bytes stands how
//     often it follows.
bool MapVisData::Import(const Rect& mapRect, std::span<const u8> data) {
    constexpr u32 signature = 0x44534956, noBlock = 0xFFFFFFFF;
    constexpr f32 blockSize = BLOCK * TRN_CELL * CELLS;
    MsReader reader(data);
    if (reader.Get<u32>() != signature || reader.Get<u32>() != 0)
        return false;
    m_margin = reader.Get<f32>();
    const std::span<const u8> payload = reader.Take(reader.Get<u32>());
    m_columns = MathCeilU(mapRect.Width() / blockSize);
    const u32 rows = MathCeilU(mapRect.Height() / blockSize);
    MsReader table(payload);
    const std::vector<u32> offsets = table.GetMany<u32>(u64(m_columns) * rows);
    if (reader.HasFailed() || table.HasFailed() || !std::isfinite(m_margin))
        return false;
    u32 damaged = 0;
    for (const u32 offset : offsets) {
        std::unique_ptr<Tops>& block = m_blocks.emplace_back();
        if (offset == noBlock)
            continue;
        MsReader bytes(payload.subspan(std::min<size_t>(offset, payload.size())));
        const f32 base = bytes.Get<f32>(), step = bytes.Get<f32>();
        auto tops = std::make_unique<Tops>();
        size_t filled = 0;
        s32 before = -1;
        while (filled < tops->size() && !bytes.HasFailed()) {
            const u8 value = bytes.Get<u8>();
            const size_t count = value == before ? 1 + size_t(bytes.Get<u8>()) : 1;
            before = value == before ? -1 : value;
            const size_t end = std::min(filled + count, tops->size() + 1);
            if (end > tops->size())
                bytes.Fail();
            else
                std::fill(tops->begin() + filled, tops->begin() + end, value ? base + value * step : INFINITE);
            filled = end;
        }
        if (bytes.HasFailed() || !std::isfinite(base) || !std::isfinite(step))
            ++damaged;
        else
            block = std::move(tops);
    }
    if (damaged)
        LogPrintf(LOG_ERROR, "Visibility data: %u of %u blocks are damaged", damaged, u32(offsets.size()));
    return true;
}

const MapVisData::Tops* MapVisData::Find(u32 column, u32 row) const {
    const size_t index = size_t(row) * m_columns + column;
    return column < m_columns && index < m_blocks.size() ? m_blocks[index].get() : nullptr;
}

void MapVisReset() {
    Grid& grid = TheGrid();
    grid.isBuilt = false;
    grid.blocks.clear();
    MapVisMarkAllVisible();
}

void MapVisMarkAllVisible() {
    for (auto& levels : TheGrid().shown)
        for (Bits& bits : levels)
            std::fill(bits.begin(), bits.end(), 0xFFFFFFFF);
}

MapVisResult MapVisUpdate(const Rect& mapRect, const TrnTerrain& terrain, const MapVisData* data, const Vec3& eye,
                          f32 waterHeight) {
    Grid& grid = TheGrid();
    // From beyond the map one looks as from its edge.
    const auto squareAt = [](f32 distance, f32 width) {
        return s32(std::clamp(distance, 0.0f, width - 1) / (TRN_CELL * CELLS));
    };
    const f32 width = mapRect.Width(), height = mapRect.Height();
    const s32 column = squareAt(eye.x - mapRect.left, width), row = squareAt(mapRect.bottom - eye.y, height);
    const s32 firstColumn = (column / BLOCK - BLOCKS_BEFORE) * BLOCK, firstRow = (row / BLOCK - BLOCKS_BEFORE) * BLOCK;
    bool hasChanged = false;
    if (!grid.isBuilt || firstColumn != grid.firstColumn || firstRow != grid.firstRow) {
        grid.firstColumn = firstColumn;
        grid.firstRow = firstRow;
        BuildSquares(grid, terrain, data);
        hasChanged = true;
    }
    // Sinking hides nothing that one would miss.
    const s32 eyeColumn = column - firstColumn, eyeRow = row - firstRow;
    if (hasChanged || eyeColumn != grid.eyeColumn || eyeRow != grid.eyeRow || eye.z < grid.eyeHeight ||
        waterHeight != grid.waterHeight) {
        grid.eyeColumn = eyeColumn;
        grid.eyeRow = eyeRow;
        grid.eyeHeight = eye.z - EYE_RISE;
        grid.waterHeight = waterHeight;
        LookAround(grid);
        hasChanged = true;
    }
    Show(grid, mapRect);
    // Who stands at the edge may look past it, where no sight line goes.
    const bool isAtEdge = column == 0 || row == 0 || column == squareAt(width, width) ||
                          row == squareAt(height, height);
    const Bits& water = grid.shown[1][0];
    return {hasChanged, isAtEdge || std::any_of(water.begin(), water.end(), [](u32 word) { return word != 0; })};
}

MapVisibilityBits MapGetVisibilityBits(u32 set, u32 level) {
    ASSERT(set < SETS && level < LEVELS);
    const Grid& grid = TheGrid();
    const u32 size = SizeOf(level);
    return {grid.shown[set][level].data(), size, size, WordsPerRow(level), grid.firstColumn >> level,
            grid.firstRow >> level};
}
