#include "Engine/Path/PathMap.h"
#include "Base/rtl/Log.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr f32 MAX_DISTANCE = 50;                  // from a plane, for points that are moved to it
constexpr u32 MAX_STEPS = 50'000;                 // in a corrupt file, the nodes may form a circle

// Returns a negative value if the point belongs to the node's first child, a positive one if it belongs to the second,
// and 0 if it is exactly on the line between them.
f32 GetSide(const QueryNode& node, const Vec2& p) {
    const Vec2 offset = p - node.point;
    if (node.kind == QueryNode::SEGMENT)
        return Cross(node.direction, offset);
    return offset.y != 0 ? offset.y : offset.x;
}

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
    // A point usually belongs to a single child of each node. But if it is exactly on the line between them and nothing
    // is found in the second child, it may still be in the first one. `m_stack` contains these first children.
    m_stack.clear();
    u32 next = root;
    for (u32 step = 0; step < MAX_STEPS; ++step) {
        if (next == NONE) {                       // the last child was empty
            if (m_stack.empty())
                return NONE;
            next = m_stack.back();
            m_stack.pop_back();
            continue;
        }
        const QueryNode& node = nodes[next];
        if (node.kind == QueryNode::LEAF)
            return node.children[0];
        const f32 side = GetSide(node, p);
        if (side == 0)
            m_stack.push_back(node.children[0]);
        next = node.children[side >= 0 ? 1 : 0];
    }
    LogPrintf(LOG_PERF, "Path: FindTrapezoid loop count exceeded");
    return NONE;
}

// Finds the trapezoid for a point outside the plane, in a buffer around it that is MAX_DISTANCE wide. Returns the
// nearest one, or NONE if all are farther away.
u32 PathContext::FindBufferTrapezoid(u32 root, const Vec2& p) {
    m_visits.resize(nodes.size());                // a node can have several parents, but is only visited once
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
        // Visit the child on the side of the point, and also the other one if it is near enough. GetSide isn't suitable
        // here, because it doesn't always return a distance.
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
