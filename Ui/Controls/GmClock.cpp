#include "Ui/Controls/GmClock.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrPlain.h"
#include "Ui/UiPalette.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace {

// Returns the vertex on the rectangle's edge at this angle, clockwise from the middle of the top edge.
GrColoredVertex GetEdgeVertex(const GrRect& rect, f32 angle) {
    const f32 x = std::sin(angle), y = std::cos(angle), longerSide = std::max(std::abs(x), std::abs(y));
    const f32 fractionX = (1 + x / longerSide) / 2, fractionY = (1 + y / longerSide) / 2;
    return {{std::lerp(rect.x0, rect.x1, fractionX), std::lerp(rect.y0, rect.y1, fractionY), 0},
            UI_WHITE, {0.5f, 0.5f}};
}

}  // namespace

GmClock::GmClock(f32 totalSeconds)
    : m_geometry(GrDynasetCreate(GrColoredVertex::FORMAT, 0)), m_total(totalSeconds) {}

void GmClock::Set(f32 elapsed, f32 total) {
    m_elapsed = std::min(elapsed, total);         // the last step may be longer than the remaining time
    m_total = total;
    Build();
}

bool GmClock::Advance(f32 seconds) {
    Set(m_elapsed + seconds, m_total);
    return m_elapsed < m_total;
}

HGrModel GmClock::CreateModel(const GrRect& rect) {
    constexpr u32 layer = 6, flat = GR_MATERIAL_FLAT;
    constexpr GrColor shade = 0xA0000000;
    m_rect = rect;
    Build();
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(shade, flat, 0));
    return GrPlainModel(m_geometry.get(), material.get(), layer).release();
}

// Covers the remaining time with triangles around the centre: from the current angle to the next corner, from there to
// the one after it, and so on to the middle of the top edge.
void GmClock::Build() {
    f32 angle = m_total > 0 ? m_elapsed / m_total * TURN : TURN;
    std::vector<GrColoredVertex> vertices;
    for (f32 nextAngle : {TURN / 8, TURN * 3 / 8, TURN * 5 / 8, TURN * 7 / 8, TURN}) {
        if (nextAngle <= angle)
            continue;
        const GrColoredVertex centre = {
            {(m_rect.x0 + m_rect.x1) / 2, (m_rect.y0 + m_rect.y1) / 2, 0}, UI_WHITE, {0.5f, 0.5f}};
        vertices.insert(vertices.end(), {centre, GetEdgeVertex(m_rect, angle), GetEdgeVertex(m_rect, nextAngle)});
        angle = nextAngle;
    }
    if (vertices.empty())
        return;                                   // the time is over, and the clock isn't drawn any more
    const u32 count = u32(vertices.size());
    std::copy(vertices.begin(), vertices.end(),
              static_cast<GrColoredVertex*>(GrDynasetLockVertices(m_geometry.get(), count)));
    GrDynasetUnlockVertices(m_geometry.get(), {m_rect.x0, m_rect.y0, 0}, {m_rect.x1, m_rect.y1, 0});
    u16* indices = GrDynasetLockIndices(m_geometry.get(), count);
    std::iota(indices, indices + count, u16(0));
    GrDynasetUnlockIndices(m_geometry.get());
}
