#include "Engine/AgentView/GrStreak.h"

#include <array>
#include <deque>

namespace {

using Edges = std::array<GrRibbonEdge, 2>;

struct Point {
    Edges edges;
    f32 fade;                           // from 1 to 0
    f64 advance;                        // of the ribbon, when the point was added: the time or distance since its start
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

// Returns the shift of the texture along the ribbon. The texture either moves with the head, whose coordinate is then
// always 1, or stays in place. If it stays, whole repetitions are subtracted to keep the coordinates small.
// `headTexture` is the coordinate of the head without a shift.
f64 GetTextureShift(const Ribbon& ribbon, f64 headTexture) {
    return ribbon.flags & GR_RIBBON_TEXTURE_STAYS ? -std::floor(headTexture) : 1 - headTexture;
}

// Writes two vertices for each point, and returns the end of the written ones. The `advance` of a point is the time or
// distance that the ribbon had covered when the point was added.
CGrEffect::Vertex* WriteVertices(CGrEffect::Vertex* vertex, const Ribbon& ribbon, const GrMatrix34& world) {
    const f64 texturePerAdvance = ribbon.textureScale / ribbon.lifetime;
    const f64 shift = GetTextureShift(ribbon, ribbon.points.back().advance * texturePerAdvance);
    for (const Point& point : ribbon.points) {
        const u32 alpha = ribbon.flags & GR_RIBBON_NO_FADE ? 255 : MathRoundU(f32(ribbon.color >> 24) * point.fade);
        const GrColor color = (ribbon.color & 0xFFFFFF) | alpha << 24;
        const f32 u = f32(point.advance * texturePerAdvance + shift);
        for (u32 side : {0, 1})
            *vertex++ = {world.TransformPoint(point.edges[side].position), color, {u, f32(side)}};
    }
    return vertex;
}

// Writes two triangles between each pair of neighbouring points, and returns the end of the written indices.
u16* WriteIndices(u16* index, const Ribbon& ribbon, u32 firstVertex) {
    for (u32 segment = 0; segment + 1 < ribbon.points.size(); ++segment)
        for (u32 corner : {0, 2, 3, 0, 3, 1})
            *index++ = u16(firstVertex + 2 * segment + corner);
    return index;
}

void CGrStreak::Output(Vertex* vertices, u16* index, const GrMatrix34& world, const GrMatrix34&, bool) {
    Vertex* vertex = vertices;
    for (const Ribbon& ribbon : ribbons) {
        if (ribbon.points.size() < 2)
            continue;
        index = WriteIndices(index, ribbon, u32(vertex - vertices));
        vertex = WriteVertices(vertex, ribbon, world);
    }
}

// Moves and fades the points of a ribbon. `elapsed` is in seconds or, if its lifetime is a distance, the distance that
// the ribbon has moved.
void MovePoints(Ribbon& ribbon, f32 elapsed, const Vec3& acceleration) {
    for (Point& point : ribbon.points) {
        point.fade = std::max(point.fade - elapsed / ribbon.lifetime, 0.0f);
        for (GrRibbonEdge& edge : point.edges) {
            edge.position += edge.velocity * elapsed;
            edge.velocity += acceleration * elapsed;
        }
    }
    // A point is only removed when the next one is invisible, too, so that the ribbon fades out completely.
    while (ribbon.points.size() > 1 && ribbon.points[1].fade == 0)
        ribbon.points.pop_front();
}

// Creates a point that the ribbon has left behind since the last update. `fraction` is the point's position on the path
// that the ribbon has covered since then, and `age` is how long the point has been moving and fading.
Point CreatePoint(const Ribbon& ribbon, const Edges& current, f32 age, f32 fraction, const Vec3& acceleration) {
    Point point = {current, std::max(1 - age / ribbon.lifetime, 0.0f), ribbon.lastPointAdvance};
    for (u32 side : {0, 1}) {
        GrRibbonEdge& edge = point.edges[side];
        const Vec3 start = IAgentView::BlendThreePoints(edge.position, ribbon.previous[side].position,
                                                        ribbon.beforePrevious[side].position, fraction);
        const Vec3 movement = (edge.velocity + acceleration * (age / 2)) * age;
        edge.position = start + movement;
        edge.velocity += acceleration * age;
    }
    return point;
}

// After a long pause, leaves out the points whose lifetime would already be over. `lastPointAdvance` isn't increased
// for them. The texture jumps there, but nobody can see that, because the older points have expired, too.
void SkipExpiredPoints(Ribbon& ribbon) {
    if (ribbon.sinceLastPoint > ribbon.lifetime)
        ribbon.sinceLastPoint = ribbon.lifetime + std::fmod(ribbon.sinceLastPoint - ribbon.lifetime, ribbon.spacing);
}

// Adds the points that the ribbon has left behind since the last update. `elapsed` is as in `MovePoints`.
void AddPoints(Ribbon& ribbon, const Edges& current, f32 elapsed, const Vec3& acceleration) {
    ribbon.sinceLastPoint += elapsed;
    SkipExpiredPoints(ribbon);
    while (ribbon.sinceLastPoint >= ribbon.spacing && elapsed > 0) {
        ribbon.lastPointAdvance += ribbon.spacing;
        ribbon.sinceLastPoint -= ribbon.spacing;
        const f32 age = ribbon.sinceLastPoint, fraction = std::max(1 - age / elapsed, 0.0f);
        ribbon.points.push_back(CreatePoint(ribbon, current, age, fraction, acceleration));
    }
    const f32 maxPoints = std::ceil(ribbon.lifetime / ribbon.spacing) + 2;
    while (f32(ribbon.points.size()) > maxPoints)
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
