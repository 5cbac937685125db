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

// Turns a model to the camera: its x axis points to the right on the screen, and its y axis points up.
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

// The texture of the bar has strips (see AV_FILE_BAR), each with a margin. Sizes are in pixels.
constexpr f32 TEXTURE_WIDTH = 256, TEXTURE_HEIGHT = 128;
constexpr u32 STRIP_HEIGHT = 32, MARGIN = 2;
constexpr f32 INNER_WIDTH = TEXTURE_WIDTH - 2 * MARGIN, INNER_HEIGHT = STRIP_HEIGHT - 2 * MARGIN;

// A piece of the bar, from `left` to `right` in fractions of the bar's width. It shows the same section of a strip.
struct BarPiece {
    f32 left, right;
    u32 strip;
};

static void WritePiece(const BarPiece& piece, GrTexturedVertex* vertices) {
    const f32 top = f32(piece.strip * STRIP_HEIGHT + MARGIN) / TEXTURE_HEIGHT;
    const f32 bottom = top + INNER_HEIGHT / TEXTURE_HEIGHT;
    for (f32 edge : {piece.left, piece.right}) {
        const f32 x = (2 * edge - 1) * HALF_WIDTH, u = (edge * INNER_WIDTH + MARGIN) / TEXTURE_WIDTH;
        *vertices++ = {{x, HALF_HEIGHT, 0}, {u, top}};
        *vertices++ = {{x, -HALF_HEIGHT, 0}, {u, bottom}};
    }
}

// Creates the bar from four pieces: the left end, the full part, the empty part, and the right end.
void CCharBar::Build(f32 fraction, bool isHighlighted) {
    constexpr f32 maxEndWidth = 4 / INNER_WIDTH;
    constexpr u32 emptyStrip = 2, rightEndStrip = 3;
    m_fraction = fraction;
    m_isHighlighted = isHighlighted;
    const f32 endWidth = std::min(maxEndWidth, fraction / 2);
    const u32 fullStrip = isHighlighted ? 1 : 0;
    // The full part is too short by the width of the right end. In a full bar, the right end looks full, too, and fills
    // the gap. In other bars, the difference is too small to be noticed.
    const f32 fullPartEnd = fraction - endWidth;
    const BarPiece pieces[] = {{0, endWidth, fullStrip},
                               {endWidth, fullPartEnd, fullStrip},
                               {fullPartEnd, 1 - endWidth, emptyStrip},
                               {1 - endWidth, 1, fraction == 1 ? fullStrip : rightEndStrip}};
    constexpr u32 pieceCount = std::size(pieces);
    auto* vertices = static_cast<GrTexturedVertex*>(GrDynasetLockVertices(m_geometry.get(), 4 * pieceCount));
    u16* index = GrDynasetLockIndices(m_geometry.get(), 6 * pieceCount);
    for (u32 piece = 0; piece < pieceCount; ++piece) {
        WritePiece(pieces[piece], vertices + 4 * piece);
        for (u32 corner : {0, 2, 1, 1, 2, 3})
            *index++ = u16(4 * piece + corner);
    }
    GrDynasetUnlockIndices(m_geometry.get());
    GrDynasetUnlockVertices(m_geometry.get(), {-HALF_WIDTH, -HALF_HEIGHT, 0}, {HALF_WIDTH, HALF_HEIGHT, 0});
}

void CCharBar::CreateModels() {
    m_geometry.reset(GrDynasetCreate(GrTexturedVertex::FORMAT, 0));
    m_model = GrPlainModel(m_geometry.get(), s_material.get(), GR_LAYER_EFFECTS);
    m_pointer.reset(GrModelClone(s_pointer.get()));
}

// Adds the bar to `models`. With `look.hasPointer`, also adds an arrow above the bar, which moves up and down.
void CCharBar::Draw(const Vec3& head, const Look& look, std::vector<HGrModel>& models) {
    constexpr f32 minChange = 0.005f;
    constexpr f32 barHeight = 16, highlightedScale = 2.25f;
    constexpr f32 pointerHeight = 29, pointerSwing = 2.5f, pointerScale = 1.5f;

    if (!m_model)
        CreateModels();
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
    addModel(m_model.get(), barHeight, look.isHighlighted ? highlightedScale : 1);
    if (look.hasPointer)
        addModel(m_pointer.get(), pointerHeight - pointerSwing * std::sin(s_pointerAngle), pointerScale);
}

}  // namespace IAgentView
