#include "Engine/AgentView/AvStreak.h"

#include "Base/rtl/File.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Game/Const/ConstEffect.h"

#include <array>
#include <deque>

namespace IAgentView {

namespace {

constexpr u32 LINK_STREAK = 0x5D820664, KIND_COUNT = 12;
using Ends = std::array<Vec3, 2>;

class CStreak {
public:
    CStreak(const Streak& kind, HModel source, const Ends& start, f32 seconds);
    bool Step(f32 seconds);                             // false when it has faded out
    HGrModel Model() const { return m_model.get(); }

private:
    struct Edge {
        Ends ends;
        f32  alpha;
        u32  index;
    };
    void Restart(const Ends& current);
    void Emit(u32 count);
    void Build();

    const Streak* m_kind;
    HandlePtr<HModel> m_source;
    f32  m_lifetime, m_age = 0, m_secondsSinceEmit = 0;
    u32  m_emitted = 0;
    Ends m_previous, m_beforePrevious;
    std::deque<Edge> m_edges;                           // oldest first; neighbouring edges enclose a segment
    HandlePtr<HGrDynaset> m_geometry;
    HandlePtr<HGrModel> m_model;
};
std::vector<CStreak> s_streaks;

CStreak::CStreak(const Streak& kind, HModel source, const Ends& start, f32 seconds)
    : m_kind(&kind), m_source(HandleDuplicate(source)), m_lifetime(seconds), m_previous(start), m_beforePrevious(start),
      m_edges{{start, f32(kind.alpha), 0}}, m_geometry(GrDynasetCreate(GrColoredVertex::FORMAT, 0)) {
    constexpr GrColor defaultColor = 0xFFC04040;
    const HandlePtr<HGrTexture> texture(kind.textureFile
                                            ? GrTextureCreateFromFile(FileIdToName(kind.textureFile), GR_TEX_DYNAMIC)
                                            : GrTextureCreateSolid(defaultColor, GR_TEX_DYNAMIC));
    GrTextureAdjust(texture.get(), 0, 1, f32(kind.hue) * TURN / 100, std::max(1 + f32(kind.saturation) / 100, 0.0f),
                    std::max(1 + f32(kind.brightness) / 100, 0.0f));
    const auto material =
        GrPlainMaterial(texture.get(), GR_BLEND_BY_ALPHA, GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_ALPHA,
                        GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED);
    m_model = GrPlainModel(m_geometry.get(), material.get(), GR_LAYER_EFFECTS);
}

// Fades the segments, and adds new ones until the trail's lifetime is over. The segments are spread evenly over it.
// Returns false when the trail has faded out.
bool CStreak::Step(f32 seconds) {
    for (Edge& edge : m_edges)
        edge.alpha = std::max(edge.alpha - seconds * m_kind->alpha / m_kind->seconds, 0.0f);
    while (m_edges.size() > 1 && m_edges[1].alpha == 0)     // the segment between the first two is invisible
        m_edges.pop_front();
    m_age += seconds;
    m_secondsSinceEmit += seconds;
    const u32 due = u32(f32(m_kind->segments) * std::min(m_age / m_lifetime, 1.0f));    // should exist by now
    if (due > m_emitted)
        Emit(due - m_emitted);
    Build();
    return m_edges.size() > 1 || m_emitted < m_kind->segments;
}

// Begins a new trail at the current position.
void CStreak::Restart(const Ends& current) {
    m_edges = {{current, f32(m_kind->alpha), m_emitted}};
    m_previous = m_beforePrevious = current;
}

// Adds edges between the previous position and the current one, on a smooth curve through the last three positions.
void CStreak::Emit(u32 count) {
    Ends current;
    if (!LinkPointFindAll(m_source.get(), LINK_STREAK, current)) {
        m_emitted = m_kind->segments;                   // the model has changed: end the trail
        return;
    }
    const f32 seconds = m_secondsSinceEmit;
    m_secondsSinceEmit = 0;
    if (HasJumped(m_previous[0], current[0], seconds)) {
        m_emitted += count;
        return Restart(current);
    }
    const f32 oldAlpha = m_edges.back().alpha, newAlpha = f32(m_kind->alpha);
    for (u32 i = 1; i <= count; ++i) {
        const f32 fraction = f32(i) / f32(count);
        ++m_emitted;
        Edge& edge = m_edges.emplace_back();
        for (u32 end : {0, 1})
            edge.ends[end] = BlendThreePoints(current[end], m_previous[end], m_beforePrevious[end], fraction);
        edge.alpha = std::lerp(oldAlpha, newAlpha, fraction);
        edge.index = m_emitted;
    }
    m_beforePrevious = m_previous;
    m_previous = current;
}

// Fills the model. Each pair of neighbouring edges encloses a segment, so the model is empty if there is a single edge.
void CStreak::Build() {
    constexpr f32 repeatsPerSegment = 0.1f;
    const u32 segmentCount = u32(m_edges.size()) - 1;
    const bool isEmpty = segmentCount == 0;
    const u32 drawnEdgeCount = isEmpty ? 0 : u32(m_edges.size());
    auto* vertex = static_cast<GrColoredVertex*>(GrDynasetLockVertices(m_geometry.get(), 2 * drawnEdgeCount));
    u16* index = GrDynasetLockIndices(m_geometry.get(), 6 * segmentCount);
    Box box;
    if (isEmpty)
        box.Add({});
    for (u32 i = 0; i < drawnEdgeCount; ++i) {
        const Edge& edge = m_edges[i];
        const GrColor color = MathRoundU(edge.alpha) << 24;
        for (u32 end : {0, 1}) {
            const Vec2 texture = {repeatsPerSegment * f32(edge.index), f32(1 - end)};
            *vertex++ = {edge.ends[end], color, texture};
            box.Add(edge.ends[end]);
        }
    }
    for (u32 segment = 0; segment < segmentCount; ++segment)        // two triangles each
        for (u32 corner : {0, 2, 3, 0, 3, 1})
            *index++ = u16(2 * segment + corner);
    GrDynasetUnlockIndices(m_geometry.get());
    GrDynasetUnlockVertices(m_geometry.get(), box.min, box.max);
    ModelSetUniformScale(m_model.get(), 1);             // updates the model's bounds
}

}  // namespace

void AvStreakCreate(u32 kind, HModel model, f32 seconds) {
    Ends start;
    if (kind && kind < KIND_COUNT && model && seconds > 0 && LinkPointFindAll(model, LINK_STREAK, start))
        s_streaks.emplace_back(ConstStreakGet(kind), model, start, seconds);
}

void AvStreakStepAll(std::vector<HGrModel>& models, f32 seconds) {
    std::erase_if(s_streaks, [&](CStreak& streak) { return !streak.Step(seconds); });
    for (const CStreak& streak : s_streaks)
        models.push_back(streak.Model());
}

void AvStreakShutdown() { s_streaks.clear(); }

}  // namespace IAgentView
