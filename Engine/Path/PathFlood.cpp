#include "Engine/Path/PathFlood.h"
#include "Base/rtl/Random.h"
#include "Engine/Path/PathMap.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Terrain/TrnApi.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr f32 DEGREE = PI / 180;
constexpr f32 MAX_DEVIATION = 136;                // of a simplified outline; about the diagonal of a cell

// Slopes up to `walk` are walkable, and those above `block` aren't. Between them, characters can only continue where
// the slope changes by less than `step`.
struct SlopeLimits { f32 walk, block, step; };
constexpr SlopeLimits EARLY_LIMITS = {30 * DEGREE, 35 * DEGREE, 15 * DEGREE};
constexpr SlopeLimits LATER_LIMITS = {40 * DEGREE, 45 * DEGREE, 10 * DEGREE};

// The edges of the two triangles of a cell. Each edge leads clockwise around its triangle, as drawn with row 0 at the
// top.
enum EdgeKind : u8 { TOP, BOTTOM, LEFT, RIGHT, DIAGONAL_UP, DIAGONAL_DOWN, EDGE_KIND_COUNT };
constexpr struct {
    u32   half;                                   // 0: upper left triangle, 1: lower right triangle
    Vec2i start, step;                            // from the first vertex of the cell
    Vec2i neighbour;                              // offset to the cell of the triangle on the other side
    EdgeKind next[5];                             // the edges that can follow it, sharpest right turn first
} EDGES[EDGE_KIND_COUNT] = {
    {0, {0, 0}, {1, 0}, {0, -1}, {DIAGONAL_DOWN, RIGHT, TOP, DIAGONAL_UP, LEFT}},
    {1, {1, 1}, {-1, 0}, {0, 1}, {DIAGONAL_UP, LEFT, BOTTOM, DIAGONAL_DOWN, RIGHT}},
    {0, {0, 1}, {0, -1}, {-1, 0}, {TOP, DIAGONAL_UP, LEFT, BOTTOM, DIAGONAL_DOWN}},
    {1, {1, 0}, {0, 1}, {1, 0}, {BOTTOM, DIAGONAL_DOWN, RIGHT, TOP, DIAGONAL_UP}},
    {1, {0, 1}, {1, -1}, {0, 0}, {RIGHT, TOP, DIAGONAL_UP, LEFT, BOTTOM}},
    {0, {1, 0}, {-1, 1}, {0, 0}, {LEFT, BOTTOM, DIAGONAL_DOWN, RIGHT, TOP}},
};

// The triangles of the terrain, surrounded by a ring of blocked cells. Triangles 2n and 2n + 1 are the halves of cell
// n.
class PathFlood {
public:
    PathFlood(const MapParams& params, const TrnTerrain& terrain)
        : m_columns(TrnQueryCells(terrain).columns + 2), m_rows(TrnQueryCells(terrain).rows + 2),
          m_rect{params.rect.left - TRN_CELL, params.rect.bottom - TRN_CELL * f32(m_rows - 1),
                 params.rect.left + TRN_CELL * f32(m_columns - 1), params.rect.bottom + TRN_CELL},
          m_limits(params.Type() < 2 ? EARLY_LIMITS : LATER_LIMITS), m_triangles(size_t(2) * m_columns * m_rows) {
        InnerCells().ForEach(
            [&](u32 column, u32 row) { Classify(terrain, params.flags & MAP_FLAG_GROUND_FLOOR, column, row); });
    }

    // Protected cells are always walkable, and no simplified outline crosses them.
    void ProtectLine(const Vec2& from, const Vec2& to) {
        GridWalker walker(m_rect, m_columns, m_rows);
        for (bool isInside = walker.StartSegment(from, to); isInside; isInside = walker.Step())
            ProtectCell(walker.column, walker.row);
    }
    void ProtectSeed(const Vec2& seed) {
        const u32 cell = FindTriangle(seed) / 2;
        ProtectCell(cell % m_columns, cell / m_columns);
    }

    // Marks all triangles that can be reached from a seed.
    void Flood(const Vec2& seed) {
        for (std::vector<u32> open = {FindTriangle(seed)}; !open.empty();) {
            const u32 triangle = open.back();
            open.pop_back();
            if (m_triangles[triangle].flags & (BLOCKED | FLOODED))
                continue;
            m_triangles[triangle].flags |= FLOODED;
            for (u32 kind = 0; kind < EDGE_KIND_COUNT; ++kind) {
                if (EDGES[kind].half != triangle % 2)           // not an edge of this triangle
                    continue;
                // A steep triangle can only be entered where the slope hardly changes.
                const u32 neighbour = GetNeighbour(triangle, kind);
                const bool isSteep = m_triangles[neighbour].flags & STEEP;
                const f32 slopeChange = std::fabs(m_triangles[neighbour].slope - m_triangles[triangle].slope);
                if (!isSteep || slopeChange < m_limits.step)
                    open.push_back(neighbour);
            }
        }
    }

    // Returns the simplified outlines of the flooded area.
    std::vector<PathSegment> TraceOutlines() {
        std::vector<PathSegment> segments;
        std::vector<u8> tracedEdges(m_triangles.size());        // for each triangle, a bit for each EdgeKind
        for (u32 triangle = 0; triangle < m_triangles.size(); ++triangle)
            for (u32 kind = 0; kind < EDGE_KIND_COUNT; ++kind) {
                if (!IsBoundary(triangle, kind) || tracedEdges[triangle] >> kind & 1)
                    continue;
                const std::vector<Vec2> outline = CutSpikes(Simplify(TraceOutline(triangle, kind, tracedEdges)));
                if (outline.size() < 4)           // it no longer encloses any ground
                    continue;
                for (size_t i = 1; i < outline.size(); ++i)
                    segments.push_back(PathSegment::Between(Point::From(outline[i - 1]), Point::From(outline[i])));
            }
        return segments;
    }

private:
    enum Flags : u8 { BLOCKED = 0x1, STEEP = 0x2, FLOODED = 0x4, PROTECTED = 0x10, NEAR_PROTECTED = 0x20 };
    struct Triangle {
        f32 slope = 90 * DEGREE;
        u8  flags = BLOCKED;
    };
    struct OutlinePoint {
        Vec2 position;
        bool isNearProtected;
    };
    struct OutlineEdge { u32 column, row, kind; };              // the vertex where it begins, and its EdgeKind

    TrnRange InnerCells() const { return {1, 1, m_columns - 1, m_rows - 1}; }
    u32 TriangleIndex(u32 column, u32 row, u32 half) const { return 2 * (row * m_columns + column) + half; }
    // Returns the triangle on the other side of an edge. The neighbours of an upper left triangle are always lower
    // right ones, and vice versa. A negative offset to the neighbour's cell becomes a large unsigned number, but the
    // sum wraps around to the correct index.
    u32 GetNeighbour(u32 triangle, u32 kind) const {
        const Vec2i offset = EDGES[kind].neighbour;
        return (triangle ^ 1) + TriangleIndex(u32(offset.x), u32(offset.y), 0);
    }
    bool IsBoundary(u32 triangle, u32 kind) const {             // true if the edge is part of an outline
        return EDGES[kind].half == triangle % 2 && m_triangles[triangle].flags & FLOODED &&
               !(m_triangles[GetNeighbour(triangle, kind)].flags & FLOODED);
    }
    u32 FindTriangle(const Vec2& p) const {
        const f32 x = std::clamp((p.x - m_rect.left) / TRN_CELL, 0.0f, f32(m_columns - 1));
        const f32 y = std::clamp((m_rect.bottom - p.y) / TRN_CELL, 0.0f, f32(m_rows - 1));
        return TriangleIndex(u32(x), u32(y), x - std::floor(x) + y - std::floor(y) > 1);
    }

    // Returns the flags of a triangle whose highest corner is at this depth below height 0.
    u8 GetFlags(f32 slope, f32 depth) const {
        constexpr f32 maxDepth = 40;              // where characters can still wade
        if (depth > maxDepth || slope > m_limits.block)
            return BLOCKED;
        if (slope > m_limits.walk)
            return STEEP;
        return 0;
    }

    // Returns the terrain cell whose heights are used for an inner cell.
    TrnVertex GetTerrainCell(u32 column, u32 row) const {
        // The terrain doesn't have the ring of blocked cells, so its cells have smaller indices.
        const u32 terrainColumn = column - 1, terrainRow = row - 1;
        const u32 lastTerrainColumn = m_columns - 3, lastTerrainRow = m_rows - 3;
        // The last column and row of the terrain's vertices are copies of the previous ones. Treat the last cells like
        // those before them.
        return {std::min(terrainColumn, lastTerrainColumn - 1), std::min(terrainRow, lastTerrainRow - 1)};
    }

    // Decides whether the triangles of an inner cell are blocked or steep.
    void Classify(const TrnTerrain& terrain, bool hasFloor, u32 column, u32 row) {
        const auto [x, y] = GetTerrainCell(column, row);
        // The diagonal between the two triangles runs from the top right to the bottom left. The heights are z values,
        // and the z axis points down.
        const f32 topRight = TrnHeightAt(terrain, x + 1, y), bottomLeft = TrnHeightAt(terrain, x, y + 1);
        for (u32 half = 0; half < 2; ++half) {
            const f32 corner = TrnHeightAt(terrain, x + half, y + half);          // the one with the right angle
            const f32 slope = std::atan(Vec2Length({topRight - corner, bottomLeft - corner}) / TRN_CELL);
            // The floor is at height 0. It covers a triangle if one particular corner isn't above it: the cell's top
            // left corner for the upper left triangle, and its top right corner for the lower right one. The servers
            // use the same corners.
            const f32 decidingCorner = half == 0 ? corner : topRight;
            const bool isCovered = hasFloor && decidingCorner >= 0;
            const u8 flags = isCovered ? u8(0) : GetFlags(slope, std::min({corner, topRight, bottomLeft}));
            m_triangles[TriangleIndex(column, row, half)] = {slope, flags};
        }
    }

    // Makes a cell walkable and protects it. Also marks the cells around it, because only simplified outlines near
    // marked cells are checked for crossing a protected cell.
    void ProtectCell(u32 column, u32 row) {
        constexpr u32 nearCells = 2;
        if (!InnerCells().Contains(column, row))
            return;
        const TrnRange nearRange = {column - std::min(column, nearCells), row - std::min(row, nearCells),
                                    std::min(column + nearCells + 1, m_columns), std::min(row + nearCells + 1, m_rows)};
        for (u32 half = 0; half < 2; ++half) {
            m_triangles[TriangleIndex(column, row, half)].flags = PROTECTED;        // no longer BLOCKED or STEEP
            nearRange.ForEach([&](u32 x, u32 y) { m_triangles[TriangleIndex(x, y, half)].flags |= NEAR_PROTECTED; });
        }
    }

    OutlineEdge GetEdge(u32 triangle, u32 kind) const {
        const u32 cell = triangle / 2, column = cell % m_columns, row = cell / m_columns;
        return {column + u32(EDGES[kind].start.x), row + u32(EDGES[kind].start.y), kind};
    }
    u32 GetTriangle(const OutlineEdge& edge) const {            // the triangle that the edge belongs to
        const auto& kind = EDGES[edge.kind];
        return TriangleIndex(edge.column - u32(kind.start.x), edge.row - u32(kind.start.y), kind.half);
    }
    // Returns the edge that follows this one in the outline.
    OutlineEdge GetNextEdge(const OutlineEdge& edge) const {
        const auto& kind = EDGES[edge.kind];
        OutlineEdge next = {edge.column + u32(kind.step.x), edge.row + u32(kind.step.y), 0};
        for (u32 nextKind : kind.next) {
            next.kind = nextKind;
            if (IsBoundary(GetTriangle(next), nextKind))
                break;
        }
        return next;
    }

    // Follows an outline, beginning with an edge of a triangle, until it is back at the start. The first and the last
    // point are the same.
    std::vector<OutlinePoint> TraceOutline(u32 triangle, u32 kind, std::vector<u8>& tracedEdges) const {
        std::vector<OutlinePoint> outline;
        const auto addStartOf = [&](const OutlineEdge& edge, u32 adjacentTriangle) {
            outline.push_back({{m_rect.left + TRN_CELL * f32(edge.column), m_rect.bottom - TRN_CELL * f32(edge.row)},
                               (m_triangles[adjacentTriangle].flags & NEAR_PROTECTED) != 0});
        };
        OutlineEdge edge = GetEdge(triangle, kind);
        addStartOf(edge, triangle);
        while (!(tracedEdges[triangle] >> edge.kind & 1)) {
            tracedEdges[triangle] |= u8(1 << edge.kind);
            // The next edge starts where this one ends. So this edge's triangle is adjacent to that point, and decides
            // whether the point is near a protected cell.
            edge = GetNextEdge(edge);
            addStartOf(edge, triangle);
            triangle = GetTriangle(edge);
        }
        return outline;
    }

    bool CrossesProtected(const Vec2& from, const Vec2& to) const {
        GridWalker walker(m_rect, m_columns, m_rows);
        for (bool isInside = walker.StartSegment(from, to); isInside; isInside = walker.Step())
            if (m_triangles[TriangleIndex(walker.column, walker.row, 0)].flags & PROTECTED)
                return true;
        return false;
    }

    // Returns true if a straight line can replace these points. It may exclude a little ground that was walkable, but
    // mustn't include any that wasn't.
    bool CanReplaceByLine(std::span<const OutlinePoint> points) const {
        constexpr f32 maxDeviationSum = 300;
        const Vec2 from = points.front().position, to = points.back().position;
        f32 deviationSum = 0;
        bool isNearProtected = false;
        for (const OutlinePoint& point : points.subspan(1, points.size() - 2)) {
            const f32 deviation = std::sqrt(MathDistSqPointSegment2d(point.position, from, to));
            deviationSum += deviation;
            const bool addsGround = Cross(to - from, point.position - from) < 0;
            if (addsGround || deviation > MAX_DEVIATION || deviationSum > maxDeviationSum)
                return false;
            isNearProtected |= point.isNearProtected;
        }
        return from != to && !(isNearProtected && CrossesProtected(from, to));
    }

    // Replaces the outline by lines that are as long as possible.
    std::vector<Vec2> Simplify(std::span<const OutlinePoint> outline) const {
        constexpr size_t maxFailures = 7;         // in a row, before the search for a longer line ends
        std::vector<Vec2> result = {outline[0].position};
        for (size_t start = 0; start + 1 < outline.size();) {
            size_t end = start + 1;
            for (size_t i = end + 1; i < outline.size() && i <= end + maxFailures; ++i)
                if (CanReplaceByLine(outline.subspan(start, i - start + 1)))
                    end = i;
            // If the new line continues the previous one, replace both by a single line.
            const Vec2 next = outline[end].position;
            const bool isStraight =
                result.size() >= 2 && Cross(result.back() - result[result.size() - 2], next - result.back()) == 0;
            if (isStraight)
                result.pop_back();
            result.push_back(next);
            start = end;
        }
        return result;
    }

    // Returns true if the angle between the two sides of a corner is so small that the corner is a spike: less than 30
    // degrees between long sides, otherwise less than 45 degrees.
    static bool IsSpike(const Vec2& longer, const Vec2& shorter) {
        constexpr f32 cosineSqOf30Degrees = 0.75f, cosineSqOf45Degrees = 0.49999997f;
        const f32 dot = Vec2Dot(longer, shorter), shorterSq = Vec2LengthSq(shorter), longerSq = Vec2LengthSq(longer);
        const bool areBothLong = shorterSq > MAX_DEVIATION * MAX_DEVIATION;
        const f32 minCosineSq = areBothLong ? cosineSqOf30Degrees : cosineSqOf45Degrees;
        return dot > 0 && dot * dot / (longerSq * shorterSq) > minCosineSq;
    }

    // Shortens spikes: moves the tip back along the longer side, until it is level with the end of the shorter side.
    static std::vector<Vec2> CutSpikes(std::vector<Vec2> outline) {
        if (outline.size() < 4)                   // it encloses no ground
            return outline;
        for (size_t i = 1; i + 1 < outline.size(); ++i) {
            Vec2 longer = outline[i - 1] - outline[i], shorter = outline[i + 1] - outline[i];
            if (Vec2LengthSq(shorter) >= Vec2LengthSq(longer))
                std::swap(shorter, longer);
            if (!IsSpike(longer, shorter))
                continue;
            const Vec2 tip = outline[i] + longer * (Vec2Dot(longer, shorter) / Vec2LengthSq(longer));
            outline[i] = {MathRoundF(tip.x), MathRoundF(tip.y)};
        }
        outline.erase(std::unique(outline.begin(), outline.end()), outline.end());
        return outline;
    }

    const u32  m_columns, m_rows;                 // of cells, with the ring
    const Rect m_rect;
    const SlopeLimits m_limits;
    std::vector<Triangle> m_triangles;
};

} // namespace

std::vector<PathSegment> IPath::PathFloodBuild(const MapParams& params, const TrnTerrain& terrain,
                                               std::span<const Vec2> seeds, std::span<const Vec2> linkPoints) {
    PathFlood flood(params, terrain);
    for (size_t i = 0; i + 1 < linkPoints.size(); i += 2)
        flood.ProtectLine(linkPoints[i], linkPoints[i + 1]);
    for (const Vec2& seed : seeds)
        flood.ProtectSeed(seed);
    // Trace the outline of each seed's area before flooding the next one. If the next seed is above a slope that
    // characters can only walk down, its flood also covers the area below, and the wall along the slope would be lost.
    std::vector<PathSegment> segments;
    for (const Vec2& seed : seeds) {
        flood.Flood(seed);
        const std::vector<PathSegment> outlines = flood.TraceOutlines();
        segments.insert(segments.end(), outlines.begin(), outlines.end());
    }
    // Shuffle the segments.
    CRandomLcg random;
    for (size_t i = segments.size(); i-- > 0;)
        std::swap(segments[i], segments[random.NextU32() % segments.size()]);
    return segments;
}
