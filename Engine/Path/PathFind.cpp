#include "Engine/Path/PathMap.h"

#include <algorithm>
#include <queue>

using namespace IPath;

namespace {

// Where the way from a point to the goal would cross an edge; when it leads elsewhere, mostly the nearest place
Vec2 EntryPoint(const Edge& edge, const Vec2& from, const Vec2& goal) {
    constexpr f32 PULL = 0.1f;                    // of the goal
    const Vec2 along = edge.to - edge.from, way = goal - from;
    const auto within = [](f32 t) { return t > 0 ? std::min(t, 1.0f) : 0; };          // also for what is no number
    const auto foot = [&](const Vec2& p) { return within(Vec2Dot(p - edge.from, along) / Vec2LengthSq(along)); };
    const f32 outwards = Cross(along, way);
    const f32 t =
        outwards > 0 ? within(Cross(from - edge.from, way) / outwards) : std::lerp(foot(from), foot(goal), PULL);
    return edge.from + along * t;
}

// A* from trapezoid to trapezoid. It ends in the goal's one or, failing that, in one that lies over or under the goal.
u32 Search(PathContext& context, const Position& start, const Position& goal, f32 lengthLimit) {
    using Entry = std::pair<f32, u32>;            // estimate, trapezoid
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> open;
    std::vector<PathNode>& nodes = context.searched;
    nodes.resize(context.trapezoids.size());
    const u32 search = ++context.search;
    nodes[start.trapezoid] = {search, false, 0, 0, start.point, NONE, NONE};
    open.push({0, start.trapezoid});
    u32 second = NONE;
    while (!open.empty()) {
        const u32 at = open.top().second;
        open.pop();
        PathNode& node = nodes[at];
        if (std::exchange(node.isDone, true))
            continue;
        if (at == goal.trapezoid)
            return at;
        if (second == NONE && context.trapezoids[at].Contains(goal.point))
            second = at;
        for (const Edge& edge : context.Edges(at)) {
            if (edge.isClosed || !context.LeadsOn(edge, at))
                continue;
            PathNode& next = nodes[edge.beyond];
            if (next.search == search && next.isDone)
                continue;
            const Vec2 entry = EntryPoint(edge, node.entry, goal.point);
            const f32 length = node.length + Vec2Length(entry - node.entry);
            const f32 estimate = length + Vec2Length(goal.point - entry);
            if (length < lengthLimit && (next.search != search || estimate < next.estimate)) {
                next = {search, false, length, estimate, entry, at, u32(&edge - context.edges.data())};
                open.push({estimate, edge.beyond});
            }
        }
    }
    return second;
}

// An edge on the way, as one sees it who passes
struct Gate {
    Vec2 ends[2];                                 // left, right
    u32  plane;                                   // behind it
};

// Pulls a string through the gates. The first and the last one are the start and the goal.
class PathRouteBuilder {
public:
    PathRouteBuilder(std::span<const Gate> gates, Corners& out) : m_gates(gates), m_out(out) {}

    void Run() {
        // From the apex one sees through a funnel between two legs. When one would cross the other, the end of that
        // other one is a corner.
        size_t legs[2] = {0, 0};
        for (size_t i = 1; i < m_gates.size(); ++i) {
            if (legs[0] == m_passed && legs[1] == m_passed && StandsIn(m_gates[i]))
                continue;
            for (u32 side = 0; side < 2; ++side) {
                const auto leg = [&](u32 s) {
                    return legs[s] == m_passed ? Vec2{} : m_gates[legs[s]].ends[s] - m_apex;
                };
                const Vec2 way = m_gates[i].ends[side] - m_apex;
                const f32 inwards = side ? 1 : -1, turn = Turn(leg(side), way) * inwards;
                if (turn < 0 || (turn == 0 && Vec2Dot(leg(side), way) < 0))
                    continue;
                if (Turn(leg(1 - side), way) * inwards <= 0) {
                    legs[side] = i;
                    continue;
                }
                i = legs[side] = legs[1 - side];
                GoTo(i, m_gates[i].ends[1 - side]);
                break;
            }
        }
        GoTo(m_gates.size() - 1, m_gates.back().ends[0]);
    }

private:
    // Positive to the left; 0 when the shorter one ends on the line of the other
    static f32 Turn(const Vec2& a, const Vec2& b) {
        constexpr f32 ON_LINE = 0.01f;
        const f32 cross = Cross(a, b);
        return cross * cross < ON_LINE * ON_LINE * std::max(Vec2LengthSq(a), Vec2LengthSq(b)) ? 0 : cross;
    }

    bool StandsIn(const Gate& gate) const {
        const Vec2 left = gate.ends[0] - m_apex, right = gate.ends[1] - m_apex;
        return Turn(left, right) == 0 && Vec2Dot(left, right) < 0;
    }

    void GoTo(size_t gate, const Vec2& corner) {
        for (size_t i = m_passed + 1; i < gate; ++i)
            if (const Gate& seam = m_gates[i]; seam.plane != m_gates[i - 1].plane)
                m_out.Add(EntryPoint({seam.ends[0], seam.ends[1]}, m_apex, corner), seam.plane);
        m_out.Add(corner, m_gates[gate].plane);
        m_apex = corner;
        m_passed = gate;
    }

    std::span<const Gate> m_gates;
    Corners& m_out;
    Vec2   m_apex = m_gates[0].ends[0];
    size_t m_passed = 0;                          // the gate of the apex
};

} // namespace

u32 PathFindRoute(PathContext& context, const MapPoint& start, const MapPoint& goal, f32 lengthLimit,
                  std::span<MapPoint> points) {
    ASSERT(!points.empty());
    const Position from = context.Locate(start), to = context.Locate(goal);
    if (from.trapezoid == NONE || !std::isfinite(Vec2LengthSq(to.point)))
        return 0;
    const u32 last = Search(context, from, to, lengthLimit);
    if (last == NONE)
        return PathWalk(context, start, Vec2Normalize(to.point - from.point),
                        std::min(lengthLimit, Vec2Length(to.point - from.point)), true, points);

    std::vector<Gate> gates = {{{to.point, to.point}, context.trapezoids[last].plane}};
    for (u32 at = last; at != from.trapezoid; at = context.searched[at].parent) {
        const Edge& edge = context.edges[context.searched[at].edge];
        gates.push_back({{edge.from, edge.to}, context.trapezoids[at].plane});
    }
    gates.push_back({{from.point, from.point}, start.plane});
    std::ranges::reverse(gates);
    Corners corners(points);
    PathRouteBuilder(gates, corners).Run();
    return corners.Count();
}
