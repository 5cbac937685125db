#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Log.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"

#include <bit>
#include <cmath>

namespace {

constexpr u32 ALL_LAYERS = ~0u;
constexpr u32 OWN_AREA_LAYERS = 0x1F0;      // 4 to 8
constexpr f32 BLINK_SECONDS = 0.5f;
constexpr f32 OVERLAY_SECONDS = 0.25f;
constexpr f32 OVERLAY_ALPHA = 0.2f;

using FadeList = TList<CFrame, &CFrame::fadeLink>;

struct Content {
    TList<CFrame, &CFrame::buildLink> dirty;
    FadeList fades;
    FadeList faded;                         // to be destroyed at the next tick
    TList<FrameModalOverlay, &FrameModalOverlay::link> overlays;    // still growing darker
    u32 overlayCount = 0;
    HandlePtr<HGrMaterial> overlayMaterial;
    u32 building = 0;                       // layers that take models now
    u32 tick = 0;
    CFrame* caret = nullptr;                // the frame with the focus
    bool caretOn = false;
    f32 caretTime = 0;
};
Content& State() {
    static Content content;
    return content;
}

u32 AlphaByte(f32 alpha) { return u32(std::lround(alpha * 255)); }

// What a frame's models are drawn with: its own opacity and that of its ancestors up to the top-level window.
f32 EffectiveAlpha(const CFrame& frame) {
    f32 alpha = 1;
    for (const CFrame* at = &frame; at; at = at->parent) {
        alpha *= at->alpha;
        if (at->style & FRAME_STYLE_WINDOW)
            break;
    }
    return std::clamp(alpha, 0.0f, 1.0f);
}

void ApplyAlpha(CFrame& frame, f32 alpha) {
    u32 byte = AlphaByte(alpha);
    FrSetFlag(frame, FR_TRANSPARENT, !byte);
    if (!FrAlive(frame))
        return;
    if (frame.flags & FR_CUSTOM_ALPHA) {
        FrSend(frame, FRAME_MSG_ALPHA, &alpha);
        if (!FrAlive(frame))
            return;
    } else {
        for (HGrModel model : frame.models.All())
            GrModelSetAlpha(model, byte);
    }
    std::vector<CFrame*> children;
    for (CFrame& child : frame.children)
        if (!(child.style & FRAME_STYLE_WINDOW))
            children.push_back(&child);
    for (CFrame* child : children)
        if (FrAlive(*child))
            ApplyAlpha(*child, alpha * child->alpha);
}

void ShowCaret(CFrame& frame, bool on) {
    for (HGrModel model : frame.models.Layer(FrameCaretLayer))
        GrModelSetVisible(model, on);
}

void SetCaret(CFrame& frame, bool focus) {
    Content& content = State();
    ShowCaret(frame, focus);
    if (focus) {
        content.caret = &frame;
        content.caretOn = true;
        content.caretTime = 0;
    } else if (content.caret == &frame) {
        content.caret = nullptr;
    }
}

void Blink(f32 seconds) {
    Content& content = State();
    content.caretTime += seconds;
    if (content.caretTime <= BLINK_SECONDS)
        return;
    content.caretTime = 0;
    content.caretOn = !content.caretOn;
    if (content.caret)
        ShowCaret(*content.caret, content.caretOn);
}

void SetOverlayAlpha(FrameModalOverlay& overlay) {
    f32 left = std::max(0.0f, (OVERLAY_SECONDS - overlay.age) / OVERLAY_SECONDS);
    GrModelSetAlpha(overlay.model, AlphaByte(OVERLAY_ALPHA - OVERLAY_ALPHA * left * left));
}

void ReleaseOverlay(CFrame& frame) {
    if (!frame.overlay)
        return;
    if (HGrModel old = std::exchange(frame.overlay->model, nullptr))
        FrReleaseModel(old);
}

// The shadow that a modal window lays over everything below it.
void BuildOverlay(CFrame& frame) {
    ReleaseOverlay(frame);
    FrameModalOverlay& overlay = *frame.overlay;
    overlay.model = FrModelQuad(FrRoot().frameRect, {0, 0}, {1, 1}, State().overlayMaterial.get());
    SetOverlayAlpha(overlay);
}

void CreateOverlay(CFrame& frame) {
    Content& content = State();
    if (!content.overlayCount++) {
        constexpr u32 stageOp = GR_BLEND_BY_ALPHA, textureFlags = 0x12, sortOrder = 10;
        HandlePtr<HGrTexture> black(GrTextureCreateSolidDefault(0xFF000000));
        HGrTexture texture = black.get();
        content.overlayMaterial.reset(
            GrMaterialCreate(1, &texture, &stageOp, &textureFlags, nullptr, nullptr, FrMaterialFlags, sortOrder));
    }
    frame.overlay = std::make_unique<FrameModalOverlay>();
    content.overlays.AddTail(frame.overlay.get());
}

void ReleaseLayers(CFrame& frame, u32 mask) {
    for (mask &= frame.models.Filled(); mask; mask &= mask - 1) {
        u32 layer = u32(std::countr_zero(mask));
        for (HGrModel model : frame.models.Layer(layer))
            FrReleaseModel(model);
        frame.models.Remove(layer);
    }
}

void PlaceModels(CFrame& frame, u32 layers) {
    if (layers & 1 && frame.overlay && frame.overlay->model) {
        FrDrawingTransform(frame, false);
        GrTransIdentity(GR_TRANS_VIEW);     // it lies over the screen, not over the frame
        GrModelCaptureView(frame.overlay->model);
    }
    bool stands = false;                    // the transform, and the areas are mostly the same
    for (bool ownArea : {false, true}) {
        u32 placed = layers & frame.models.Filled() & (ownArea ? OWN_AREA_LAYERS : ~OWN_AREA_LAYERS);
        if (placed && !(stands && frame.ownArea == FrClipArea(frame)))
            FrDrawingTransform(frame, ownArea);
        stands = placed;
        for (; placed; placed &= placed - 1) {
            std::span<const HGrModel> models = frame.models.Layer(u32(std::countr_zero(placed)));
            GrModelsCaptureView(u32(models.size()), models.data());
        }
    }
}

void Build(CFrame& frame) {
    Vec2 corner = frame.clientRect.Corner();
    FrameRect outer{frame.frameRect.left - corner.x, frame.frameRect.bottom - corner.y,
                    frame.frameRect.right - corner.x, frame.frameRect.top - corner.y};
    if (!FrIsVisible(frame) || outer.Width() <= 0 || outer.Height() <= 0) {
        ReleaseLayers(frame, ALL_LAYERS);
        ReleaseOverlay(frame);
        return;
    }
    Content& content = State();
    u32 layers = std::exchange(frame.dirtyLayers, 0) & ((1u << FrameLayers) - 1);
    ReleaseLayers(frame, layers);
    content.building = layers;
    if (layers & 1) {
        if (frame.overlay)
            BuildOverlay(frame);
        FrameDrawPartMsg part{0, 0, outer, 0, 0};
        FrSend(frame, FRAME_MSG_DRAW_PART, &part);
    }
    if (FrAlive(frame)) {
        f32 width = frame.clientRect.Width(), height = frame.clientRect.Height();
        FrameContentMsg msg{layers, width, height, {0, 0, width, height}, outer, 0, 0};
        FrNonclientState(frame, msg.mode, msg.hover);
        FrSend(frame, FRAME_MSG_CONTENT_BUILT, &msg);
    }
    content.building = 0;
    if (!FrAlive(frame))
        return;
    PlaceModels(frame, layers);
    if (frame.dirtyLayers)
        LogPrintf(LOG_PERF, "Frame: Cyclical model invalidation detected (layers:%u)", frame.dirtyLayers);
}

// A frame that marks itself while it is built gets one more turn in the same tick, and the next one later.
void BuildAll() {
    constexpr u32 mostBuilds = 2;
    Content& content = State();
    TList<CFrame, &CFrame::buildLink> later;
    ++content.tick;
    while (CFrame* frame = content.dirty.Head()) {
        frame->buildLink.Unlink();
        if (std::exchange(frame->buildTick, content.tick) != content.tick)
            frame->builds = 0;
        if (frame->builds++ < mostBuilds)
            Build(*frame);
        else
            later.AddTail(frame);
    }
    content.dirty = std::move(later);
}

void FinishFade(CFrame& frame) {
    if (frame.fade.flags & FRAME_FADE_DESTROY)
        State().faded.AddTail(&frame);
    else
        frame.fadeLink.Unlink();
    if (frame.fade.flags & FRAME_FADE_FOCUS)
        FrameSetFocus(frame.id);
}

void StepFade(CFrame& frame, f32 seconds) {
    auto& fade = frame.fade;
    fade.elapsed += seconds;
    frame.alpha = fade.duration > 0
                      ? fade.start + std::min(fade.elapsed / fade.duration, 1.0f) * (fade.end - fade.start)
                      : fade.end;
    bool finished = fade.elapsed >= fade.duration;
    ApplyAlpha(frame, EffectiveAlpha(frame));
    if (finished && FrAlive(frame) && frame.fadeLink.IsLinked())
        FinishFade(frame);
}

// Frames that begin to fade meanwhile have joined the list again and wait for the next time.
void StepFades(f32 seconds) {
    FadeList waiting(std::move(State().fades));
    while (CFrame* frame = waiting.Head()) {
        State().fades.AddTail(frame);
        StepFade(*frame, seconds);
    }
}

void DestroyFaded() {
    while (CFrame* frame = State().faded.Head()) {
        frame->fadeLink.Unlink();
        FrDestroy(*frame);
    }
}

void AgeOverlays(f32 seconds) {
    for (FrameModalOverlay& overlay : State().overlays) {
        overlay.age += seconds;
        if (overlay.model)
            SetOverlayAlpha(overlay);
        if (overlay.age >= OVERLAY_SECONDS)
            overlay.link.Unlink();
    }
}

// How far a fade is that has reached this opacity.
f32 FadeElapsed(const CFrame& frame) {
    const auto& fade = frame.fade;
    if (fade.duration <= 0 || fade.start == fade.end)
        return fade.duration;
    return fade.duration * (frame.alpha - fade.start) / (fade.end - fade.start);
}

void InvalidateTree(CFrame& frame) {
    FrContentInvalidate(frame, ALL_LAYERS);
    for (CFrame& child : frame.children)
        InvalidateTree(child);
}

void AddOne(HFrame frame, HGrModel model, u32 layer, HGrModel* out) {
    if (out)
        *out = HandleDuplicate(model);
    FrContentAdd(FrGet(frame), 1, &model, layer);
}

FrameRect Snap(const FrameRect& rect) {
    return {FrameSnapToPixel(rect.left), FrameSnapToPixel(rect.bottom), FrameSnapToPixel(rect.right),
            FrameSnapToPixel(rect.top)};
}

void CheckTexture(const char16_t* name, const ImgSize& size) {
    ASSERT(name && std::has_single_bit(size.width) && std::has_single_bit(size.height) && size.width >= size.height);
}

}  // namespace

void FrameLayerModels::Grow(u32 layer, s32 by) {
    for (u32 i = layer; i < FrameLayers; ++i)
        m_ends[i] = u16(m_ends[i] + by);
}

void FrameLayerModels::Add(u32 layer, u32 count, const HGrModel* models) {
    ASSERT(m_models.size() + count <= 0xFFFF);
    m_models.insert(m_models.begin() + m_ends[layer], models, models + count);
    Grow(layer, s32(count));
    m_filled |= 1u << layer;
}

void FrameLayerModels::Remove(u32 layer) {
    u32 end = m_ends[layer], count = u32(Layer(layer).size());
    m_models.erase(m_models.begin() + (end - count), m_models.begin() + end);
    Grow(layer, -s32(count));
    m_filled &= ~(1u << layer);
}

void FrContentCreated(CFrame& frame) {
    if (frame.style & FRAME_STYLE_MODAL)
        CreateOverlay(frame);
    FrContentInvalidate(frame, ALL_LAYERS);
}

void FrContentDestroyed(CFrame& frame) {
    Content& content = State();
    ReleaseLayers(frame, ALL_LAYERS);
    if (frame.overlay) {
        ReleaseOverlay(frame);
        frame.overlay.reset();
        if (!--content.overlayCount)
            content.overlayMaterial.reset();
    }
    if (content.caret == &frame)
        content.caret = nullptr;
    frame.fadeLink.Unlink();
    frame.buildLink.Unlink();
}

void FrContentFlagsChanged(CFrame& frame, u32 changed) {
    if (changed & FR_FOCUS)
        SetCaret(frame, frame.flags & FR_FOCUS);
    u32 before = (frame.flags ^ changed) & FR_HIDE_MASK;
    if (!before != !(frame.flags & FR_HIDE_MASK))
        InvalidateTree(frame);
}

void FrContentPlaced(CFrame& frame, bool resized) {
    if (resized)
        FrContentInvalidate(frame, ALL_LAYERS);
    else
        PlaceModels(frame, ALL_LAYERS);
}

void FrContentInvalidate(CFrame& frame, u32 mask) {
    if (!FrAlive(frame))
        return;
    frame.dirtyLayers |= mask;
    State().dirty.AddTail(&frame);
}

void FrContentTick(f32 seconds) {
    BuildAll();
    DestroyFaded();
    Blink(seconds);
    StepFades(seconds);
    AgeOverlays(seconds);
}

void FrContentAdd(CFrame& frame, u32 count, const HGrModel* models, u32 layer) {
    Content& content = State();
    ASSERT(count && models && layer < FrameLayers && content.building & 1u << layer);
    frame.models.Add(layer, count, models);
    f32 alpha = frame.flags & FR_CUSTOM_ALPHA ? 1 : EffectiveAlpha(frame);
    bool hidden = layer == FrameCaretLayer && !(content.caret == &frame && content.caretOn);
    for (u32 i = 0; i < count; ++i) {
        if (alpha < 1)
            GrModelSetAlpha(models[i], AlphaByte(alpha));
        if (hidden)
            GrModelSetVisible(models[i], false);
    }
    FrDrawListInvalidate();
}

void FrameInvalidate(HFrame frame) { FrContentInvalidate(FrGet(frame), ALL_LAYERS); }

void FrameInvalidateLayers(HFrame frame, u32 mask) {
    ASSERT(mask);
    FrContentInvalidate(FrGet(frame), mask);
}

void FrameAddModels(HFrame frame, u32 count, const HGrModel* models, u32 layer) {
    ASSERT(count && models);
    std::vector<HGrModel> own(models, models + count);
    for (HGrModel& model : own)
        model = HandleDuplicate(model);
    FrContentAdd(FrGet(frame), count, own.data(), layer);
}

void FrameAddImageQuad(HFrame frame, const FrameRect& rect, HGrMaterial material, FrameSize extent, Vec2 origin,
                       u32 layer, HGrModel* model) {
    Vec2 end{origin.x + extent.width, origin.y + extent.height};
    AddOne(frame, FrModelQuad(Snap(rect), origin, end, material), layer, model);
}

void FrameAddImageListQuad(HFrame frame, const FrameRect& rect, HFrameImageList list, u32 cell, u32 layer,
                           HGrModel* model) {
    FrameSize extent;
    Vec2 origin;
    HandlePtr<HGrMaterial> material(FrameImageListGetCell(list, cell, extent, origin));
    FrameAddImageQuad(frame, rect, material.get(), extent, origin, layer, model);
}

void FrameAddOutline(HFrame frame, const FrameRect& rect, GrColor color, u32 pattern, u32 layer, HGrModel* model) {
    AddOne(frame, FrModelOutline(Snap(rect), color, pattern), layer, model);
}

void FrameAddTextureQuad(HFrame frame, const FrameRect& rect, const char16_t* name, const ImgSize& size, Vec2 origin,
                         FrameSize extent, u32 stageOp, u32 textureFlags, u32 layer, HGrModel* model) {
    CheckTexture(name, size);
    if (model)
        *model = nullptr;
    if (rect.right > rect.left && rect.top > rect.bottom)
        AddOne(frame, FrModelTexture(Snap(rect), name, size, origin, extent, stageOp, textureFlags), layer, model);
}

void FrameAddNineSliceEx(HFrame frame, const FrameRect& rect, const FrameRect& borders, const char16_t* name,
                         const ImgSize& size, u32 stageOp, u32 textureFlags, u32 layer, HGrModel* model) {
    CheckTexture(name, size);
    AddOne(frame, FrModelNineSlice(Snap(rect), borders, name, size, stageOp, textureFlags), layer, model);
}

void FrameAddNineSlice(HFrame frame, const FrameRect& rect, const char16_t* name, const ImgSize& size, u32 stageOp,
                       u32 textureFlags, u32 layer, HGrModel* model) {
    f32 x = f32(size.width / 3), y = f32(size.height / 3);
    FrameAddNineSliceEx(frame, rect, {x, y, x, y}, name, size, stageOp, textureFlags, layer, model);
}

void FrameFreeTextureCache() { FrModelFreeTextures(); }

void FrameRotateContent(HFrame frame, bool on) { FrSetFlag(FrGet(frame), FR_TURNED, on); }

void FrameDrawPart(HFrame frame, s32 part, s32 state, const FrameRect& rect, s32 layer, s32 flag) {
    FrameDrawPartMsg msg{part, state, rect, layer, flag};
    FrSend(FrGet(frame), FRAME_MSG_DRAW_PART, &msg);
}

intptr_t FrameSendDrawMessage(HFrame frame, u32 message, const char16_t* text, s32 length, const FrameRect& rect,
                              FrameArg word0, FrameArg word1, FrameArg word2, void* data, FrameArg extra) {
    ASSERT(text);
    FrameDrawMsg msg{text, length, rect, {word0, word1, word2}, data, extra};
    return FrameSendMessage(frame, message, &msg);
}

void FrameSetAlpha(HFrame id, f32 alpha) {
    ASSERT(alpha >= 0 && alpha <= 1);
    CFrame& frame = FrGet(id);
    if (frame.alpha == alpha)
        return;
    frame.alpha = alpha;
    if (frame.fadeLink.IsLinked())
        frame.fade.elapsed = FadeElapsed(frame);
    ApplyAlpha(frame, EffectiveAlpha(frame));
}

f32 FrameGetAlpha(HFrame frame) { return FrGet(frame).alpha; }

void FrameAnimateAlpha(HFrame id, u32 flags, f32 start, f32 end, f32 seconds) {
    ASSERT(start >= 0 && start <= 1 && end >= 0 && end <= 1 && seconds >= 0);
    CFrame& frame = FrGet(id);
    frame.fade = {seconds, 0, start, end, flags};
    if (flags & FRAME_FADE_FROM_START) {
        frame.alpha = start;
        ApplyAlpha(frame, EffectiveAlpha(frame));
        if (!FrAlive(frame))
            return;
    }
    frame.fade.elapsed = FadeElapsed(frame);
    State().fades.AddTail(&frame);
}

void FrameEndAnimations() {
    StepFades(std::numeric_limits<f32>::infinity());
    DestroyFaded();
}

void FrameSetCustomAlpha(HFrame id, bool on) {
    FrSetFlag(FrGet(id), FR_CUSTOM_ALPHA, on);
}

f32 FrameApplyAlpha(HFrame id) {
    const CFrame& frame = FrGet(id);
    f32 alpha = EffectiveAlpha(frame);
    for (HGrModel model : frame.models.All())
        GrModelSetAlpha(model, AlphaByte(alpha));
    return alpha;
}
