#include "Engine/AgentView/AvCharBar.h"

#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>

namespace IAgentView {

namespace {

constexpr f32 HALF_WIDTH = 13.5f, HALF_HEIGHT = 1.5f;

HandlePtr<HGrMaterial> s_material;
HandlePtr<HGrModel> s_pointer;
f32 s_angle;

// Its x points to the right on the screen, its y up.
void FaceCamera(HGrModel model, const Vec3& at, f32 scale) {
    const Vec2 look = CameraLookFlat() * scale;
    const GrTransScope world(GR_TRANS_WORLD);
    GrTransMultiply(GR_TRANS_WORLD, {look.y, 0, look.x, at.x}, {-look.x, 0, look.y, at.y}, {0, -scale, 0, at.z});
    GrModelSetTransform(model, 0);
}

}  // namespace

void CCharBar::Init() {
    constexpr u32 flags = GR_MATERIAL_TWO_SIDED | GR_MATERIAL_NO_DEPTH_WRITE;
    constexpr f32 pointer = 4;
    s_material = MaterialOfFile(AV_FILE_BAR, GR_LAYER_CLAMPED | LAYER_TINTED, flags);
    s_pointer.reset(GrModelCreateQuad({-pointer, -pointer, pointer, pointer}, 1, 0,
                                      MaterialOfFile(AV_FILE_POINTER, GR_LAYER_CLAMPED | LAYER_TINTED, flags).get()));
    s_angle = 0;
}

void CCharBar::Shutdown() {
    s_material.reset();
    s_pointer.reset();
}

void CCharBar::Advance(f32 seconds) { s_angle = std::fmod(s_angle + 8 * seconds, TURN); }

// Four pieces: the left end, what is full, what is empty, the right end.
void CCharBar::Build(f32 fraction, bool isLit) {
    constexpr f32 END = 4.0f / 252, strip = 28.0f / 128;
    m_fraction = fraction;
    m_isLit = isLit;
    const f32 end = std::min(END, fraction / 2);
    const f32 edges[] = {0, end, fraction - end, 1 - end, 1};
    const u32 strips[] = {isLit, isLit, 2, fraction == 1 ? isLit : 3u};
    auto* vertex = static_cast<GrTexturedVertex*>(GrDynasetLockVertices(m_geometry.get(), 16));
    u16* index = GrDynasetLockIndices(m_geometry.get(), 24);
    for (u32 piece = 0; piece < 4; ++piece) {
        const f32 top = f32(strips[piece] * 32 + 2) / 128;
        for (f32 t : {edges[piece], edges[piece + 1]}) {
            const f32 x = (2 * t - 1) * HALF_WIDTH, u = (t * 252 + 2) / 256;
            *vertex++ = {{x, HALF_HEIGHT, 0}, {u, top}};
            *vertex++ = {{x, -HALF_HEIGHT, 0}, {u, top + strip}};
        }
        for (u32 corner : {0, 2, 1, 1, 2, 3})
            *index++ = u16(4 * piece + corner);
    }
    GrDynasetUnlockIndices(m_geometry.get());
    GrDynasetUnlockVertices(m_geometry.get(), {-HALF_WIDTH, -HALF_HEIGHT, 0}, {HALF_WIDTH, HALF_HEIGHT, 0});
}

void CCharBar::Draw(const Vec3& head, const Look& look, std::vector<HGrModel>& models) {
    constexpr f32 noticeable = 0.005f;
    if (!m_model) {
        m_geometry.reset(GrDynasetCreate(GrTexturedVertex::FORMAT, 0));
        m_model = GrPlainModel(m_geometry.get(), s_material.get(), GR_LAYER_EFFECTS);
        m_pointer.reset(GrModelClone(s_pointer.get()));
    }
    const f32 fraction = std::clamp(look.fraction, 0.0f, 1.0f);
    if (std::fabs(fraction - m_fraction) >= noticeable || (fraction == 0 && m_fraction != 0) || look.isLarge != m_isLit)
        Build(fraction, look.isLarge);
    const auto show = [&](HGrModel model, f32 above, f32 scale) {
        GrModelSetColor(model, look.color);
        FaceCamera(model, head + UP * above, scale);
        models.push_back(model);
    };
    show(m_model.get(), 16, look.isLarge ? 2.25f : 1);
    if (look.hasPointer)
        show(m_pointer.get(), 29 - 2.5f * std::sin(s_angle), 1.5f);
}

}  // namespace IAgentView
