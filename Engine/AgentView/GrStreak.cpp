#include "Engine/AgentView/GrStreak.h"

#include <array>
#include <deque>

namespace {

using Edges = std::array<GrRibbonEdge, 2>;

struct Point {
    Edges edges;
    f32 fade;                           // from 1 to 0
    f64 advance;                        // of the ribbon, when it was laid
};

struct Ribbon {
    u32 flags;
    f32 lifetime, spacing, textureScale;
    GrColor color = 0xFFFFFFFF;
    std::deque<Point> points;           // the oldest first, the head last
    Edges last, beforeLast;
    f32 sinceLaid = 0;
    f64 laid = 0;                       // the advance of the newest point
};

class CGrStreak final : public CGrEffect {
public:
    using CGrEffect::CGrEffect;

    u32 GetVertexCount() const override {
        size_t count = 0;
        for (const Ribbon& ribbon : ribbons)
            count += ribbon.points.size() > 1 ? 2 * ribbon.points.size() : 0;
        return u32(count);
    }
    u32 GetIndexCount() const override {
        size_t count = 0;
        for (const Ribbon& ribbon : ribbons)
            count += ribbon.points.size() > 1 ? 6 * (ribbon.points.size() - 1) : 0;
        return u32(count);
    }

    std::vector<Ribbon> ribbons;
    f32 mostVertices = 0;

private:
    void Output(Vertex* vertices, u16* indices, const GrMatrix34& world, const GrMatrix34& view, bool sorts) override;
};

CGrStreak& Get(HGrStreak handle) { return GrEffectGet<CGrStreak>(handle); }
Ribbon& Get(HGrStreak handle, u32 ribbon) {
    ASSERT(ribbon < Get(handle).ribbons.size());
    return Get(handle).ribbons[ribbon];
}

void CGrStreak::Output(Vertex* vertex, u16* index, const GrMatrix34& world, const GrMatrix34&, bool) {
    const Vertex* const start = vertex;
    for (const Ribbon& ribbon : ribbons) {
        if (ribbon.points.size() < 2)
            continue;
        const f64 perAdvance = ribbon.textureScale / ribbon.lifetime, head = ribbon.points.back().advance * perAdvance;
        const f64 shift = ribbon.flags & GR_RIBBON_TEXTURE_STAYS ? -std::floor(head) : 1 - head;
        for (const Point& point : ribbon.points) {
            if (&point != &ribbon.points.back())
                for (u32 corner : {0, 2, 3, 0, 3, 1})
                    *index++ = u16(vertex - start + corner);
            const u32 alpha = ribbon.flags & GR_RIBBON_NO_FADE ? 255 : MathRoundU(f32(ribbon.color >> 24) * point.fade);
            for (u32 side : {0, 1})
                *vertex++ = {world.TransformPoint(point.edges[side].position), (ribbon.color & 0xFFFFFF) | alpha << 24,
                             {f32(point.advance * perAdvance + shift), f32(side)}};
        }
    }
}

}  // namespace

HGrStreak GrStreakCreate(u32 transformSlot) {
    return HandleCreate<CGrGeometry>(new CGrStreak(transformSlot), "HGrStreak", HandleKey("grgm"));
}

s32 GrStreakAddRibbon(HGrStreak handle, u32 flags, f32 lifetime, f32 spacing, f32 textureScale) {
    CGrStreak& streak = Get(handle);
    const f32 vertices = 2 * (std::ceil(lifetime / spacing) + 4);
    if (!(lifetime > 0 && spacing > 0 && streak.mostVertices + vertices <= CGrEffect::MAX_VERTICES) ||
        !std::isfinite(spacing + textureScale))
        return -1;
    streak.mostVertices += vertices;
    streak.ribbons.push_back({flags, lifetime, spacing, textureScale});
    return s32(streak.ribbons.size() - 1);
}

void GrStreakUpdateRibbon(HGrStreak handle, u32 number, f32 seconds, const GrRibbonEdge& first,
                          const GrRibbonEdge& second, const Vec3& acceleration) {
    Ribbon& r = Get(handle, number);
    const Edges now = {first, second};
    if (IAgentView::HasJumped(r.last[0].position, first.position, seconds))
        r.points.clear();
    if (r.points.empty())
        r.last = r.beforeLast = now;
    const f32 advance = r.flags & GR_RIBBON_BY_DISTANCE ? Vec3Length(first.position - r.last[0].position) : seconds;
    if (!std::isfinite(advance))
        return;
    if (r.points.size() > 1)
        r.points.pop_back();

    // A point goes when the one after it is dead too, so that the ribbon ends in nothing.
    for (Point& point : r.points) {
        point.fade = std::max(point.fade - advance / r.lifetime, 0.0f);
        for (GrRibbonEdge& edge : point.edges) {
            edge.position += edge.velocity * advance;
            edge.velocity += acceleration * advance;
        }
    }
    while (r.points.size() > 1 && r.points[1].fade == 0)
        r.points.pop_front();

    r.sinceLaid += advance;
    if (r.sinceLaid > r.lifetime)                       // those would be dead already
        r.sinceLaid = r.lifetime + std::fmod(r.sinceLaid - r.lifetime, r.spacing);
    while (r.sinceLaid >= r.spacing && advance > 0) {
        r.laid += r.spacing;
        const f32 age = r.sinceLaid -= r.spacing, m = std::max(1 - age / advance, 0.0f);
        Point& point = r.points.emplace_back(Point{now, std::max(1 - age / r.lifetime, 0.0f), r.laid});
        for (u32 side : {0, 1}) {
            GrRibbonEdge& edge = point.edges[side];
            edge.position =
                IAgentView::BlendThreePoints(edge.position, r.last[side].position, r.beforeLast[side].position, m) +
                (edge.velocity + acceleration * (age / 2)) * age;
            edge.velocity += acceleration * age;
        }
    }
    while (f32(r.points.size()) > std::ceil(r.lifetime / r.spacing) + 2)
        r.points.pop_front();
    r.beforeLast = std::exchange(r.last, now);
    r.points.push_back({now, 1, r.laid + r.sinceLaid});
}

void GrStreakSetColor(HGrStreak handle, u32 ribbon, GrColor color) { Get(handle, ribbon).color = color; }

void GrStreakUpdateBounds(HGrStreak handle) {
    CGrStreak& streak = Get(handle);
    IAgentView::Box box;
    for (const Ribbon& ribbon : streak.ribbons)
        for (const Point& point : ribbon.points)
            for (const GrRibbonEdge& edge : point.edges)
                box.Add(edge.position);
    box.IsEmpty() ? streak.ClearBounds() : streak.SetBounds(box.min, box.max);
}
