#include "Base/rtl/Log.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr u32 MOST_STEPS = 2000;                  // a damaged file's trapezoids may go round in circles

class PathWalker {
public:
    PathWalker(const PathContext& context, const Position& start, const Vec2& direction, f32 distance, Corners& out)
        : m_context(context), m_at(start.point), m_trapezoid(start.trapezoid), m_direction(direction), m_left(distance),
          m_out(out) {}

    // False when it never ends.
    bool Walk(bool isStraight) {
        // One that has left a wall only to run against the same trapezoid's next one gives up there.
        for (u32 last = NONE; RunStraight() && !isStraight && m_trapezoid != last && Slide();)
            last = m_trapezoid;
        Write();
        return m_steps < MOST_STEPS;
    }

private:
    const Edge& Wall() const { return m_context.Edges(m_trapezoid)[m_edge]; }
    u32  Plane() const { return m_context.trapezoids[m_trapezoid].plane; }
    void Write() { m_out.Add(m_at, Plane()); }

    // False when the distance ends on the way.
    bool MoveTo(const Vec2& target) {
        const f32 length = Vec2Length(target - m_at);
        const bool arrives = length < m_left;
        m_at = arrives ? target : m_at + Vec2Normalize(target - m_at) * m_left;
        m_left -= length;
        return arrives;
    }

    // The edges that face forwards lie side by side, seen along the way: it leaves by the one that spans its line. So
    // no rounding lets it slip between two of them.
    bool FindExit(const Vec2& origin, Vec2& exit) {
        constexpr f32 corner = 0.005f;            // so near one, the edge that leads on is taken
        const std::span<const Edge> edges = m_context.Edges(m_trapezoid);
        f32 least = INFINITY;
        for (u32 i = 0; i < edges.size(); ++i) {
            const f32 left = Cross(m_direction, edges[i].from - origin),
                      right = Cross(m_direction, edges[i].to - origin);
            const f32 miss = std::max({-left, right, 0.0f}) + (m_context.LeadsOn(edges[i], m_trapezoid) ? 0 : corner);
            if (left > right && miss < least) {
                least = miss;
                m_edge = i;
                exit = edges[i].from + (edges[i].to - edges[i].from) * std::clamp(left / (left - right), 0.0f, 1.0f);
            }
        }
        return least != INFINITY;
    }

    // True when a wall stops it
    bool RunStraight() {
        const Vec2 origin = m_at;
        for (Vec2 exit; ++m_steps < MOST_STEPS && FindExit(origin, exit);) {
            if (const f32 way = Vec2Dot(exit - origin, m_direction); way >= m_left) {
                m_at = origin + m_direction * m_left;
                return false;
            } else if (way > 0) {
                m_at = exit;
            }
            if (!m_context.LeadsOn(Wall(), m_trapezoid)) {
                m_left -= Vec2Length(m_at - origin);
                Write();
                return true;
            }
            Enter(Wall().beyond);
        }
        return false;
    }

    void Enter(u32 trapezoid) {
        const u32 plane = Plane();
        m_trapezoid = trapezoid;
        if (Plane() != plane)
            Write();
    }

    // Goes round the corner at which the wall ends, through all trapezoids that meet there, to the wall that follows.
    bool FindNextWall(bool isClockwise) {
        while (++m_steps < MOST_STEPS) {
            const u32 count = u32(m_context.Edges(m_trapezoid).size());
            m_edge = (m_edge + (isClockwise ? 1 : count - 1)) % count;
            if (!m_context.LeadsOn(Wall(), m_trapezoid))
                return true;
            const std::span<const Edge> edges = m_context.Edges(Wall().beyond);
            const auto back = std::ranges::find(edges, m_trapezoid, &Edge::beyond);
            if (back == edges.end())
                break;
            m_trapezoid = Wall().beyond;
            m_edge = u32(back - edges.begin());
        }
        return false;
    }

    // True when it has come free of the walls
    bool Slide() {
        constexpr f32 straight = 0.001f;          // the sine of a bend that is none
        const auto along = [&] { return Vec2Normalize(Wall().to - Wall().from); };
        const bool isClockwise = Vec2Dot(along(), m_direction) > 0;
        while (MoveTo(isClockwise ? Wall().to : Wall().from)) {
            const Vec2 before = along();
            const u32 plane = Plane();
            if (!FindNextWall(isClockwise))
                return false;
            const bool leadsOff = Cross(along(), m_direction) < 0;
            const bool turnsBack = !leadsOff && (Vec2Dot(along(), m_direction) > 0) != isClockwise;
            if (leadsOff || turnsBack || Plane() != plane) {
                Write();
                return !turnsBack;
            }
            if (std::fabs(Cross(before, along())) > straight)
                Write();
        }
        return false;
    }

    const PathContext& m_context;
    Vec2 m_at;
    u32  m_trapezoid, m_edge = 0;
    const Vec2 m_direction;
    f32  m_left;
    u32  m_steps = 0;
    Corners& m_out;
};

// Never quite along an axis, where the tops and bottoms of trapezoids and most walls lie
Vec2 OffTheAxes(const Vec2& direction) {
    constexpr f32 least = 0.001f, most = 0.999999f;
    if (std::fabs(direction.y) < least)
        return {std::copysign(most, direction.x), least};
    return std::fabs(direction.x) < least ? Vec2{least, std::copysign(most, direction.y)} : direction;
}

} // namespace

u32 PathWalk(PathContext& context, const MapPoint& start, const Vec2& direction, f32 distance, bool isStraight,
             std::span<MapPoint> points) {
    const Position at = context.Locate(start);
    if (at.trapezoid == NONE || !std::isfinite(Vec2LengthSq(direction)) || !(distance >= 0))
        return 0;
    Corners corners(points);
    if (PathWalker(context, at, OffTheAxes(direction), distance, corners).Walk(isStraight))
        return corners.Count();
    if (static bool hasTold; !std::exchange(hasTold, true))
        LogPrintf(LOG_PERF, "PathDir: map=%d (0x%x,0x%x,%d) (0x%08x,0x%08x)  value < %d", MapGetMissionId(),
                  std::bit_cast<u32>(start.x), std::bit_cast<u32>(start.y), start.plane,
                  std::bit_cast<u32>(direction.x), std::bit_cast<u32>(direction.y), MOST_STEPS);
    return 0;
}
