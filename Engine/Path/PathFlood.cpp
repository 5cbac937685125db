#include "Engine/Path/PathFlood.h"
#include "Base/rtl/Random.h"
#include "Engine/Path/PathMap.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Terrain/TrnApi.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr f32 DEGREE = PI / 180;
constexpr f32 FARTHEST_OFF = 136;                 // that an outline strays from the cells; about a cell's diagonal

// Between the first two slopes one goes on only where the ground grows steeper by less than the third.
struct SlopeLimits { f32 walk, block, step; };
constexpr SlopeLimits EARLY_LIMITS = {30 * DEGREE, 35 * DEGREE, 15 * DEGREE};
constexpr SlopeLimits LATER_LIMITS = {40 * DEGREE, 45 * DEGREE, 10 * DEGREE};

// The edges of a cell's two triangles, each with its triangle on the right when y points up. Rows count downwards.
enum EdgeKind : u8 { TOP, BOTTOM, LEFT, RIGHT, DIAGONAL_UP, DIAGONAL_DOWN, EDGE_KINDS };
constexpr struct {
    u32   half;                                   // 0 is the upper left triangle
    Vec2i start, step;                            // from the cell's first vertex
    Vec2i beyond;                                 // the cell of the triangle on its left
    EdgeKind next[5];                             // from the sharpest turn to the right
} EDGES[EDGE_KINDS] = {
    {0, {0, 0}, {1, 0}, {0, -1}, {DIAGONAL_DOWN, RIGHT, TOP, DIAGONAL_UP, LEFT}},
    {1, {1, 1}, {-1, 0}, {0, 1}, {DIAGONAL_UP, LEFT, BOTTOM, DIAGONAL_DOWN, RIGHT}},
    {0, {0, 1}, {0, -1}, {-1, 0}, {TOP, DIAGONAL_UP, LEFT, BOTTOM, DIAGONAL_DOWN}},
    {1, {1, 0}, {0, 1}, {1, 0}, {BOTTOM, DIAGONAL_DOWN, RIGHT, TOP, DIAGONAL_UP}},
    {1, {0, 1}, {1, -1}, {0, 0}, {RIGHT, TOP, DIAGONAL_UP, LEFT, BOTTOM}},
    {0, {1, 0}, {-1, 1}, {0, 0}, {LEFT, BOTTOM, DIAGONAL_DOWN, RIGHT, TOP}},
};

// The terrain's triangles, with a ring of blocked cells around them
class PathFlood {
public:
    PathFlood(const MapParams& params, const TrnTerrain& terrain)
        : m_columns(TrnQueryCells(terrain).columns + 2), m_rows(TrnQueryCells(terrain).rows + 2),
          m_rect{params.rect.left - TRN_CELL, params.rect.bottom - TRN_CELL * f32(m_rows - 1),
                 params.rect.left + TRN_CELL * f32(m_columns - 1), params.rect.bottom + TRN_CELL},
          m_limits(params.Type() < 2 ? EARLY_LIMITS : LATER_LIMITS), m_triangles(size_t(2) * m_columns * m_rows) {
        Inner().ForEach(
            [&](u32 column, u32 row) { Classify(terrain, params.flags & MAP_FLAG_GROUND_FLOOR, column, row); });
    }

    void Protect(const Vec2& from, const Vec2& to) {
        GridWalker walker(m_rect, m_columns, m_rows);
        for (bool on = walker.StartSegment(from, to); on; on = walker.Step())
            Protect(walker.column, walker.row);
    }
    void Protect(const Vec2& seed) {
        const u32 cell = TriangleAt(seed) / 2;
        Protect(cell % m_columns, cell / m_columns);
    }

    void Flood(const Vec2& seed) {
        for (std::vector<u32> open = {TriangleAt(seed)}; !open.empty();) {
            const u32 at = open.back();
            open.pop_back();
            if (m_triangles[at].flags & (BLOCKED | FLOODED))
                continue;
            m_triangles[at].flags |= FLOODED;
            for (u32 kind = 0; kind < EDGE_KINDS; ++kind) {
                if (EDGES[kind].half != at % 2)
                    continue;
                const u32 beyond = Beyond(at, kind);
                if (!(m_triangles[beyond].flags & STEEP) ||
                    std::fabs(m_triangles[beyond].slope - m_triangles[at].slope) < m_limits.step)
                    open.push_back(beyond);
            }
        }
    }

    std::vector<PathSegment> Trace() {
        std::vector<PathSegment> segments;
        std::vector<u8> traced(m_triangles.size());             // bit n: the edge of kind n
        for (u32 at = 0; at < m_triangles.size(); ++at)
            for (u32 kind = 0; kind < EDGE_KINDS; ++kind) {
                if (!IsBoundary(at, kind) || traced[at] >> kind & 1)
                    continue;
                const std::vector<Vec2> loop = Blunt(Simplify(TraceLoop(at, kind, traced)));
                for (size_t i = 1; i < loop.size() && loop.size() >= 4; ++i)
                    segments.push_back(PathSegment::Between(Point::From(loop[i - 1]), Point::From(loop[i])));
            }
        return segments;
    }

private:
    enum Flags : u8 { BLOCKED = 0x1, STEEP = 0x2, FLOODED = 0x4, PROTECTED = 0x10, NEAR_PROTECTED = 0x20 };
    struct Triangle {
        f32 slope = 90 * DEGREE;
        u8  flags = BLOCKED;
    };
    struct Traced {
        Vec2 point;
        bool isNearProtected;
    };

    TrnRange Inner() const { return {1, 1, m_columns - 1, m_rows - 1}; }
    u32 Index(u32 column, u32 row, u32 half) const { return 2 * (row * m_columns + column) + half; }
    u32 Beyond(u32 at, u32 kind) const {
        return (at ^ 1) + Index(u32(EDGES[kind].beyond.x), u32(EDGES[kind].beyond.y), 0);
    }
    bool IsBoundary(u32 at, u32 kind) const {
        return EDGES[kind].half == at % 2 && m_triangles[at].flags & FLOODED &&
               !(m_triangles[Beyond(at, kind)].flags & FLOODED);
    }
    u32 TriangleAt(const Vec2& p) const {
        const f32 x = std::clamp((p.x - m_rect.left) / TRN_CELL, 0.0f, f32(m_columns - 1));
        const f32 y = std::clamp((m_rect.bottom - p.y) / TRN_CELL, 0.0f, f32(m_rows - 1));
        return Index(u32(x), u32(y), x - std::floor(x) + y - std::floor(y) > 1);
    }

    void Classify(const TrnTerrain& terrain, bool hasFloor, u32 column, u32 row) {
        constexpr f32 deepest = 40;               // that one wades
        // The last vertices only repeat those before them, so the last cells do too.
        const u32 x = std::min(column, m_columns - 3) - 1, y = std::min(row, m_rows - 3) - 1;
        const f32 topRight = TrnHeightAt(terrain, x + 1, y), bottomLeft = TrnHeightAt(terrain, x, y + 1);
        for (u32 half = 0; half < 2; ++half) {
            const f32 corner = TrnHeightAt(terrain, x + half, y + half);
            const f32 slope = std::atan(Vec2Length({topRight - corner, bottomLeft - corner}) / TRN_CELL);
            const bool isBlocked = std::min({corner, topRight, bottomLeft}) > deepest || slope > m_limits.block;
            const f32 first = half ? topRight : corner;         // as the queries list the corners
            const u8 flags = hasFloor && first >= 0 ? 0 : isBlocked ? BLOCKED : slope > m_limits.walk ? STEEP : 0;
            m_triangles[Index(column, row, half)] = {slope, flags};
        }
    }

    void Protect(u32 column, u32 row) {
        constexpr u32 NEAR = 2;
        if (!Inner().Contains(column, row))
            return;
        for (u32 half = 0; half < 2; ++half) {
            m_triangles[Index(column, row, half)].flags = PROTECTED;
            TrnRange{column - std::min(column, NEAR), row - std::min(row, NEAR), std::min(column + NEAR + 1, m_columns),
                     std::min(row + NEAR + 1, m_rows)}
                .ForEach([&](u32 x, u32 y) { m_triangles[Index(x, y, half)].flags |= NEAR_PROTECTED; });
        }
    }

    // Its last point is its first one again.
    std::vector<Traced> TraceLoop(u32 at, u32 kind, std::vector<u8>& traced) const {
        u32 x = at / 2 % m_columns + u32(EDGES[kind].start.x), y = at / 2 / m_columns + u32(EDGES[kind].start.y);
        std::vector<Traced> loop;
        const auto add = [&] {
            loop.push_back({{m_rect.left + TRN_CELL * f32(x), m_rect.bottom - TRN_CELL * f32(y)},
                            (m_triangles[at].flags & NEAR_PROTECTED) != 0});
        };
        const auto triangleOf = [&](u32 k) {
            return Index(x - u32(EDGES[k].start.x), y - u32(EDGES[k].start.y), EDGES[k].half);
        };
        for (add(); !(traced[at] >> kind & 1); at = triangleOf(kind)) {
            traced[at] |= u8(1 << kind);
            x += u32(EDGES[kind].step.x);
            y += u32(EDGES[kind].step.y);
            add();
            kind = *std::ranges::find_if(EDGES[kind].next, [&](u32 k) { return IsBoundary(triangleOf(k), k); });
        }
        return loop;
    }

    bool CrossesProtected(const Vec2& from, const Vec2& to) const {
        GridWalker walker(m_rect, m_columns, m_rows);
        for (bool on = walker.StartSegment(from, to); on; on = walker.Step())
            if (m_triangles[Index(walker.column, walker.row, 0)].flags & PROTECTED)
                return true;
        return false;
    }

    // A chord may only take walkable ground away, and not much of it.
    bool IsGoodChord(std::span<const Traced> points) const {
        constexpr f32 mostInAll = 300;
        const Vec2 from = points.front().point, to = points.back().point;
        f32 sum = 0;
        bool isNearProtected = false;
        for (const Traced& between : points.subspan(1, points.size() - 2)) {
            const f32 off = std::sqrt(MathDistSqPointSegment2d(between.point, from, to));
            sum += off;
            if (Cross(to - from, between.point - from) < 0 || off > FARTHEST_OFF || sum > mostInAll)
                return false;
            isNearProtected |= between.isNearProtected;
        }
        return from != to && !(isNearProtected && CrossesProtected(from, to));
    }

    std::vector<Vec2> Simplify(std::span<const Traced> loop) const {
        constexpr size_t mostRefusals = 7;
        std::vector<Vec2> out = {loop[0].point};
        for (size_t anchor = 0, best = 1; best < loop.size(); anchor = best++) {
            for (size_t end = best + 1; end < loop.size() && end <= best + mostRefusals; ++end)
                if (IsGoodChord(loop.subspan(anchor, end - anchor + 1)))
                    best = end;
            const Vec2 next = loop[best].point;
            if (out.size() >= 2 && Cross(out.back() - out[out.size() - 2], next - out.back()) == 0)
                out.pop_back();
            out.push_back(next);
        }
        return out;
    }

    // Spikes are cut back to where their shorter side ends.
    static std::vector<Vec2> Blunt(std::vector<Vec2> loop) {
        constexpr f32 sharp = 0.75f, pointed = 0.49999997f;     // squared cosines of 30 and 45 degrees
        for (size_t i = 1; i + 1 < loop.size() && loop.size() >= 4; ++i) {
            Vec2 longer = loop[i - 1] - loop[i], shorter = loop[i + 1] - loop[i];
            if (Vec2LengthSq(shorter) >= Vec2LengthSq(longer))
                std::swap(shorter, longer);
            const f32 dot = Vec2Dot(longer, shorter), shorterSq = Vec2LengthSq(shorter),
                      longerSq = Vec2LengthSq(longer);
            if (dot > 0 &&
                dot * dot / (longerSq * shorterSq) > (shorterSq > FARTHEST_OFF * FARTHEST_OFF ? sharp : pointed)) {
                const Vec2 moved = loop[i] + longer * (dot / longerSq);
                loop[i] = {MathRoundF(moved.x), MathRoundF(moved.y)};
            }
        }
        loop.erase(std::unique(loop.begin(), loop.end()), loop.end());
        return loop;
    }

    const u32  m_columns, m_rows;
    const Rect m_rect;
    const SlopeLimits m_limits;
    std::vector<Triangle> m_triangles;
};

} // namespace

std::vector<PathSegment> IPath::PathFloodBuild(const MapParams& params, const TrnTerrain& terrain,
                                               std::span<const Vec2> seeds, std::span<const Vec2> linePoints) {
    PathFlood flood(params, terrain);
    for (size_t i = 0; i + 1 < linePoints.size(); i += 2)
        flood.Protect(linePoints[i], linePoints[i + 1]);
    for (const Vec2& seed : seeds)
        flood.Protect(seed);
    // What one seed reaches is walled in before the next one follows: it may stand where one only comes down from.
    std::vector<PathSegment> segments;
    for (const Vec2& seed : seeds) {
        flood.Flood(seed);
        const std::vector<PathSegment> outline = flood.Trace();
        segments.insert(segments.end(), outline.begin(), outline.end());
    }
    CRandomLcg random;
    for (size_t i = segments.size(); i-- > 0;)
        std::swap(segments[i], segments[random.NextU32() % segments.size()]);
    return segments;
}
