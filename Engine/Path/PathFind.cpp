#include "Engine/Path/PathMap.h"

#include <algorithm>
#include <optional>

using namespace IPath;

namespace {

// Finds where the line from a point to the target crosses the line through an exit. Returns the position as a fraction
// of the exit's length: the exit itself is from 0 to 1. Returns nothing if the crossing is behind the point, or if the
// lines are parallel. The exit to another plane, a seam, is always treated as if it was ahead, because the servers do
// the same.
std::optional<f32> FindCrossingAhead(const Edge& exit, bool isSeam, const Vec2& from, const Vec2& target) {
    const Vec2 along = exit.to - exit.from, toTarget = target - from, toExit = exit.from - from;
    const f32 cross = Cross(toTarget, along);
    if (cross == 0)
        return std::nullopt;
    if (!isSeam) {
        const f32 distance = Cross(toExit, along) / cross;      // 1 at the target
        if (!(distance >= 0))
            return std::nullopt;
    }
    return Cross(toExit, toTarget) / cross;
}

// Estimates where a route passes an exit. If the exit is ahead, this is where the line to the target crosses it.
// Otherwise, it is the point of the exit that is nearest to `from`, moved a little towards the target.
Vec2 EstimateEntry(const Edge& exit, bool isSeam, const Vec2& from, const Vec2& target) {
    constexpr f32 targetWeight = 0.1f;            // how far the target pulls the nearest point to its side
    const Vec2 along = exit.to - exit.from;
    // If the exit is a single point, its length is 0, which makes the fractions NaN. They become 0 here.
    const auto limitToExit = [](f32 fraction) { return fraction > 0 ? std::min(fraction, 1.0f) : 0; };
    if (const std::optional<f32> crossing = FindCrossingAhead(exit, isSeam, from, target))
        return exit.from + along * limitToExit(*crossing);
    const auto getNearest = [&](const Vec2& p) {
        return limitToExit(Vec2Dot(p - exit.from, along) / Vec2LengthSq(along));
    };
    return exit.from + along * std::lerp(getNearest(from), getNearest(target), targetWeight);
}

// Estimates the minimum distance between a trapezoid and the target. The estimate decides on which side of an obstacle
// a route passes, so it has to be the same as on the servers.
f32 EstimateDistance(const Trapezoid& t, const Vec2& target) {
    constexpr f32 bonus = 0.01f;                  // for trapezoids to the left and right of the target
    const Vec2 top = {std::clamp(target.x, t.topLeft, t.topRight), t.top};
    const Vec2 bottom = {std::clamp(target.x, t.bottomLeft, t.bottomRight), t.bottom};
    const f32 distance = std::sqrt(std::min(Vec2LengthSq(target - top), Vec2LengthSq(target - bottom)));
    return distance - (target.y >= t.bottom && target.y <= t.top ? bonus : 0);
}

bool IsNearer(const PathNode& a, const PathNode& b) { return a.estimate < b.estimate; }

// An A* search over the trapezoids.
class RouteSearch {
public:
    RouteSearch(PathContext& context, const Position& target, f32 lengthLimit)
        : m_context(context), m_nodes(context.searchNodes), m_target(target), m_lengthLimit(lengthLimit),
          m_search(++context.lastSearch) {
        m_nodes.resize(context.trapezoids.size());
    }

    // Returns the target's trapezoid. If that can't be reached, returns one above or below the target on another plane,
    // or NONE. Afterwards, the parents in `context.searchNodes` lead back to the start.
    u32 Run(const Position& start) {
        Reach(m_nodes[start.trapezoid], {.queue = {},
                                         .search = m_search,
                                         .isDone = false,
                                         .length = 0,
                                         .estimate = 0,
                                         .entry = start.point,
                                         .parent = NONE,
                                         .exit = NONE});
        u32 alternative = NONE;
        while (PathNode* node = m_open.Pop()) {
            const u32 trapezoid = u32(node - m_nodes.data());
            node->isDone = true;
            if (trapezoid == m_target.trapezoid)
                return trapezoid;
            if (alternative == NONE && m_context.trapezoids[trapezoid].Contains(m_target.point))
                alternative = trapezoid;
            for (const Edge& exit : m_context.Exits(trapezoid))
                if (!exit.isClosed && m_context.CanPass(exit, trapezoid))
                    TryExit(trapezoid, exit);
        }
        return alternative;
    }

private:
    // Stores the route to a trapezoid, replacing a worse one if there is any, and queues the trapezoid for expansion.
    void Reach(PathNode& node, const PathNode& route) {
        node.queue.Leave();
        node = route;
        m_open.Push(&node);
    }

    // Continues the route through an exit, unless there is a better route to the trapezoid behind it.
    void TryExit(u32 trapezoid, const Edge& exit) {
        const PathNode& node = m_nodes[trapezoid];
        PathNode& next = m_nodes[exit.neighbour];
        const bool isReached = next.search == m_search;
        if (isReached && next.isDone)
            return;
        const Trapezoid& neighbour = m_context.trapezoids[exit.neighbour];
        const bool isSeam = neighbour.plane != m_context.trapezoids[trapezoid].plane;
        const Vec2 entry = EstimateEntry(exit, isSeam, node.entry, m_target.point);
        const f32 length = node.length + Vec2Length(entry - node.entry);
        const f32 estimate = length + EstimateDistance(neighbour, m_target.point);
        const bool isBetter = !isReached || estimate <= next.estimate;
        if (length < m_lengthLimit && isBetter)
            Reach(next, {.queue = {},
                         .search = m_search,
                         .isDone = false,
                         .length = length,
                         .estimate = estimate,
                         .entry = entry,
                         .parent = trapezoid,
                         .exit = u32(&exit - m_context.exits.data())});
    }

    PathContext& m_context;
    std::vector<PathNode>& m_nodes;               // by trapezoid
    const Position m_target;
    const f32 m_lengthLimit;
    const u32 m_search;                           // the number of this search
    TPriQ<PathNode, &PathNode::queue, IsNearer> m_open;
};

// Returns the point where a path crosses a seam. If the two are parallel, returns the point of the seam that is nearest
// to the start of the path. If the path misses the seam, the crossing is moved to the seam's nearer end, unless it is
// only a little outside: the servers leave such a crossing where it is.
Vec2 GetSeamCrossing(const Edge& seam, const Vec2& from, const Vec2& to) {
    constexpr f32 tolerance = 0.01f;              // fraction of the seam's length
    constexpr f32 minSine = 0.0001f;              // of the angle between path and seam
    const Vec2 along = seam.to - seam.from, direction = to - from;
    if (along == Vec2{})
        return seam.from;
    const f32 cross = Cross(direction, along);
    if (std::fabs(cross) <= minSine * Vec2Length(direction) * Vec2Length(along))
        return seam.from + along * std::clamp(Vec2Dot(from - seam.from, along) / Vec2LengthSq(along), 0.0f, 1.0f);
    f32 t = Cross(seam.from - from, direction) / cross;
    if (t < -tolerance)
        t = 0;
    else if (t > 1 + tolerance)
        t = 1;
    return seam.from + along * t;
}

enum Side : u32 { LEFT, RIGHT };

// An exit on the route, as seen from the trapezoid before it.
struct Gate {
    Vec2 ends[2];                                 // by Side
    u32  plane;                                   // behind it
};

// Finds the shortest path through a row of gates with the funnel algorithm. The first gate is the start, and the last
// one is the target.
//
// A straight path from the apex has to stay between two legs: the funnel. Each leg ends at one side of a gate. The
// funnel gets narrower from gate to gate. If the legs cross, the path has to bend: the end of one leg is a corner, and
// the next funnel starts there.
class PathRouteBuilder {
public:
    PathRouteBuilder(std::span<const Gate> gates, Corners& corners) : m_gates(gates), m_corners(corners) {}

    // Adds the corners of the path, from the start to the target. After each corner, the loop continues with the first
    // gate of the new funnel, which follows `m_passedGate`. Both ends of the last gate are the target.
    void Run() {
        for (size_t gate = 1; gate < m_gates.size();) {
            const Funnel narrowed = NarrowFunnel(gate);
            if (CanGoStraight(narrowed, gate)) {
                m_funnel = narrowed;
                ++gate;
            } else {
                Bend(narrowed, gate);
                gate = m_passedGate + 1;
            }
        }
        AddCorner(m_gates.size() - 1, m_gates.back().ends[LEFT]);
    }

private:
    struct Leg {
        Vec2   direction;                         // from the apex to its end; 0 until it is set
        size_t gate = 0;                          // at which it ends
    };
    struct Funnel {
        Leg  legs[2];                             // by Side
        bool hasMoved[2] = {};                    // by Side: whether the last gate has moved the leg
        bool HaveBothMoved() const { return hasMoved[LEFT] && hasMoved[RIGHT]; }
    };

    // Returns the funnel with its legs moved to the ends of a gate, but only inwards.
    Funnel NarrowFunnel(size_t gate) const {
        const Vec2 left = m_gates[gate].ends[LEFT] - m_apex, right = m_gates[gate].ends[RIGHT] - m_apex;
        // Turn is positive if the old leg is to the left of the new one, and negative if it is to the right. The legs
        // of a new funnel are zero, for which Turn returns 0. So both of them move to this gate.
        Funnel narrowed = m_funnel;
        narrowed.hasMoved[LEFT] = Turn(left, m_funnel.legs[LEFT].direction) >= 0;
        narrowed.hasMoved[RIGHT] = Turn(right, m_funnel.legs[RIGHT].direction) <= 0;
        if (narrowed.hasMoved[LEFT])
            narrowed.legs[LEFT] = {left, gate};
        if (narrowed.hasMoved[RIGHT])
            narrowed.legs[RIGHT] = {right, gate};
        return narrowed;
    }

    // Returns true if a straight path from the apex can pass a gate to which the funnel has been narrowed.
    bool CanGoStraight(const Funnel& narrowed, size_t gate) const {
        const bool isTarget = gate + 1 == m_gates.size();
        if (isTarget)                             // both legs can move inwards to the target if it is between them
            return narrowed.HaveBothMoved();
        const bool hadLegs = m_funnel.legs[LEFT].direction != Vec2{};
        if (!hadLegs)                             // the funnel begins at this gate
            return true;
        return Turn(narrowed.legs[LEFT].direction, narrowed.legs[RIGHT].direction) <= 0;
    }

    // Returns the leg whose end becomes the corner of the path. If only one leg has moved, it has crossed the other
    // one, and the corner is at the end of that other leg. If both have moved, it is at the end of the shorter one.
    static Side ChooseCorner(const Funnel& crossed) {
        if (crossed.HaveBothMoved())
            return Vec2LengthSq(crossed.legs[RIGHT].direction) <= Vec2LengthSq(crossed.legs[LEFT].direction) ? RIGHT
                                                                                                             : LEFT;
        return crossed.hasMoved[LEFT] ? RIGHT : LEFT;
    }

    // Called when the legs have crossed at a gate. Adds a corner, and starts a new funnel whose apex is that corner.
    void Bend(const Funnel& crossed, size_t gate) {
        const Side side = ChooseCorner(crossed);
        const size_t cornerGate = m_funnel.legs[side].gate;
        AddCorner(cornerGate, m_gates[cornerGate].ends[side]);
        // The new funnel begins with the gate after the corner, or if both legs have moved, with the current gate.
        m_passedGate = crossed.HaveBothMoved() ? gate - 1 : cornerGate;
        m_funnel = {};
    }

    // Returns a positive value if b is to the left of a, and 0 if they are parallel or one of them is 0.
    static f32 Turn(const Vec2& a, const Vec2& b) {
        constexpr f32 tolerance = 0.01f;
        const f32 cross = Cross(a, b);
        const bool isStraight =
            std::fabs(cross) < 1 && std::fabs(Cross(Vec2Normalize(a), Vec2Normalize(b))) < tolerance;
        return isStraight || std::fabs(cross) < tolerance ? 0 : cross;
    }

    // Continues the path to a corner. Also adds a point wherever the path enters another plane on the way.
    void AddCorner(size_t gate, const Vec2& corner) {
        constexpr f32 minDistance = 0.01f;        // between a crossing and the corner
        for (size_t i = m_passedGate + 1; i <= gate; ++i) {
            const Gate& seam = m_gates[i];
            if (seam.plane == m_gates[i - 1].plane)
                continue;
            const Vec2 crossing = GetSeamCrossing({seam.ends[LEFT], seam.ends[RIGHT]}, m_apex, corner);
            if (Vec2Length(crossing - corner) > minDistance)
                m_corners.Add(crossing, seam.plane);
        }
        m_corners.Add(corner, m_gates[gate].plane);
        m_apex = corner;
    }

    std::span<const Gate> m_gates;
    Corners& m_corners;
    Funnel m_funnel;
    Vec2   m_apex = m_gates[0].ends[LEFT];
    size_t m_passedGate = 0;                      // the last one before the funnel
};

} // namespace

u32 PathFindRoute(PathContext& context, const MapPoint& start, const MapPoint& target, f32 lengthLimit,
                  std::span<MapPoint> points) {
    ASSERT(!points.empty());
    Position from = context.Locate(start);
    const Position to = context.Locate(target);
    from.point = start.Flat();                    // even if the start is a little outside its plane
    if (from.trapezoid == NONE || !std::isfinite(Vec2LengthSq(to.point)))
        return 0;
    const u32 last = RouteSearch(context, to, lengthLimit).Run(from);
    if (last == NONE)
        return PathWalk(context, start, Vec2Normalize(target.Flat() - from.point), lengthLimit, true, points);

    // Collect the gates from the target back to the start.
    std::vector<Gate> gates = {{{to.point, to.point}, context.trapezoids[last].plane}};
    for (u32 trapezoid = last; trapezoid != from.trapezoid; trapezoid = context.searchNodes[trapezoid].parent) {
        const Edge& exit = context.exits[context.searchNodes[trapezoid].exit];
        gates.push_back({{exit.from, exit.to}, context.trapezoids[trapezoid].plane});
    }
    gates.push_back({{from.point, from.point}, start.plane});
    std::ranges::reverse(gates);
    Corners corners(points);
    PathRouteBuilder(gates, corners).Run();
    return corners.Count();
}
