#include "Base/rtl/Log.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr u32 MAX_STEPS = 2000;                   // in a corrupt file, the trapezoids may lead round in circles

class PathWalker {
public:
    PathWalker(const PathContext& context, const Position& start, const Vec2& direction, f32 distance, Corners& corners)
        : m_context(context), m_position(start.point), m_trapezoid(start.trapezoid), m_direction(direction),
          m_remaining(distance), m_corners(corners) {}

    // Returns false if the walk takes too many steps.
    bool Walk(bool isStraight) {
        u32 previousTrapezoid = NONE;
        while (RunToWall() && !isStraight) {
            // A walk that hits a second wall of the same trapezoid ends there.
            if (m_trapezoid == previousTrapezoid || !SlideAlongWalls())
                break;
            previousTrapezoid = m_trapezoid;
        }
        AddCorner();
        return m_steps < MAX_STEPS;
    }

private:
    const Edge& CurrentEdge() const { return m_context.Edges(m_trapezoid)[m_edge]; }
    Vec2 GetEdgeDirection() const { return Vec2Normalize(CurrentEdge().to - CurrentEdge().from); }
    u32  Plane() const { return m_context.trapezoids[m_trapezoid].plane; }
    void AddCorner() { m_corners.Add(m_position, Plane()); }

    // Moves towards a point. Returns false if the remaining distance ends before it.
    bool MoveTo(const Vec2& target) {
        const f32 length = Vec2Length(target - m_position);
        const bool isReached = length < m_remaining;
        m_position = isReached ? target : m_position + Vec2Normalize(target - m_position) * m_remaining;
        m_remaining -= length;
        return isReached;
    }

    // Returns the distance by which the line of the walk misses an edge ahead, or 0 if it passes between the edge's
    // ends. The arguments say how far the ends are to the left of the line. The first end is the left one.
    static f32 GetMissDistance(f32 fromLeft, f32 toLeft) { return std::max({-fromLeft, toLeft, 0.0f}); }

    // Finds the edge through which the walk leaves the trapezoid. Seen along the walk, the edges ahead are next to each
    // other without a gap. This chooses the one that the line of the walk crosses or is nearest to, so that no walk
    // slips through between two edges because of rounding.
    bool FindExit(const Vec2& origin, Vec2& exit) {
        constexpr f32 wallPenalty = 0.005f;       // near a corner, an edge that can be passed is preferred
        const std::span<const Edge> edges = m_context.Edges(m_trapezoid);
        f32 minDistance = INFINITY;
        for (u32 i = 0; i < edges.size(); ++i) {
            // How far both ends of the edge are to the left of the walk's line
            const f32 fromLeft = Cross(m_direction, edges[i].from - origin);
            const f32 toLeft = Cross(m_direction, edges[i].to - origin);
            // Edges run clockwise around the trapezoid: those ahead from left to right, those behind the other way.
            const bool isAhead = fromLeft > toLeft;
            if (!isAhead)
                continue;
            const f32 penalty = m_context.CanPass(edges[i], m_trapezoid) ? 0 : wallPenalty;
            const f32 distance = GetMissDistance(fromLeft, toLeft) + penalty;
            if (distance < minDistance) {
                minDistance = distance;
                m_edge = i;
                const f32 crossing = std::clamp(fromLeft / (fromLeft - toLeft), 0.0f, 1.0f);
                exit = edges[i].from + (edges[i].to - edges[i].from) * crossing;
            }
        }
        return minDistance != INFINITY;
    }

    // Walks until the distance is covered or a wall blocks the way. Returns true only if there is a wall. The walk also
    // ends if the trapezoid has no exit, or after too many steps.
    bool RunToWall() {
        // `m_remaining` is only updated at the end. Until then, it is the distance that was left at `origin`.
        const Vec2 origin = m_position;
        Vec2 exit;
        while (++m_steps < MAX_STEPS && FindExit(origin, exit)) {
            const f32 distance = Vec2Dot(exit - origin, m_direction);
            if (distance >= m_remaining) {
                m_position = origin + m_direction * m_remaining;
                return false;
            }
            if (distance > 0)                     // never walk backwards, not even by a rounding error
                m_position = exit;
            if (!m_context.CanPass(CurrentEdge(), m_trapezoid)) {
                m_remaining -= Vec2Length(m_position - origin);
                AddCorner();
                return true;
            }
            EnterTrapezoid(CurrentEdge().neighbour);
        }
        return false;
    }

    void EnterTrapezoid(u32 trapezoid) {
        const u32 previousPlane = Plane();
        m_trapezoid = trapezoid;
        if (Plane() != previousPlane)
            AddCorner();
    }

    // Finds the wall that follows at the end of the current one. Several trapezoids can meet at this corner. The search
    // goes through all of them. Returns false if the trapezoids don't lead to another wall.
    bool FindNextWall(bool isClockwise) {
        while (++m_steps < MAX_STEPS) {
            const u32 edgeCount = u32(m_context.Edges(m_trapezoid).size());
            m_edge = (m_edge + (isClockwise ? 1 : edgeCount - 1)) % edgeCount;
            if (!m_context.CanPass(CurrentEdge(), m_trapezoid))
                return true;
            const std::span<const Edge> neighbourEdges = m_context.Edges(CurrentEdge().neighbour);
            const auto edgeBack = std::ranges::find(neighbourEdges, m_trapezoid, &Edge::neighbour);
            if (edgeBack == neighbourEdges.end())
                break;
            m_trapezoid = CurrentEdge().neighbour;
            m_edge = u32(edgeBack - neighbourEdges.begin());
        }
        return false;
    }

    // How a walk that slides along walls continues at the next wall. TURNS_AWAY: the wall doesn't block the walk.
    // LEADS_ON: the walk slides along the wall. LEADS_BACK: the walk is at a dead end.
    enum class NextWall { TURNS_AWAY, LEADS_ON, LEADS_BACK };

    // `isClockwise` is the direction in which the walk slides around the trapezoid.
    NextWall JudgeWall(const Vec2& wallDirection, bool isClockwise) const {
        // Edges run clockwise around their trapezoid, so the walkable area is always to the right of a wall.
        const bool pointsIntoArea = Cross(wallDirection, m_direction) < 0;
        if (pointsIntoArea)
            return NextWall::TURNS_AWAY;
        const bool wouldSlideClockwise = Vec2Dot(wallDirection, m_direction) > 0;
        return wouldSlideClockwise == isClockwise ? NextWall::LEADS_ON : NextWall::LEADS_BACK;
    }

    // Follows the wall that the walk has hit, and those after it. Returns true if the walk can try to continue in its
    // own direction. Otherwise, it has ended.
    bool SlideAlongWalls() {
        constexpr f32 minBend = 0.001f;           // the sine of the angle between two walls
        const bool isClockwise = Vec2Dot(GetEdgeDirection(), m_direction) > 0;
        while (MoveTo(isClockwise ? CurrentEdge().to : CurrentEdge().from)) {
            const Vec2 previousDirection = GetEdgeDirection();
            const u32 previousPlane = Plane();
            if (!FindNextWall(isClockwise))
                return false;
            const Vec2 wallDirection = GetEdgeDirection();
            switch (JudgeWall(wallDirection, isClockwise)) {
            case NextWall::TURNS_AWAY:
                AddCorner();
                return true;
            case NextWall::LEADS_BACK:
                AddCorner();
                return false;
            case NextWall::LEADS_ON:
                break;
            }
            // On the servers, a walk stops sliding when it comes to another plane, and tries its own direction again.
            if (Plane() != previousPlane) {
                AddCorner();
                return true;
            }
            const bool isBend = std::fabs(Cross(previousDirection, wallDirection)) > minBend;
            if (isBend)
                AddCorner();
        }
        return false;
    }

    const PathContext& m_context;
    Vec2 m_position;
    u32  m_trapezoid, m_edge = 0;                 // the edge is the exit or the wall that the walk has reached
    const Vec2 m_direction;
    f32  m_remaining;                             // distance
    u32  m_steps = 0;                             // limited by MAX_STEPS
    Corners& m_corners;
};

// Turns directions that are nearly parallel to an axis slightly away from it. Most walls, and the tops and bottoms of
// trapezoids, are parallel to the axes, and it would be uncertain where a walk parallel to them crosses them.
Vec2 AvoidAxes(const Vec2& direction) {
    constexpr f32 minSine = 0.001f, maxCosine = 0.999999f;      // of the angle to an axis
    if (std::fabs(direction.y) < minSine)
        return {std::copysign(maxCosine, direction.x), minSine};
    if (std::fabs(direction.x) < minSine)
        return {minSine, std::copysign(maxCosine, direction.y)};
    return direction;
}

} // namespace

u32 PathWalk(PathContext& context, const MapPoint& start, const Vec2& direction, f32 distance, bool isStraight,
             std::span<MapPoint> points) {
    const Position position = context.Locate(start);
    if (position.trapezoid == NONE || !std::isfinite(Vec2LengthSq(direction)) || !(distance >= 0))
        return 0;
    Corners corners(points);
    if (PathWalker(context, position, AvoidAxes(direction), distance, corners).Walk(isStraight))
        return corners.Count();
    static bool hasLogged = false;
    if (!hasLogged)
        LogPrintf(LOG_PERF, "PathDir: map=%d (0x%x,0x%x,%d) (0x%08x,0x%08x)  value < %d", MapGetMissionId(),
                  std::bit_cast<u32>(start.x), std::bit_cast<u32>(start.y), start.plane,
                  std::bit_cast<u32>(direction.x), std::bit_cast<u32>(direction.y), MAX_STEPS);
    hasLogged = true;
    return 0;
}
