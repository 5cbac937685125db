#include "Engine/AgentView/GrStreak.h"

#include <array>
#include <deque>

namespace {

using Edges = std::array<GrRibbonEdge, 2>;

struct Point {
    Edges edges;
    f32 fade;                           // from 1 to 0
    f64 advance;                        // of the ribbon, when the point was added
};

struct Ribbon {
    u32 flags;
    f32 lifetime, spacing, textureScale;
    GrColor color = 0xFFFFFFFF;
    std::deque<Point> points;           // oldest first, with the ribbon's head at the end
    Edges previous, beforePrevious;
    f32 sinceLastPoint = 0;
    f64 lastPointAdvance = 0;           // the advance of the newest point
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
    f32 maxVertexCount = 0;

private:
    void Output(Vertex* vertices, u16* indices, const GrMatrix34& world, const GrMatrix34& view,
                bool needsSorting) override;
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
        // The texture moves with the head, where its coordinate is 1, or stays where it is. In the second case, whole
        // repetitions are subtracted to keep the coordinates small.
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

// Moves and fades the points of a ribbon. `advance` is in the unit of its lifetime.
void MovePoints(Ribbon& ribbon, f32 advance, const Vec3& acceleration) {
    for (Point& point : ribbon.points) {
        point.fade = std::max(point.fade - advance / ribbon.lifetime, 0.0f);
        for (GrRibbonEdge& edge : point.edges) {
            edge.position += edge.velocity * advance;
            edge.velocity += acceleration * advance;
        }
    }
    // A point is only removed when the next one is invisible, too, so that the ribbon fades out completely.
    while (ribbon.points.size() > 1 && ribbon.points[1].fade == 0)
        ribbon.points.pop_front();
}

// Adds the points that the ribbon has left behind since the last update. Each has moved and faded since then.
void AddPoints(Ribbon& ribbon, const Edges& current, f32 advance, const Vec3& acceleration) {
    ribbon.sinceLastPoint += advance;
    if (ribbon.sinceLastPoint > ribbon.lifetime)        // older points would be invisible already
        ribbon.sinceLastPoint = ribbon.lifetime + std::fmod(ribbon.sinceLastPoint - ribbon.lifetime, ribbon.spacing);
    while (ribbon.sinceLastPoint >= ribbon.spacing && advance > 0) {
        ribbon.lastPointAdvance += ribbon.spacing;
        ribbon.sinceLastPoint -= ribbon.spacing;
        const f32 age = ribbon.sinceLastPoint, fraction = std::max(1 - age / advance, 0.0f);
        Point& point = ribbon.points.emplace_back(
            Point{current, std::max(1 - age / ribbon.lifetime, 0.0f), ribbon.lastPointAdvance});
        for (u32 side : {0, 1}) {
            GrRibbonEdge& edge = point.edges[side];
            edge.position = IAgentView::BlendThreePoints(edge.position, ribbon.previous[side].position,
                                                         ribbon.beforePrevious[side].position, fraction) +
                            (edge.velocity + acceleration * (age / 2)) * age;
            edge.velocity += acceleration * age;
        }
    }
    while (f32(ribbon.points.size()) > std::ceil(ribbon.lifetime / ribbon.spacing) + 2)
        ribbon.points.pop_front();
}

}  // namespace

HGrStreak GrStreakCreate(u32 transformSlot) {
    return HandleCreate<CGrGeometry>(new CGrStreak(transformSlot), "HGrStreak", HandleKey("grgm"));
}

s32 GrStreakAddRibbon(HGrStreak handle, u32 flags, f32 lifetime, f32 spacing, f32 textureScale) {
    CGrStreak& streak = Get(handle);
    const f32 vertexCount = 2 * (std::ceil(lifetime / spacing) + 4);
    if (!(lifetime > 0 && spacing > 0 && streak.maxVertexCount + vertexCount <= CGrEffect::MAX_VERTICES) ||
        !std::isfinite(spacing + textureScale))
        return -1;
    streak.maxVertexCount += vertexCount;
    streak.ribbons.push_back({flags, lifetime, spacing, textureScale});
    return s32(streak.ribbons.size() - 1);
}

void GrStreakUpdateRibbon(HGrStreak handle, u32 index, f32 seconds, const GrRibbonEdge& first,
                          const GrRibbonEdge& second, const Vec3& acceleration) {
    Ribbon& ribbon = Get(handle, index);
    const Edges current = {first, second};
    if (IAgentView::HasJumped(ribbon.previous[0].position, first.position, seconds))
        ribbon.points.clear();
    if (ribbon.points.empty())
        ribbon.previous = ribbon.beforePrevious = current;
    const f32 advance =
        ribbon.flags & GR_RIBBON_BY_DISTANCE ? Vec3Length(first.position - ribbon.previous[0].position) : seconds;
    if (!std::isfinite(advance))
        return;
    if (ribbon.points.size() > 1)
        ribbon.points.pop_back();                       // the previous head
    MovePoints(ribbon, advance, acceleration);
    AddPoints(ribbon, current, advance, acceleration);
    ribbon.beforePrevious = std::exchange(ribbon.previous, current);
    ribbon.points.push_back({current, 1, ribbon.lastPointAdvance + ribbon.sinceLastPoint});     // the new head
}

void GrStreakSetColor(HGrStreak handle, u32 ribbon, GrColor color) { Get(handle, ribbon).color = color; }

void GrStreakUpdateBounds(HGrStreak handle) {
    CGrStreak& streak = Get(handle);
    IAgentView::Box box;
    for (const Ribbon& ribbon : streak.ribbons)
        for (const Point& point : ribbon.points)
            for (const GrRibbonEdge& edge : point.edges)
                box.Add(edge.position);
    if (box.IsEmpty())
        streak.ClearBounds();
    else
        streak.SetBounds(box.min, box.max);
}
