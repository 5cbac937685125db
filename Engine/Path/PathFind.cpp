#include "Engine/Path/PathMap.h"

#include <algorithm>

using namespace IPath;

namespace {

// Estimates where a route passes an exit. If the exit is ahead, that is where the line to the target crosses it.
// Otherwise it is a point near the nearest one. The exit to another plane is always treated as if it was ahead.
Vec2 EstimateEntry(const Edge& exit, bool isSeam, const Vec2& from, const Vec2& target) {
    constexpr f32 targetWeight = 0.1f;            // how far the target pulls the nearest point to its side
    const Vec2 along = exit.to - exit.from, toTarget = target - from, toExit = exit.from - from;
    const auto clamp = [](f32 t) { return t > 0 ? std::min(t, 1.0f) : 0; };           // 0 for NaN
    const auto project = [&](const Vec2& p) { return clamp(Vec2Dot(p - exit.from, along) / Vec2LengthSq(along)); };
    const f32 cross = Cross(toTarget, along);
    const bool isAhead = cross != 0 && (isSeam || Cross(toExit, along) / cross >= 0);
    if (isAhead)
        return exit.from + along * clamp(Cross(toExit, toTarget) / cross);
    return exit.from + along * std::lerp(project(from), project(target), targetWeight);
}

// Estimates the minimum distance between a trapezoid and the target. This decides on which side a route passes an
// obstacle, so it has to be the same estimate as that of the servers.
f32 EstimateDistance(const Trapezoid& t, const Vec2& target) {
    constexpr f32 bonus = 0.01f;                  // for trapezoids to the left and right of the target
    const Vec2 top = {std::clamp(target.x, t.topLeft, t.topRight), t.top};
    const Vec2 bottom = {std::clamp(target.x, t.bottomLeft, t.bottomRight), t.bottom};
    const f32 distance = std::min(Vec2Length(target - top), Vec2Length(target - bottom));
    return distance - (target.y >= t.bottom && target.y <= t.top ? bonus : 0);
}

bool IsNearer(const PathNode& a, const PathNode& b) { return a.estimate < b.estimate; }

// An A* search over the trapezoids. Returns the trapezoid of the target. If it can't be reached, this returns one above
// or below it on another plane, or NONE. `context.searchNodes` then lead back to the start.
u32 Search(PathContext& context, const Position& start, const Position& target, f32 lengthLimit) {
    std::vector<PathNode>& nodes = context.searchNodes;
    nodes.resize(context.trapezoids.size());
    TPriQ<PathNode, &PathNode::queue, IsNearer> open;
    const u32 search = ++context.lastSearch;
    nodes[start.trapezoid] = {.queue = {},
                              .search = search,
                              .isDone = false,
                              .length = 0,
                              .estimate = 0,
                              .entry = start.point,
                              .parent = NONE,
                              .exit = NONE};
    open.Push(&nodes[start.trapezoid]);
    u32 alternative = NONE;
    while (PathNode* node = open.Pop()) {
        const u32 trapezoid = u32(node - nodes.data());
        node->isDone = true;
        if (trapezoid == target.trapezoid)
            return trapezoid;
        if (alternative == NONE && context.trapezoids[trapezoid].Contains(target.point))
            alternative = trapezoid;

        // Continue the route through each exit, unless there is a better route to the trapezoid behind it.
        for (const Edge& exit : context.Exits(trapezoid)) {
            if (exit.isClosed || !context.CanPass(exit, trapezoid))
                continue;
            PathNode& next = nodes[exit.neighbour];
            const bool isReached = next.search == search;
            if (isReached && next.isDone)
                continue;
            const Trapezoid& neighbour = context.trapezoids[exit.neighbour];
            const bool isSeam = neighbour.plane != context.trapezoids[trapezoid].plane;
            const Vec2 entry = EstimateEntry(exit, isSeam, node->entry, target.point);
            const f32 length = node->length + Vec2Length(entry - node->entry);
            const f32 estimate = length + EstimateDistance(neighbour, target.point);
            const bool isBetter = !isReached || estimate <= next.estimate;
            if (length < lengthLimit && isBetter) {
                const u32 exitIndex = u32(&exit - context.exits.data());
                next.queue.Leave();
                next = {.queue = {},
                        .search = search,
                        .isDone = false,
                        .length = length,
                        .estimate = estimate,
                        .entry = entry,
                        .parent = trapezoid,
                        .exit = exitIndex};
                open.Push(&next);
            }
        }
    }
    return alternative;
}

// Returns the point where a path crosses a seam. The path may miss the seam by a little. If it runs along the seam, it
// crosses it at the beginning.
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
class PathRouteBuilder {
public:
    PathRouteBuilder(std::span<const Gate> gates, Corners& corners) : m_gates(gates), m_corners(corners) {}

    // Adds the corners of the path, from the start to the target.
    void Run() {
        // The funnel: a straight path from the apex has to stay between two legs. Each leg ends at one side of a gate.
        // If the legs cross, the path has to bend: the end of one leg is a corner, and the next funnel starts there.
        struct Leg { Vec2 direction; size_t gate = 0; };        // the direction is 0 until it is set
        Leg legs[2];
        for (size_t i = 1; i < m_gates.size(); ++i) {
            // Move the legs to the ends of this gate, but only inwards.
            const Vec2 left = m_gates[i].ends[LEFT] - m_apex, right = m_gates[i].ends[RIGHT] - m_apex;
            const bool movesLeft = Turn(left, legs[LEFT].direction) >= 0;
            const bool movesRight = Turn(right, legs[RIGHT].direction) <= 0;
            const bool movesBoth = movesLeft && movesRight;
            const Leg newLegs[] = {movesLeft ? Leg{left, i} : legs[LEFT], movesRight ? Leg{right, i} : legs[RIGHT]};

            // The path can still be straight if the target is between the legs, or if the legs haven't crossed at an
            // earlier gate.
            const bool isTarget = i + 1 == m_gates.size(), hasLegs = legs[LEFT].direction != Vec2{};
            const bool haveNotCrossed = !hasLegs || Turn(newLegs[LEFT].direction, newLegs[RIGHT].direction) <= 0;
            if (isTarget ? movesBoth : haveNotCrossed) {
                std::ranges::copy(newLegs, legs);
                continue;
            }

            // Add a corner. If only one leg has moved, it has crossed the other one, which ends at the corner. If both
            // have moved, choose the shorter one.
            u32 side = movesLeft ? RIGHT : LEFT;
            if (movesBoth)
                side = Vec2LengthSq(newLegs[RIGHT].direction) <= Vec2LengthSq(newLegs[LEFT].direction) ? RIGHT : LEFT;
            const size_t gate = legs[side].gate;
            AddCorner(gate, m_gates[gate].ends[side]);
            // Start a new funnel at the corner. It begins with the gate after the corner, or if both legs have moved,
            // with the current gate. The loop adds 1 to `i`.
            i = movesBoth ? i - 1 : gate;
            m_passedGate = i;
            std::ranges::fill(legs, Leg());
        }
        AddCorner(m_gates.size() - 1, m_gates.back().ends[LEFT]);
    }

private:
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
    const u32 last = Search(context, from, to, lengthLimit);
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
