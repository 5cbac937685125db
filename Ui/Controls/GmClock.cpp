#include "Ui/Controls/GmClock.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrPlain.h"
#include "Ui/UiPalette.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace {

// On the rectangle's edge, clockwise from the middle of its top.
GrColoredVertex At(const GrRect& rect, f32 angle) {
    const f32 x = std::sin(angle), y = std::cos(angle), reach = std::max(std::abs(x), std::abs(y));
    return {{std::lerp(rect.x0, rect.x1, (1 + x / reach) / 2), std::lerp(rect.y0, rect.y1, (1 + y / reach) / 2), 0},
            UI_WHITE, {0.5f, 0.5f}};
}

}  // namespace

GmClock::GmClock(f32 totalSeconds)
    : m_geometry(GrDynasetCreate(GrColoredVertex::FORMAT, 0)), m_total(totalSeconds) {}

void GmClock::Set(f32 elapsed, f32 total) {
    m_elapsed = std::min(elapsed, total);         // both are the server's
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

// Triangles from the centre to each corner that is left, and to the top.
void GmClock::Build() {
    const f32 now = m_total > 0 ? m_elapsed / m_total * TURN : TURN;
    std::vector<GrColoredVertex> vertices;
    f32 from = now;
    for (f32 end : {TURN / 8, TURN * 3 / 8, TURN * 5 / 8, TURN * 7 / 8, TURN}) {
        if (end <= from)
            continue;
        const GrColoredVertex centre = {
            {(m_rect.x0 + m_rect.x1) / 2, (m_rect.y0 + m_rect.y1) / 2, 0}, UI_WHITE, {0.5f, 0.5f}};
        vertices.insert(vertices.end(), {centre, At(m_rect, from), At(m_rect, end)});
        from = end;
    }
    if (vertices.empty())
        return;                                   // nobody draws it any more
    const u32 count = u32(vertices.size());
    std::copy(vertices.begin(), vertices.end(),
              static_cast<GrColoredVertex*>(GrDynasetLockVertices(m_geometry.get(), count)));
    GrDynasetUnlockVertices(m_geometry.get(), {m_rect.x0, m_rect.y0, 0}, {m_rect.x1, m_rect.y1, 0});
    u16* indices = GrDynasetLockIndices(m_geometry.get(), count);
    std::iota(indices, indices + count, u16(0));
    GrDynasetUnlockIndices(m_geometry.get());
}
