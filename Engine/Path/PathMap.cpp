#include "Engine/Path/PathMap.h"
#include "Base/rtl/Log.h"

#include <algorithm>

using namespace IPath;

namespace {

constexpr f32 NEAR = 50;                          // how far a point is pulled onto a plane
constexpr u32 MOST_STEPS = 50'000;                // a damaged file's nodes may go round in circles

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
    const f32 topInset = topRight - topLeft >= 2 * inset ? inset : 0;
    const f32 bottomInset = bottomRight - bottomLeft >= 2 * inset ? inset : 0;
    const auto on = [&](const Vec2& a, const Vec2& b) {
        f32 t = 0;
        MathDistSqPointSegment2d(p, a, b, &t);
        return a + (b - a) * std::clamp(t, 0.0f, 1.0f);
    };
    const Vec2 candidates[] = {{std::clamp(p.x, topLeft, topRight), top},
                               {std::clamp(p.x, bottomLeft, bottomRight), bottom},
                               on({topRight - topInset, top}, {bottomRight - bottomInset, bottom}),
                               on({bottomLeft + bottomInset, bottom}, {topLeft + topInset, top})};
    return std::ranges::min(candidates, {}, [&](const Vec2& candidate) { return Vec2LengthSq(candidate - p); });
}

u32 PathContext::FindTrapezoid(u32 root, const Vec2& p) {
    m_stack.clear();
    u32 next = root;
    for (u32 step = 0; step < MOST_STEPS; ++step) {
        if (next == NONE) {                       // a point on a line may still lie in what is on its other side
            if (m_stack.empty())
                return NONE;
            next = m_stack.back();
            m_stack.pop_back();
            continue;
        }
        const QueryNode& node = nodes[next];
        if (node.kind == QueryNode::LEAF)
            return node.children[0];
        const Vec2 off = p - node.point;
        const f32 side = node.kind == QueryNode::SEGMENT ? Cross(node.direction, off) : off.y != 0 ? off.y : off.x;
        if (side == 0)
            m_stack.push_back(node.children[0]);
        next = node.children[side >= 0];
    }
    LogPrintf(LOG_PERF, "Path: FindTrapezoid loop count exceeded");
    return NONE;
}

u32 PathContext::FindBufferTrapezoid(u32 root, const Vec2& p) {
    m_visits.resize(nodes.size());
    ++m_descent;
    u32 best = NONE;
    f32 bestSq = NEAR * NEAR;
    for (m_stack.assign(1, root); !m_stack.empty() && bestSq > 0;) {
        const u32 next = m_stack.back();
        m_stack.pop_back();
        if (next == NONE || std::exchange(m_visits[next], m_descent) == m_descent)
            continue;
        const QueryNode& node = nodes[next];
        if (node.kind == QueryNode::LEAF) {
            if (const f32 awaySq = Vec2LengthSq(trapezoids[node.children[0]].Nearest(p) - p); awaySq < bestSq) {
                bestSq = awaySq;
                best = node.children[0];
            }
            continue;
        }
        const f32 side = node.kind == QueryNode::SEGMENT ? Cross(node.direction, p - node.point) : p.y - node.point.y;
        if (side <= NEAR)
            m_stack.push_back(node.children[0]);
        if (side >= -NEAR)
            m_stack.push_back(node.children[1]);
    }
    return best;
}

Position PathContext::Locate(const MapPoint& point) {
    const Vec2 p = point.Flat();
    if (point.plane >= maps.size() || !std::isfinite(Vec2LengthSq(p)))
        return {p};
    const u32 root = maps[point.plane].root;
    // A plane of one trapezoid may have nothing but its leaf.
    if (const u32 found = FindTrapezoid(root, p); found != NONE && trapezoids[found].Contains(p))
        return {p, found};
    const u32 near = FindBufferTrapezoid(root, p);
    return {near == NONE ? p : trapezoids[near].Nearest(p), near};
}
