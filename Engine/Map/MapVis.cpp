#include "Engine/Map/MapVis.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrCull.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnApi.h"

#include <cstring>
#include <limits>

namespace {

constexpr s32 SQUARE_CELLS = 2;                   // terrain cells per square, in each direction
enum VisibleSet : u32 { DIRECT, REFLECTED, SET_COUNT };         // squares that are seen directly or in the water
constexpr u32 LEVEL_COUNT = 5;
constexpr s32 SIZE = 400;                         // width and height of the grid in squares
constexpr s32 BLOCK = s32(MapVisData::BLOCK), BLOCK_COUNT = SIZE / BLOCK, BLOCKS_BEFORE = 12;
constexpr f32 DEFAULT_MARGIN = 240;               // assumed height of objects on the ground
constexpr f32 EYE_RISE = 50;                      // lines of sight start this far above the camera
constexpr f32 BEYOND_MAP = std::numeric_limits<f32>::lowest();  // height outside the map, like an infinite wall
constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

struct Square { f32 top, bottom; };               // z values of the highest and the lowest point
using BlockSquares = std::array<Square, size_t(BLOCK) * BLOCK>;

constexpr u32 GetSize(u32 level) { return u32(SIZE) >> level; }
constexpr u32 GetWordsPerRow(u32 level) { return (GetSize(level) + 31) / 32; }
using Bits = std::vector<u32>;

struct Grid {
    Grid() : squares(size_t(SIZE) * SIZE) {
        for (u32 set = 0; set < SET_COUNT; ++set) {
            seen[set].assign(size_t(SIZE) * GetWordsPerRow(0), 0);
            for (u32 level = 0; level < LEVEL_COUNT; ++level)
                shown[set][level].assign(size_t(GetSize(level)) * GetWordsPerRow(level), 0xFFFFFFFF);
        }
    }

    Square& At(s32 column, s32 row) { return squares[size_t(row) * SIZE + size_t(column)]; }

    s32  firstColumn = 0, firstRow = 0;           // position on the map in squares; may be negative
    bool isBuilt = false;
    std::vector<Square> squares;
    f32  highest = 0;
    std::unordered_map<u32, BlockSquares> blocks; // those around the last camera position, by column and row

    s32  eyeColumn = -1, eyeRow = -1;             // position in the grid
    f32  eyeHeight = 0, waterHeight = 0;          // of the last update
    Bits seen[SET_COUNT];
    Bits shown[SET_COUNT][LEVEL_COUNT];           // squares that are seen and within the view, at each level
};
Grid& GetGrid() {
    static auto* grid = new Grid;
    return *grid;
}

void SetBit(Bits& bits, s32 column, s32 row) {
    bits[size_t(row) * GetWordsPerRow(0) + u32(column) / 32] |= 1u << u32(column) % 32;
}

// Returns the heights of the highest and the lowest ground in a square, as z values: a smaller one is higher. Ground
// below sea level is hidden by the sea, so the surface of the sea is used there.
Square GetGroundSpan(const TrnTerrain& terrain, u32 column, u32 row) {
    constexpr f32 seaLevel = 0;
    const u32 firstX = column * SQUARE_CELLS, firstY = row * SQUARE_CELLS;
    Square span = {INFINITE, -INFINITE};
    for (u32 y = 0; y <= SQUARE_CELLS; ++y)
        for (u32 x = 0; x <= SQUARE_CELLS; ++x) {
            const f32 z = std::min(seaLevel, TrnHeightAt(terrain, firstX + x, firstY + y));
            span.top = std::min(span.top, z);
            span.bottom = std::max(span.bottom, z);
        }
    return span;
}

// Computes the heights of a block of squares, including the objects on the ground. Without data about the objects, each
// square is assumed to have objects that are DEFAULT_MARGIN high.
BlockSquares BuildBlock(const TrnTerrain& terrain, const MapVisData* data, u32 column, u32 row) {
    const f32 margin = data ? data->Margin() : DEFAULT_MARGIN;
    const MapVisData::Tops* objectTops = data ? data->Find(column, row) : nullptr;
    BlockSquares squares;
    for (u32 y = 0; y < BLOCK; ++y)
        for (u32 x = 0; x < BLOCK; ++x) {
            const u32 index = y * BLOCK + x;
            const Square ground = GetGroundSpan(terrain, column * BLOCK + x, row * BLOCK + y);
            const f32 objectTop = objectTops ? (*objectTops)[index] : INFINITE;
            squares[index] = {std::min(ground.top - margin, objectTop), ground.bottom};
        }
    return squares;
}

// Copies a block to this position in the grid.
void CopyBlock(const BlockSquares& squares, Grid& grid, s32 column, s32 row) {
    for (s32 y = 0; y < BLOCK; ++y)
        std::copy_n(&squares[size_t(y) * BLOCK], BLOCK, &grid.At(column, row + y));
    for (const Square& square : squares)
        grid.highest = std::min(grid.highest, square.top);
}

// Surrounds the grid with infinitely high squares, so that every line of sight ends there.
void CloseBorder(Grid& grid) {
    constexpr Square wall = {-INFINITE, -INFINITE};
    for (s32 i = 0; i < SIZE; ++i)
        grid.At(i, 0) = grid.At(i, SIZE - 1) = grid.At(0, i) = grid.At(SIZE - 1, i) = wall;
}

// Fills the grid with the heights at its current position. Blocks that were in the grid before aren't computed again.
void BuildGrid(Grid& grid, const TrnTerrain& terrain, const MapVisData* data) {
    const TrnCells cells = TrnQueryCells(terrain);
    // Positions and sizes in blocks.
    const s32 mapColumns = s32(cells.columns) / SQUARE_CELLS / BLOCK, mapRows = s32(cells.rows) / SQUARE_CELLS / BLOCK;
    const s32 firstColumn = grid.firstColumn / BLOCK, firstRow = grid.firstRow / BLOCK;
    const s32 endColumn = std::min(firstColumn + BLOCK_COUNT, mapColumns);
    const s32 endRow = std::min(firstRow + BLOCK_COUNT, mapRows);

    std::unordered_map<u32, BlockSquares> previousBlocks;
    previousBlocks.swap(grid.blocks);
    std::fill(grid.squares.begin(), grid.squares.end(), Square{BEYOND_MAP, BEYOND_MAP});
    grid.highest = INFINITE;                      // CopyBlock updates it
    for (s32 row = std::max(firstRow, 0); row < endRow; ++row)
        for (s32 column = std::max(firstColumn, 0); column < endColumn; ++column) {
            const u32 key = u32(row) << 16 | u32(column);
            const auto previous = previousBlocks.find(key);
            BlockSquares& squares = grid.blocks[key];
            if (previous != previousBlocks.end())
                squares = previous->second;
            else
                squares = BuildBlock(terrain, data, u32(column), u32(row));
            CopyBlock(squares, grid, (column - firstColumn) * BLOCK, (row - firstRow) * BLOCK);
        }
    CloseBorder(grid);
    grid.isBuilt = true;
}

struct Corner { s32 x, y; };                      // the common corner of the squares (x - 1, y - 1) to (x, y)

// The squares that a line of sight enters after each step, as offsets from the corner where the step ends. Each step is
// along the major axis, on which the line covers the greater distance, or along the minor axis.
struct VisitedSquares { Corner afterMajorStep, afterMinorStep; };

// Chooses the squares so that two successive ones always have a common side.
VisitedSquares ChooseSquares(s32 stepX, s32 stepY, bool isMajorX) {
    if (stepX > 0 && stepY >= 0)
        return {isMajorX ? Corner{-1, 0} : Corner{0, -1}, {-1, 0}};
    if (stepX <= 0 && stepY > 0)
        return {isMajorX ? Corner{0, 0} : Corner{-1, -1}, {-1, -1}};
    if (stepX < 0 && stepY <= 0)
        return {isMajorX ? Corner{0, -1} : Corner{-1, 0}, {0, -1}};
    return {isMajorX ? Corner{-1, -1} : Corner{0, 0}, {0, 0}};
}

// A direction in which a line of sight moves from corner to corner. Each line has two.
struct Axis {
    Corner step;
    s32    length;                                // total number of steps
    Corner visitedSquare;                         // after each step, as an offset from the corner that it leads to
};
struct Axes { Axis major, minor; };

Axes GetAxes(const Corner& from, const Corner& to) {
    const auto getSign = [](s32 value) { return (value > 0) - (value < 0); };
    const s32 stepX = getSign(to.x - from.x), stepY = getSign(to.y - from.y);
    const s32 lengthX = std::abs(to.x - from.x), lengthY = std::abs(to.y - from.y);
    const bool isMajorX = lengthX >= lengthY;
    const VisitedSquares squares = ChooseSquares(stepX, stepY, isMajorX);
    if (isMajorX)
        return {{{stepX, 0}, lengthX, squares.afterMajorStep}, {{0, stepY}, lengthY, squares.afterMinorStep}};
    return {{{0, stepY}, lengthY, squares.afterMajorStep}, {{stepX, 0}, lengthX, squares.afterMinorStep}};
}

// A line of sight from the camera over the squares of the grid. At each square, everything below the line is hidden by
// the ground between the camera and the square. The line starts out straight down, so that nothing is hidden. A square
// whose lowest point is above the line lifts it: from there on, the line rises or falls at the angle at which the
// camera sees that point. Heights are z values: a larger one is lower.
class SightLine {
public:
    SightLine(Grid& grid, f32 ceiling) : m_grid(grid), m_ceiling(ceiling) {}

    // Returns the number of steps to the first hidden square, or NEVER.
    u32 Walk(const Corner& from, const Corner& to) {
        const auto [major, minor] = GetAxes(from, to);
        m_lineHeight = m_grid.eyeHeight;
        m_slope = INFINITE;                       // straight down: the first square sets the horizon
        m_firstHiddenStep = NEVER;
        m_hasReachedWater = false;

        // Bresenham's algorithm: each step along the major axis may be followed by one along the minor axis.
        // VisitSquare changes the height and the slope of the line, and finds the first hidden step. The line ends when
        // it is above everything: at the latest at the border of the grid, where the squares are infinitely high.
        Corner corner = from;
        s32 error = 0;
        for (m_steps = 1;; ++m_steps) {
            corner = Add(corner, major.step);
            m_lineHeight += m_slope;
            const bool isAboveEverything = m_lineHeight <= m_ceiling;
            if (isAboveEverything || !VisitSquare(corner.x + major.visitedSquare.x, corner.y + major.visitedSquare.y))
                return m_firstHiddenStep;
            error += minor.length;
            if (error >= major.length) {
                error -= major.length;
                corner = Add(corner, minor.step);
                if (!VisitSquare(corner.x + minor.visitedSquare.x, corner.y + minor.visitedSquare.y))
                    return m_firstHiddenStep;
            }
        }
    }

    static constexpr u32 NEVER = 0xFFFFFFFF;

private:
    static Corner Add(const Corner& a, const Corner& b) { return {a.x + b.x, a.y + b.y}; }

    // Marks the square as seen, unless it is hidden below the line. Returns false if the line ends there.
    bool VisitSquare(s32 column, s32 row) {
        ASSERT(column >= 0 && row >= 0 && column < SIZE && row < SIZE);
        const Square& square = m_grid.At(column, row);
        const bool isHidden = square.top >= m_lineHeight;       // even its highest point is below the line
        if (isHidden) {
            m_firstHiddenStep = std::min(m_firstHiddenStep, m_steps);
            return true;
        }
        const bool liftsLine = square.bottom < m_lineHeight;    // even its lowest point is above the line
        if (liftsLine && !LiftLine(column, row, square.bottom))
            return false;
        // Once the line has reached water, that water can also reflect each further square.
        const bool isAtWater = m_lineHeight >= m_grid.waterHeight;
        m_hasReachedWater |= isAtWater;
        SetBit(m_grid.seen[DIRECT], column, row);
        if (m_hasReachedWater)
            SetBit(m_grid.seen[REFLECTED], column, row);
        return true;
    }

    // Lifts the line to the lowest point of a square. Returns false if the line is then above everything, and ends.
    bool LiftLine(s32 column, s32 row, f32 lowestPoint) {
        const bool wasFalling = m_slope > 0;
        m_lineHeight = lowestPoint;
        const bool isAboveEverything = m_lineHeight <= m_ceiling;
        if (isAboveEverything) {
            const bool isAtMapEdge = m_lineHeight == BEYOND_MAP;
            if (isAtMapEdge && wasFalling)
                MarkSeaBeyondMap(column, row);
            return false;
        }
        m_slope = (m_lineHeight - m_grid.eyeHeight) / f32(m_steps);
        return true;
    }

    // The line ends at the edge of the map, but the sea continues. A line that is still falling there would reach the
    // surface of the sea further out. Marking the square makes MapVisUpdate report that water is visible.
    void MarkSeaBeyondMap(s32 column, s32 row) { SetBit(m_grid.seen[REFLECTED], column, row); }

    Grid& m_grid;
    const f32 m_ceiling;                          // nothing can block the line above this height
    f32  m_lineHeight = 0;                        // after the last step
    f32  m_slope = 0;                             // change of the height per major step; positive if the line falls
    u32  m_steps = 0, m_firstHiddenStep = NEVER;  // along the major axis
    bool m_hasReachedWater = false;               // later squares may also be reflected in the water
};

// Takes a square at the border of the grid. Returns the corner that a line of sight passes last when it turns clockwise
// around the camera, as an offset from the square's upper left corner. `eye` is the camera's square. The corner depends
// on the direction from the camera to the square:
//
//     upper right    lower right    lower right
//     upper right      camera       lower left
//     upper left     upper left     lower left
Corner GetLastCorner(const Corner& square, const Corner& eye) {
    constexpr Corner upperLeft = {0, 0}, upperRight = {1, 0}, lowerLeft = {0, 1}, lowerRight = {1, 1};
    const bool isLowerRightOfEye = square.x > eye.x && square.y >= eye.y;
    const bool isLowerLeftOfEye = square.x <= eye.x && square.y > eye.y;
    const bool isUpperLeftOfEye = square.x < eye.x && square.y <= eye.y;
    if (isLowerRightOfEye)
        return lowerLeft;
    if (isLowerLeftOfEye)
        return upperLeft;
    if (isUpperLeftOfEye)
        return upperRight;
    return lowerRight;                            // the square is to the upper right of the camera
}

// Casts a line of sight from the camera's square to a square at the border of the grid. Returns true if the line finds
// hidden squares near the camera. If it does, or if `wasHidden` says that the previous line did, this casts a second
// line. The two lines cross halfway, so each of them visits squares that the other one misses.
//
//     +---A                                 +---A
//     |   | camera's square                 |   | square at the border
//     B---+                                 B---+
//
// The first line goes from A to B, and the second one from B to A. B is the corner that GetLastCorner returns. The
// drawing shows it for a border square to the right of the camera.
bool CastLines(SightLine& line, const Corner& eye, const Corner& border, bool wasHidden) {
    constexpr u32 nearbySteps = 10;
    const Corner b = GetLastCorner(border, eye), a = {1 - b.x, 1 - b.y};            // relative to each square
    const Corner eyeA = {eye.x + a.x, eye.y + a.y}, eyeB = {eye.x + b.x, eye.y + b.y};
    const Corner borderA = {border.x + a.x, border.y + a.y}, borderB = {border.x + b.x, border.y + b.y};
    const bool isHidden = line.Walk(eyeA, borderB) < nearbySteps;
    if (isHidden || wasHidden)
        line.Walk(eyeB, borderA);
    return isHidden;
}

// Marks the squares that the camera sees, by casting lines of sight to all squares at the border of the grid.
void CastSightLines(Grid& grid) {
    for (Bits& bits : grid.seen)
        std::fill(bits.begin(), bits.end(), 0);
    SightLine line(grid, std::min(grid.eyeHeight, grid.highest - 1));
    const Corner eye = {grid.eyeColumn, grid.eyeRow};
    bool wasHidden = false;
    const auto castLine = [&](s32 x, s32 y) { wasHidden = CastLines(line, eye, {x, y}, wasHidden); };

    // Go clockwise around the grid, beginning to the right of the camera.
    constexpr s32 last = SIZE - 1;
    for (s32 y = eye.y; y < last; ++y)
        castLine(last, y);
    for (s32 x = last; x > 0; --x)
        castLine(x, last);
    for (s32 y = last; y > 0; --y)
        castLine(0, y);
    for (s32 x = 0; x < last; ++x)
        castLine(x, 0);
    for (s32 y = 0; y < eye.y; ++y)
        castLine(last, y);
}

// Turns 32 pairs of neighbouring bits into 32 bits. A bit of the result is set if at least one bit of its pair is set.
u32 CombinePairs(u64 bits) {
    if (!bits)                                    // most squares are hidden
        return 0;
    bits = (bits | bits >> 1) & 0x5555555555555555;
    bits = (bits | bits >> 1) & 0x3333333333333333;
    bits = (bits | bits >> 2) & 0x0F0F0F0F0F0F0F0F;
    bits = (bits | bits >> 4) & 0x00FF00FF00FF00FF;
    bits = (bits | bits >> 8) & 0x0000FFFF0000FFFF;
    return u32(bits | bits >> 16);
}

// Computes the coarser levels. A coarser square is shown if any of the four finer squares inside it is shown. A word
// holds 32 squares of a row, so it combines two neighbouring words from each of two finer rows.
void UpdateCoarserLevels(Bits (&levels)[LEVEL_COUNT]) {
    for (u32 level = 1; level < LEVEL_COUNT; ++level) {
        const u32 finerWidth = GetWordsPerRow(level - 1);
        for (u32 row = 0; row < GetSize(level); ++row) {
            const u32* firstFinerRow = &levels[level - 1][size_t(2 * row) * finerWidth];
            const u32* secondFinerRow = firstFinerRow + finerWidth;
            const auto combineRows = [&](u32 finerWord) -> u64 {
                const bool isInGrid = finerWord < finerWidth;
                return isInGrid ? firstFinerRow[finerWord] | secondFinerRow[finerWord] : 0;
            };
            for (u32 word = 0; word < GetWordsPerRow(level); ++word)
                levels[level][size_t(row) * GetWordsPerRow(level) + word] =
                    CombinePairs(combineRows(2 * word) | combineRows(2 * word + 1) << 32);
        }
    }
}

// Returns the bits of a word that are before this column of the grid.
u32 GetBitsBefore(s32 column, u32 word) {
    const s32 bit = std::clamp(column - s32(word * 32), 0, 32);
    return bit == 32 ? 0xFFFFFFFF : (1u << bit) - 1;
}

// A square is shown if no hill hides it (`seen`) and it is inside the camera's field of view.
void UpdateShownSquares(Grid& grid, const Rect& mapRect) {
    std::array<GrSpan, SIZE> spans;               // the columns in the field of view, for each row
    constexpr f32 squareSize = TRN_CELL * SQUARE_CELLS;
    // The first row has the largest y.
    const Vec2 gridCorner = {mapRect.left + f32(grid.firstColumn) * squareSize,
                             mapRect.bottom - f32(grid.firstRow) * squareSize};
    GrCullGroundGrid(gridCorner, {squareSize, -squareSize}, spans);
    for (u32 row = 0; row < SIZE; ++row)
        for (u32 word = 0; word < GetWordsPerRow(0); ++word) {
            const size_t index = size_t(row) * GetWordsPerRow(0) + word;
            const u32 inView = GetBitsBefore(spans[row].end, word) & ~GetBitsBefore(spans[row].first, word);
            for (u32 set = 0; set < SET_COUNT; ++set)
                grid.shown[set][0][index] = grid.seen[set][index] & inView;
        }
    for (auto& levels : grid.shown)
        UpdateCoarserLevels(levels);
}

// Reads the heights of a block, as described below. Returns null if they are corrupt.
std::unique_ptr<MapVisData::Tops> ReadTops(MsReader reader) {
    const f32 base = reader.Get<f32>(), step = reader.Get<f32>();
    auto tops = std::make_unique<MapVisData::Tops>();
    s32 previousValue = -1;
    for (size_t filled = 0; filled < tops->size() && !reader.HasFailed();) {
        const u8 value = reader.Get<u8>();
        size_t count = 1;
        if (value == previousValue) {
            count += reader.Get<u8>();
            previousValue = -1;                   // the next byte begins a new pair, even if it has the same value
        } else {
            previousValue = value;
        }
        if (count > tops->size() - filled)
            return nullptr;
        std::fill_n(tops->begin() + filled, count, value ? base + value * step : INFINITE);
        filled += count;
    }
    const bool isValid = !reader.HasFailed() && std::isfinite(base) && std::isfinite(step);
    return isValid ? std::move(tops) : nullptr;
}

} // namespace

// The VisData chunk:
//     "VISD"    u32 0    f32 margin    u32 size of the following data
//     for each block of the map: u32 offset of its heights within this data, or -1
//     heights: f32 base, step, then a byte for each square, 0 for none. Two equal bytes are followed by the number of
//     further squares with this value.
bool MapVisData::Import(const Rect& mapRect, std::span<const u8> data) {
    constexpr u32 signature = 0x44534956, noBlock = 0xFFFFFFFF;
    constexpr f32 blockSize = BLOCK * TRN_CELL * SQUARE_CELLS;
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
    u32 corruptCount = 0;
    for (const u32 offset : offsets) {
        std::unique_ptr<Tops>& block = m_blocks.emplace_back();
        if (offset == noBlock)
            continue;
        block = ReadTops(MsReader(payload.subspan(std::min<size_t>(offset, payload.size()))));
        if (!block)
            ++corruptCount;
    }
    if (corruptCount)
        LogPrintf(LOG_ERROR, "Visibility data: %u of %u blocks are corrupt", corruptCount, u32(offsets.size()));
    return true;
}

const MapVisData::Tops* MapVisData::Find(u32 column, u32 row) const {
    const size_t index = size_t(row) * m_columns + column;
    return column < m_columns && index < m_blocks.size() ? m_blocks[index].get() : nullptr;
}

void MapVisReset() {
    Grid& grid = GetGrid();
    grid.isBuilt = false;
    grid.blocks.clear();
    MapVisMarkAllVisible();
}

void MapVisMarkAllVisible() {
    for (auto& levels : GetGrid().shown)
        for (Bits& bits : levels)
            std::fill(bits.begin(), bits.end(), 0xFFFFFFFF);
}

MapVisResult MapVisUpdate(const Rect& mapRect, const TrnTerrain& terrain, const MapVisData* data, const Vec3& eye,
                          f32 waterHeight) {
    Grid& grid = GetGrid();
    // A camera outside the map sees the same squares as one at the edge.
    const auto getSquare = [](f32 distance, f32 width) {
        return s32(std::clamp(distance, 0.0f, width - 1) / (TRN_CELL * SQUARE_CELLS));
    };
    const f32 width = mapRect.Width(), height = mapRect.Height();
    const s32 column = getSquare(eye.x - mapRect.left, width), row = getSquare(mapRect.bottom - eye.y, height);
    const s32 firstColumn = (column / BLOCK - BLOCKS_BEFORE) * BLOCK, firstRow = (row / BLOCK - BLOCKS_BEFORE) * BLOCK;

    // Move the grid if the camera has come to another block.
    bool hasChanged = false;
    if (!grid.isBuilt || firstColumn != grid.firstColumn || firstRow != grid.firstRow) {
        grid.firstColumn = firstColumn;
        grid.firstRow = firstRow;
        BuildGrid(grid, terrain, data);
        hasChanged = true;
    }

    // A camera that has only moved down can't see more squares than before, so it needs no update.
    const s32 eyeColumn = column - firstColumn, eyeRow = row - firstRow;
    if (hasChanged || eyeColumn != grid.eyeColumn || eyeRow != grid.eyeRow || eye.z < grid.eyeHeight ||
        waterHeight != grid.waterHeight) {
        grid.eyeColumn = eyeColumn;
        grid.eyeRow = eyeRow;
        grid.eyeHeight = eye.z - EYE_RISE;
        grid.waterHeight = waterHeight;
        CastSightLines(grid);
        hasChanged = true;
    }
    UpdateShownSquares(grid, mapRect);
    // A camera at the edge may see water outside the map, where no line of sight goes.
    const bool isAtEdge =
        column == 0 || row == 0 || column == getSquare(width, width) || row == getSquare(height, height);
    const Bits& water = grid.shown[REFLECTED][0];
    return {hasChanged, isAtEdge || std::any_of(water.begin(), water.end(), [](u32 word) { return word != 0; })};
}

MapVisibilityBits MapGetVisibilityBits(u32 set, u32 level) {
    ASSERT(set < SET_COUNT && level < LEVEL_COUNT);
    const Grid& grid = GetGrid();
    const u32 size = GetSize(level);
    return {grid.shown[set][level].data(), size, size, GetWordsPerRow(level), grid.firstColumn >> level,
            grid.firstRow >> level};
}
