/*
 * Gives the controls shared helpers for labels, answers, layout requests and the focus border.
 * CtlSendLabel passes alignment, effects and state in the order in which CtlDrawLabel reads them
 * from `words`, so the two must change together. The border uses one material for all controls:
 * CtlDrawFocusArt draws nothing until CtlSetFrameArt has set it, and nothing again after
 * CtlClearFrameArt.
 */
#include "Engine/Controls/CtlMsg.h"

#include "Base/rtl/Array.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"

static HandlePtr<HGrMaterial> s_frameArt;

void CtlDrawLabel(const FrameMsg& msg, const FrameDrawMsg& label, GrColor color) {
    constexpr GrColor grey = 0xFFA0A0A0;
    const u32 alignment = label.words[0].U32(), effects = label.words[1].U32(), state = label.words[2].U32();
    FrameTextParams params;
    params.text = label.text;
    params.count = u32(label.length);
    params.rect = label.rect;
    params.flags = alignment;
    params.effects = effects;
    params.color = state & CTL_LABEL_GREY ? grey : color;
    FrameAddText(msg.frame, params, FrameTextLayer);
}

void CtlSendLabel(const FrameMsg& msg, u32 message, const std::u16string& text, const FrameRect& rect, u32 alignment,
                  u32 effects, u32 state) {
    FrameSendDrawMessage(msg.frame, message, text.c_str(), -1, rect, alignment, effects, state, nullptr, {});
}

f32 CtlTextWidth(HFrame frame, std::u16string_view text, s32 style, u32 effects) {
    // So wide that the rectangle doesn't limit the measured width.
    constexpr FrameRect space{0, 0, 1e6f, 100};
    if (text.empty())
        return 0;
    return FrameMeasureText(frame, text.data(), u32(text.size()), space, FRAME_TEXT_SINGLE_LINE, style, effects).width;
}

void CtlFillRect(HFrame frame, const FrameRect& rect, GrColor color, u32 layer) {
    HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(color, GR_MATERIAL_FLAT, 0));
    FrameAddImageQuad(frame, rect, material.get(), {1, 1}, {0, 0}, layer);
}

intptr_t CtlAnswer(FrameArg resultOrNull, intptr_t value) {
    // Argument b is optional: a sender that only uses the return value leaves it out.
    if (resultOrNull)
        resultOrNull.Ref<intptr_t>() = value;
    return value;
}

void CtlAnswerText(FrameArg array, const std::u16string& text) {
    ASSERT(array);
    array.Ref<TArray<char16_t>>().Clear();
    // The extra element is the terminator, so empty text still gives an array of one element.
    array.Ref<TArray<char16_t>>().AddMany(text.c_str(), text.size() + 1);
}

void CtlUpdateLayout(HFrame frame) {
    if (FrameIsDestroying(frame))
        return;
    FrameInvalidateLayout(frame);
    FrameUpdateSize(frame);
}

void CtlSetFrameArt(HGrTexture texture) {
    constexpr u32 layerFlags = GR_LAYER_CLAMPED | GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
    // A null texture drops the material, just as CtlClearFrameArt does.
    s_frameArt = texture ? GrPlainMaterial(texture, GR_BLEND_BY_ALPHA, layerFlags, GR_MATERIAL_FLAT) : nullptr;
}

void CtlClearFrameArt() { s_frameArt.reset(); }

// Draws a border along the edges of the rectangle. The texture contains a frame whose border is 3 of its 16 texels
// wide. The texture and the rectangle are divided into 3 x 3 parts, of which the middle one isn't drawn.
void CtlDrawFocusArt(HFrame frame, const FrameRect& rect, u32 layer) {
    constexpr f32 border = 3, texels = 16;
    if (!s_frameArt)
        return;
    // A rectangle 100 wide gets columns of 3, 94 and 3 units: the corners keep their size and only
    // the middle is stretched.
    const f32 x[] = {rect.left, rect.left + border, rect.right - border, rect.right};
    // Runs from the top down, against the y axis, so that row 0 is both the top of the rectangle
    // and the start of `edges`. The lower side of a part is therefore y[row + 1].
    const f32 y[] = {rect.top, rect.top - border, rect.bottom + border, rect.bottom};
    constexpr f32 edges[] = {0, border / texels, 1 - border / texels, 1};       // in the texture
    for (u32 row = 0; row < 3; ++row) {
        for (u32 column = 0; column < 3; ++column) {
            if (row == 1 && column == 1)
                continue;
            const FrameRect part{x[column], y[row + 1], x[column + 1], y[row]};
            const FrameSize textureExtent{edges[column + 1] - edges[column], edges[row + 1] - edges[row]};
            FrameAddImageQuad(frame, part, s_frameArt.get(), textureExtent, {edges[column], edges[row]}, layer);
        }
    }
}
