#include "Engine/Path/PathMap.h"

#include <algorithm>

using namespace IPath;

namespace {

// Where the way from a point to the goal would cross an edge or, when it leads elsewhere, mostly the nearest place. A
// seam between planes also counts when the goal lies the other way.
Vec2 EntryPoint(const Edge& edge, bool isSeam, const Vec2& from, const Vec2& goal) {
    constexpr f32 pull = 0.1f;                    // of the goal
    const Vec2 along = edge.to - edge.from, way = goal - from, off = edge.from - from;
    const auto within = [](f32 t) { return t > 0 ? std::min(t, 1.0f) : 0; };          // also for what is no number
    const auto foot = [&](const Vec2& p) { return within(Vec2Dot(p - edge.from, along) / Vec2LengthSq(along)); };
    const f32 cross = Cross(way, along);
    const bool isMet = cross != 0 && (isSeam || Cross(off, along) / cross >= 0);
    return edge.from + along * (isMet ? within(Cross(off, way) / cross) : std::lerp(foot(from), foot(goal), pull));
}

// At least so far it is from a trapezoid to the goal, as the servers guess it. It decides on which side a route goes
// round something, and theirs must be ours.
f32 GuessDistance(const Trapezoid& t, const Vec2& goal) {
    constexpr f32 level = 0.01f;                  // the advantage of those beside the goal
    const Vec2 top = {std::clamp(goal.x, t.topLeft, t.topRight), t.top};
    const Vec2 bottom = {std::clamp(goal.x, t.bottomLeft, t.bottomRight), t.bottom};
    return std::min(Vec2Length(goal - top), Vec2Length(goal - bottom)) -
           (goal.y >= t.bottom && goal.y <= t.top ? level : 0);
}

bool IsNearer(const PathNode& a, const PathNode& b) { return a.estimate < b.estimate; }

// A* from trapezoid to trapezoid. It ends in the goal's one or, failing that, in one that lies over or under the goal.
u32 Search(PathContext& context, const Position& start, const Position& goal, f32 lengthLimit) {
    std::vector<PathNode>& nodes = context.searched;
    nodes.resize(context.trapezoids.size());
    TPriQ<PathNode, &PathNode::queue, IsNearer> open;
    const u32 search = ++context.search;
    nodes[start.trapezoid] = {{}, search, false, 0, 0, start.point, NONE, NONE};
    open.Push(&nodes[start.trapezoid]);
    u32 second = NONE;
    while (PathNode* node = open.Pop()) {
        const u32 at = u32(node - nodes.data());
        node->isDone = true;
        if (at == goal.trapezoid)
            return at;
        if (second == NONE && context.trapezoids[at].Contains(goal.point))
            second = at;
        for (const Edge& edge : context.Ways(at)) {
            if (edge.isClosed || !context.LeadsOn(edge, at))
                continue;
            PathNode& next = nodes[edge.beyond];
            if (next.search == search && next.isDone)
                continue;
            const Trapezoid& beyond = context.trapezoids[edge.beyond];
            const bool isSeam = beyond.plane != context.trapezoids[at].plane;
            const Vec2 entry = EntryPoint(edge, isSeam, node->entry, goal.point);
            const f32 length = node->length + Vec2Length(entry - node->entry);
            const f32 estimate = length + GuessDistance(beyond, goal.point);
            if (length < lengthLimit && (next.search != search || estimate <= next.estimate)) {
                next.queue.Leave();
                next = {{}, search, false, length, estimate, entry, at, u32(&edge - context.ways.data())};
                open.Push(&next);
            }
        }
    }
    return second;
}

// Where a way passes a seam, which may be a little beside it. One that runs along the seam passes it where it begins.
Vec2 PassingPoint(const Edge& seam, const Vec2& from, const Vec2& to) {
    constexpr f32 beside = 0.01f;                 // of its length
    constexpr f32 parallel = 0.0001f;             // the sine
    const Vec2 along = seam.to - seam.from, way = to - from;
    const f32 cross = Cross(way, along);
    if (std::fabs(cross) <= parallel * Vec2Length(way) * Vec2Length(along))
        return along == Vec2{} ? seam.from
                               : seam.from + along * std::clamp(Vec2Dot(from - seam.from, along) / Vec2LengthSq(along),
                                                                0.0f, 1.0f);
    const f32 t = Cross(seam.from - from, way) / cross;
    return seam.from + along * (t < -beside ? 0 : t > 1 + beside ? 1 : t);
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
        // From the apex one sees through a funnel between two legs. When they cross, the end of one is a corner.
        struct Leg { Vec2 way; size_t gate = 0; };              // a new one has no way
        Leg legs[2];
        for (size_t i = 1; i < m_gates.size(); ++i) {
            const Vec2 left = m_gates[i].ends[0] - m_apex, right = m_gates[i].ends[1] - m_apex;
            const bool movesLeft = Turn(left, legs[0].way) >= 0, movesRight = Turn(right, legs[1].way) <= 0;
            const Leg next[] = {movesLeft ? Leg{left, i} : legs[0], movesRight ? Leg{right, i} : legs[1]};
            const bool moveBoth = movesLeft && movesRight, isGoal = i + 1 == m_gates.size();
            if (isGoal ? moveBoth : legs[0].way == Vec2{} || Turn(next[0].way, next[1].way) <= 0) {
                std::ranges::copy(next, legs);
                continue;
            }
            const u32 side = moveBoth ? Vec2LengthSq(next[1].way) <= Vec2LengthSq(next[0].way) : movesLeft;
            const size_t corner = legs[side].gate;
            GoTo(corner, m_gates[corner].ends[side]);
            m_passed = i = moveBoth ? i - 1 : corner;
            std::ranges::fill(legs, Leg());
        }
        GoTo(m_gates.size() - 1, m_gates.back().ends[0]);
    }

private:
    // Positive when b lies to the left of a, 0 when they lie on one line or one of them is nothing
    static f32 Turn(const Vec2& a, const Vec2& b) {
        constexpr f32 onLine = 0.01f;
        const f32 cross = Cross(a, b);
        const bool isOnLine = std::fabs(cross) < 1 && std::fabs(Cross(Vec2Normalize(a), Vec2Normalize(b))) < onLine;
        return isOnLine || std::fabs(cross) < onLine ? 0 : cross;
    }

    void GoTo(size_t gate, const Vec2& corner) {
        constexpr f32 same = 0.01f;
        for (size_t i = m_passed + 1; i <= gate; ++i) {
            const Gate& seam = m_gates[i];
            if (seam.plane == m_gates[i - 1].plane)
                continue;
            const Vec2 at = PassingPoint({seam.ends[0], seam.ends[1]}, m_apex, corner);
            if (Vec2Length(at - corner) > same)
                m_out.Add(at, seam.plane);
        }
        m_out.Add(corner, m_gates[gate].plane);
        m_apex = corner;
    }

    std::span<const Gate> m_gates;
    Corners& m_out;
    Vec2   m_apex = m_gates[0].ends[0];
    size_t m_passed = 0;                          // the last gate before the funnel
};

} // namespace

u32 PathFindRoute(PathContext& context, const MapPoint& start, const MapPoint& goal, f32 lengthLimit,
                  std::span<MapPoint> points) {
    ASSERT(!points.empty());
    Position from = context.Locate(start);
    const Position to = context.Locate(goal);
    from.point = start.Flat();                    // also when that lies a little beside its plane
    if (from.trapezoid == NONE || !std::isfinite(Vec2LengthSq(to.point)))
        return 0;
    const u32 last = Search(context, from, to, lengthLimit);
    if (last == NONE)
        return PathWalk(context, start, Vec2Normalize(goal.Flat() - from.point), lengthLimit, true, points);

    std::vector<Gate> gates = {{{to.point, to.point}, context.trapezoids[last].plane}};
    for (u32 at = last; at != from.trapezoid; at = context.searched[at].parent) {
        const Edge& edge = context.ways[context.searched[at].way];
        gates.push_back({{edge.from, edge.to}, context.trapezoids[at].plane});
    }
    gates.push_back({{from.point, from.point}, start.plane});
    std::ranges::reverse(gates);
    Corners corners(points);
    PathRouteBuilder(gates, corners).Run();
    return corners.Count();
}
