#include "Engine/Map/ZnInt.h"

namespace {

constexpr s32 CELLS_PER_BYTE = 4;                 // of `Zone::coverBits`

s32 GetCellCount(const ZnCellRange& range) { return (range.c1 - range.c0) * (range.r1 - range.r0); }

// The two bits in `Zone::coverBits` that describe a cell. The first of the four cells in a byte has the highest bits.
struct CoverBits { size_t byte; u32 shift; };
CoverBits FindCoverBits(const ZnCellRange& coverRange, s32 column, s32 row) {
    const u32 columnCount = u32(coverRange.c1 - coverRange.c0);
    const u32 cell = u32(row - coverRange.r0) * columnCount + u32(column - coverRange.c0);
    const u32 cellInByte = cell % CELLS_PER_BYTE;
    return {cell / CELLS_PER_BYTE, 6 - 2 * cellInByte};
}
Zone::Cover GetCover(const Zone& zone, s32 column, s32 row) {
    const CoverBits bits = FindCoverBits(zone.coverRange, column, row);
    return Zone::Cover(zone.coverBits[bits.byte] >> bits.shift & 3);
}
// The cell's bits must still be 0.
void SetCover(Zone& zone, s32 column, s32 row, Zone::Cover cover) {
    const CoverBits bits = FindCoverBits(zone.coverRange, column, row);
    zone.coverBits[bits.byte] |= u8(cover << bits.shift);
}

} // namespace

Rect Zone::Bounds() const {
    Rect bounds = {outline[0].x, outline[0].y, outline[0].x, outline[0].y};
    for (const Vec2& corner : outline)
        bounds = {std::min(bounds.left, corner.x), std::min(bounds.top, corner.y), std::max(bounds.right, corner.x),
                  std::max(bounds.bottom, corner.y)};
    return bounds;
}

// Determines for each cell of the map near the area whether it is inside, outside or crossed by the outline.
void Zone::BuildCover(const Rect& mapRect) {
    const Rect bounds = Bounds();
    const Rect visible = {std::max(bounds.left, mapRect.left), std::max(bounds.top, mapRect.top),
                          std::min(bounds.right, mapRect.right), std::min(bounds.bottom, mapRect.bottom)};
    coverRange = {};
    coverBits.clear();
    const bool isOnMap = visible.left < visible.right && visible.top < visible.bottom;
    if (!isOnMap)
        return;
    coverRange = {s32(std::floor(visible.left / COVER_CELL)), s32(std::floor(visible.top / COVER_CELL)),
                  s32(std::ceil(visible.right / COVER_CELL)), s32(std::ceil(visible.bottom / COVER_CELL))};
    // Extend the rows to whole bytes.
    const s32 bytesPerRow = (coverRange.c1 - coverRange.c0 + CELLS_PER_BYTE - 1) / CELLS_PER_BYTE;
    coverRange.c1 = coverRange.c0 + bytesPerRow * CELLS_PER_BYTE;
    coverBits.assign(size_t(GetCellCount(coverRange)) / CELLS_PER_BYTE, 0);
    for (s32 row = coverRange.r0; row < coverRange.r1; ++row)
        for (s32 column = coverRange.c0; column < coverRange.c1; ++column)
            SetCover(*this, column, row, ClassifyCell({f32(column) * COVER_CELL, f32(row) * COVER_CELL}));
}

// Combines the values of all cells in the range. Cells that `coverRange` doesn't contain are outside.
Zone::Cover Zone::Classify(const ZnCellRange& range) const {
    const ZnCellRange common = {std::max(range.c0, coverRange.c0), std::max(range.r0, coverRange.r0),
                                std::min(range.c1, coverRange.c1), std::min(range.r1, coverRange.r1)};
    if (common.c0 >= common.c1 || common.r0 >= common.r1)
        return OUTSIDE;
    bool isInside = false;
    for (s32 row = common.r0; row < common.r1; ++row)
        for (s32 column = common.c0; column < common.c1; ++column) {
            const Cover cover = GetCover(*this, column, row);
            if (cover == CROSSED)
                return CROSSED;
            isInside |= cover == INSIDE;
        }
    if (!isInside)
        return OUTSIDE;
    const bool isWholeRangeCovered = GetCellCount(common) == GetCellCount(range);
    return isWholeRangeCovered ? INSIDE : CROSSED;
}

// ---- The tree of the area's edges ----

// The front of an edge is the side that faces the inside of the area. There, `Edge::Side` is positive. If a node has no
// child on one side, no further edge divides that side of the node's line: in front of the line, everything is then
// inside the area, and behind the line, everything is outside.

// Inserts the edges in a random order, which keeps the tree balanced. The order has to be the same as on the servers.
void Zone::SetOutline(std::vector<Vec2> corners) {
    outline = std::move(corners);
    ASSERT(outline.size() > 2);
    std::vector<Edge> edges;
    for (size_t i = 0; i < outline.size(); ++i)
        edges.push_back({outline[i], outline[(i + 1) % outline.size()] - outline[i]});
    const size_t shuffledCount = edges.size() - 1;                // the closing edge stays the last one
    CRandomLcg random;
    for (size_t i = 0; i < shuffledCount; ++i)
        std::swap(edges[i], edges[random.NextU32() % shuffledCount]);
    m_edges.assign(1, edges[0]);
    for (size_t i = 1; i < edges.size(); ++i)
        Insert(edges[i], 0);
}

void Zone::InsertIntoChild(const Edge& edge, u32 node, bool isInFront) {
    u32& child = isInFront ? m_edges[node].front : m_edges[node].back;
    if (child != NONE) {
        Insert(edge, child);
    } else {
        child = u32(m_edges.size());
        m_edges.push_back(edge);
    }
}

// Adds an edge to the tree below a node. If the line through that node's edge cuts the new edge, both parts of the new
// edge are added.
void Zone::Insert(const Edge& edge, u32 node) {
    // An edge that crosses the line this close to one of its ends isn't cut: it only touches the line, apart from
    // rounding errors.
    constexpr f32 minFraction = 0.0001f;
    const f32 startSide = m_edges[node].Side(edge.start), endSide = m_edges[node].Side(edge.start + edge.vector);
    const bool isParallel = startSide == endSide;
    const f32 cutFraction = startSide / (startSide - endSide);          // not used if the edge is parallel to the line
    const bool isCut = !isParallel && cutFraction > minFraction && cutFraction < 1 - minFraction;
    if (isCut) {
        const Vec2 cut = edge.vector * cutFraction;
        InsertIntoChild({edge.start, cut}, node, startSide > 0);
        InsertIntoChild({edge.start + cut, edge.vector - cut}, node, startSide <= 0);
    } else {
        const Vec2 middle = edge.start + edge.vector * 0.5f;
        InsertIntoChild(edge, node, m_edges[node].Side(middle) > 0);
    }
}

bool Zone::ContainsPoint(const Vec2& point) const {
    for (u32 node = 0;;) {
        const bool isInFront = m_edges[node].Side(point) > 0;
        node = isInFront ? m_edges[node].front : m_edges[node].back;
        if (node == NONE)
            return isInFront;
    }
}

bool Zone::ContainsCircle(const Vec2& centre, f32 radius) const { return ContainsCircle(centre, radius, 0); }

// Returns true if the circle is inside the part of the area that a node and its children describe.
bool Zone::ContainsCircle(const Vec2& centre, f32 radius, u32 node) const {
    for (;;) {
        const Edge& edge = m_edges[node];
        // The distance from the line through the edge, multiplied by the edge's length
        const f32 scaledDistance = edge.Side(centre);
        const bool touchesLine = scaledDistance * scaledDistance < radius * radius * Vec2LengthSq(edge.vector);
        if (touchesLine) {
            // The circle has to fit on both sides of the line. The servers reject it if one side has no further edges,
            // even if that side is in front and therefore inside the area.
            if (edge.front == NONE || edge.back == NONE)
                return false;
            return ContainsCircle(centre, radius, edge.front) && ContainsCircle(centre, radius, edge.back);
        }
        const bool isInFront = scaledDistance > 0;
        node = isInFront ? edge.front : edge.back;
        if (node == NONE)
            return isInFront;
    }
}

// Determines whether any part of a line is inside the area, and whether the whole line is. Only considers the part of
// the area that a node and its children describe.
Zone::Parts Zone::Clip(const Vec2& start, const Vec2& end, u32 node) const {
    const Edge& edge = m_edges[node];
    const auto clipOnOneSide = [&](const Vec2& from, const Vec2& to, bool isInFront) {
        const u32 child = isInFront ? edge.front : edge.back;
        if (child != NONE)
            return Clip(from, to, child);
        // Without a child, everything in front of the edge is inside the area, and everything behind it is outside.
        return Parts{.isAnyInside = isInFront, .isAllInside = isInFront};
    };
    const f32 startSide = edge.Side(start), endSide = edge.Side(end);
    // A line that starts exactly on the node's line counts as behind it, even if it leads to the front. The servers
    // decide it in the same way.
    const bool startsInFront = startSide > 0;
    const bool isCut = (startSide < 0 && endSide > 0) || (startSide > 0 && endSide < 0);
    if (!isCut)
        return clipOnOneSide(start, end, startsInFront);
    const Vec2 cut = start + (end - start) * (startSide / (startSide - endSide));
    const Parts first = clipOnOneSide(start, cut, startsInFront), second = clipOnOneSide(cut, end, !startsInFront);
    return {first.isAnyInside || second.isAnyInside, first.isAllInside && second.isAllInside};
}

// Only tests the sides and the lower left corner of the cell. An area that is completely inside the cell and touches
// neither is ignored.
Zone::Cover Zone::ClassifyCell(const Vec2& lowerLeft) const {
    const Vec2 lowerRight = {lowerLeft.x + COVER_CELL, lowerLeft.y},
               upperLeft = {lowerLeft.x, lowerLeft.y + COVER_CELL};
    const Vec2 upperRight = {lowerRight.x, upperLeft.y};
    const std::pair<Vec2, Vec2> sides[] = {
        {lowerLeft, lowerRight}, {upperLeft, upperRight}, {upperLeft, lowerLeft}, {upperRight, lowerRight}};
    bool isInside = true;
    for (const auto& [from, to] : sides) {
        const Parts parts = Clip(from, to, 0);
        if (parts.isAnyInside && !parts.isAllInside)
            return CROSSED;
        isInside &= parts.isAnyInside;
    }
    if (isInside)
        return INSIDE;
    // No side is crossed, so the cell is usually outside. But if the outline runs exactly through corners of the cell,
    // part of the cell can still be inside.
    return ContainsPoint(lowerLeft) ? CROSSED : OUTSIDE;
}
