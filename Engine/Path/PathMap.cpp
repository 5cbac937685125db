#include "Engine/Path/PathMap.h"
#include "Base/rtl/Log.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr f32 MAX_DISTANCE = 50;                  // from a plane, for points that are moved to it
constexpr u32 MAX_STEPS = 50'000;                 // in a corrupt file, the nodes may form a circle

} // namespace

bool Trapezoid::Contains(const Vec2& p) const {
    if (!(p.y >= bottom && p.y <= top))
        return false;
    if (top == bottom)
        return p.x >= std::min(topLeft, bottomLeft) && p.x <= std::max(topRight, bottomRight);
    const f32 t = (p.y - bottom) / (top - bottom);
    return p.x >= std::lerp(bottomLeft, topLeft, t) && p.x <= std::lerp(bottomRight, topRight, t);
}

Vec2 Trapezoid::Nearest(const Vec2& p) const {
    constexpr f32 inset = 0.01f;
    if (Contains(p))
        return p;
    // Stay a little inside the slanted sides, so that rounding doesn't put the result outside. Where the trapezoid is
    // too narrow for that, use the sides themselves.
    const f32 topInset = topRight - topLeft >= 2 * inset ? inset : 0;
    const f32 bottomInset = bottomRight - bottomLeft >= 2 * inset ? inset : 0;
    const auto getNearestOnLine = [&](const Vec2& a, const Vec2& b) {
        f32 t = 0;
        MathDistSqPointSegment2d(p, a, b, &t);
        return a + (b - a) * std::clamp(t, 0.0f, 1.0f);
    };
    const Vec2 candidates[] = {                   // the nearest point of each side
        {std::clamp(p.x, topLeft, topRight), top},
        {std::clamp(p.x, bottomLeft, bottomRight), bottom},
        getNearestOnLine({topRight - topInset, top}, {bottomRight - bottomInset, bottom}),
        getNearestOnLine({bottomLeft + bottomInset, bottom}, {topLeft + topInset, top})};
    return std::ranges::min(candidates, {}, [&](const Vec2& candidate) { return Vec2LengthSq(candidate - p); });
}

// Returns the trapezoid that contains a point, or NONE.
u32 PathContext::FindTrapezoid(u32 root, const Vec2& p) {
    // For a point exactly on a line, `m_stack` has the child on the other side. It is visited if the first child is
    // empty.
    m_stack.clear();
    u32 next = root;
    for (u32 step = 0; step < MAX_STEPS; ++step) {
        if (next == NONE) {
            if (m_stack.empty())
                return NONE;
            next = m_stack.back();
            m_stack.pop_back();
            continue;
        }
        const QueryNode& node = nodes[next];
        if (node.kind == QueryNode::LEAF)
            return node.children[0];
        const Vec2 offset = p - node.point;
        f32 side;                                 // negative for the first child
        if (node.kind == QueryNode::SEGMENT)
            side = Cross(node.direction, offset);
        else
            side = offset.y != 0 ? offset.y : offset.x;
        if (side == 0)
            m_stack.push_back(node.children[0]);
        next = node.children[side >= 0];
    }
    LogPrintf(LOG_PERF, "Path: FindTrapezoid loop count exceeded");
    return NONE;
}

// Returns the trapezoid that is nearest to a point, or NONE if all are farther away than MAX_DISTANCE.
u32 PathContext::FindBufferTrapezoid(u32 root, const Vec2& p) {
    m_visits.resize(nodes.size());
    ++m_descent;
    u32 nearest = NONE;
    f32 nearestSq = MAX_DISTANCE * MAX_DISTANCE;
    for (m_stack.assign(1, root); !m_stack.empty() && nearestSq > 0;) {
        const u32 next = m_stack.back();
        m_stack.pop_back();
        if (next == NONE || m_visits[next] == m_descent)
            continue;
        m_visits[next] = m_descent;
        const QueryNode& node = nodes[next];
        if (node.kind == QueryNode::LEAF) {
            const u32 trapezoid = node.children[0];
            const f32 distanceSq = Vec2LengthSq(trapezoids[trapezoid].Nearest(p) - p);
            if (distanceSq < nearestSq) {
                nearestSq = distanceSq;
                nearest = trapezoid;
            }
            continue;
        }
        // Visit the child on the side of the point, and also the other one if it is near enough.
        const f32 side = node.kind == QueryNode::SEGMENT ? Cross(node.direction, p - node.point) : p.y - node.point.y;
        if (side <= MAX_DISTANCE)
            m_stack.push_back(node.children[0]);
        if (side >= -MAX_DISTANCE)
            m_stack.push_back(node.children[1]);
    }
    return nearest;
}

Position PathContext::Locate(const MapPoint& point) {
    const Vec2 p = point.Flat();
    if (point.plane >= maps.size() || !std::isfinite(Vec2LengthSq(p)))
        return {p};
    const u32 root = maps[point.plane].root;
    // Also test the trapezoid itself: if a plane has only one, the tree returns it for any point.
    if (const u32 trapezoid = FindTrapezoid(root, p); trapezoid != NONE && trapezoids[trapezoid].Contains(p))
        return {p, trapezoid};
    const u32 nearest = FindBufferTrapezoid(root, p);
    return {nearest == NONE ? p : trapezoids[nearest].Nearest(p), nearest};
}
