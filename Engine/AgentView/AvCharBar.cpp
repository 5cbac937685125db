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
f32 s_pointerAngle;                                     // the pointer moves up and down with its sine

// Places a model so that its x points to the right on the screen and its y up.
void FaceCamera(HGrModel model, const Vec3& position, f32 scale) {
    const Vec2 look = CameraLookFlat() * scale;
    const GrTransScope world(GR_TRANS_WORLD);
    GrTransMultiply(GR_TRANS_WORLD, {look.y, 0, look.x, position.x}, {-look.x, 0, look.y, position.y},
                    {0, -scale, 0, position.z});
    GrModelSetTransform(model, 0);
}

}  // namespace

void CCharBar::Init() {
    constexpr u32 flags = GR_MATERIAL_TWO_SIDED | GR_MATERIAL_NO_DEPTH_WRITE;
    constexpr f32 pointer = 4;
    s_material = MaterialFromFile(AV_FILE_BAR, GR_LAYER_CLAMPED | LAYER_TINTED, flags);
    s_pointer.reset(GrModelCreateQuad({-pointer, -pointer, pointer, pointer}, 1, 0,
                                      MaterialFromFile(AV_FILE_POINTER, GR_LAYER_CLAMPED | LAYER_TINTED, flags).get()));
    s_pointerAngle = 0;
}

void CCharBar::Shutdown() {
    s_material.reset();
    s_pointer.reset();
}

void CCharBar::Advance(f32 seconds) { s_pointerAngle = std::fmod(s_pointerAngle + 8 * seconds, TURN); }

// The bar has four pieces: the left end, the full part, the empty part, and the right end. Each shows a part of one of
// the texture's strips (see AV_FILE_BAR), which are 32 pixels high and have a margin of 2 pixels.
void CCharBar::Build(f32 fraction, bool isHighlighted) {
    constexpr f32 maxEnd = 4.0f / 252, stripHeight = 28.0f / 128;
    constexpr u32 emptyStrip = 2, rightEndStrip = 3;
    m_fraction = fraction;
    m_isHighlighted = isHighlighted;
    const f32 end = std::min(maxEnd, fraction / 2);
    const f32 edges[] = {0, end, fraction - end, 1 - end, 1};       // of the pieces, as fractions of the bar's width
    const u32 fullStrip = isHighlighted;
    const u32 strips[] = {fullStrip, fullStrip, emptyStrip, fraction == 1 ? fullStrip : rightEndStrip};
    auto* vertex = static_cast<GrTexturedVertex*>(GrDynasetLockVertices(m_geometry.get(), 16));
    u16* index = GrDynasetLockIndices(m_geometry.get(), 24);
    for (u32 piece = 0; piece < 4; ++piece) {
        const f32 top = f32(strips[piece] * 32 + 2) / 128;
        for (f32 edge : {edges[piece], edges[piece + 1]}) {
            const f32 x = (2 * edge - 1) * HALF_WIDTH, u = (edge * 252 + 2) / 256;
            *vertex++ = {{x, HALF_HEIGHT, 0}, {u, top}};
            *vertex++ = {{x, -HALF_HEIGHT, 0}, {u, top + stripHeight}};
        }
        for (u32 corner : {0, 2, 1, 1, 2, 3})
            *index++ = u16(4 * piece + corner);
    }
    GrDynasetUnlockIndices(m_geometry.get());
    GrDynasetUnlockVertices(m_geometry.get(), {-HALF_WIDTH, -HALF_HEIGHT, 0}, {HALF_WIDTH, HALF_HEIGHT, 0});
}

void CCharBar::Draw(const Vec3& head, const Look& look, std::vector<HGrModel>& models) {
    constexpr f32 minChange = 0.005f;
    if (!m_model) {
        m_geometry.reset(GrDynasetCreate(GrTexturedVertex::FORMAT, 0));
        m_model = GrPlainModel(m_geometry.get(), s_material.get(), GR_LAYER_EFFECTS);
        m_pointer.reset(GrModelClone(s_pointer.get()));
    }
    const f32 fraction = std::clamp(look.fraction, 0.0f, 1.0f);
    // Build the bar again if the change is visible, and in any case when the character has died.
    const bool hasChanged = std::fabs(fraction - m_fraction) >= minChange || (fraction == 0 && m_fraction != 0);
    if (hasChanged || look.isHighlighted != m_isHighlighted)
        Build(fraction, look.isHighlighted);
    const auto addModel = [&](HGrModel model, f32 heightAboveHead, f32 scale) {
        GrModelSetColor(model, look.color);
        FaceCamera(model, head + UP * heightAboveHead, scale);
        models.push_back(model);
    };
    addModel(m_model.get(), 16, look.isHighlighted ? 2.25f : 1);
    if (look.hasPointer)
        addModel(m_pointer.get(), 29 - 2.5f * std::sin(s_pointerAngle), 1.5f);
}

}  // namespace IAgentView
