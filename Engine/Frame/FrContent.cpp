/*
 * Gives frames their visible content: models sorted into layers, their opacity, the blinking caret
 * and the darkening behind modal windows. FrContentInvalidate marks layers and queues the frame,
 * and the next FrContentUpdate replaces the models on them. For that it sends messages to the
 * frame's procedures, which add models through functions that end in FrContentAddModels; this
 * accepts them just for the layers being built. Such messages can destroy frames, so the build and
 * fade code checks FrIsAlive before it goes on with one. Lists, timers and the shared overlay
 * material live in one static Content.
 */
#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Log.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"

#include <bit>
#include <cmath>

namespace {

constexpr u32 ALL_LAYERS = ~0u;    // bit n: layer n
constexpr u32 BACKGROUND_LAYER = 0x1;       // with FRAME_MSG_DRAW_PART and the overlay
// FrCache.cpp draws the same layers with the inner clip. The two masks must agree, or models get
// the transform for one clip area and the viewport for the other.
constexpr u32 INNER_CLIP_LAYERS = 0x1F0;    // 4 to 8
constexpr f32 BLINK_SECONDS = 0.5f;
constexpr f32 OVERLAY_SECONDS = 0.25f;
constexpr f32 OVERLAY_ALPHA = 0.2f;

using FadeList = TList<CFrame, &CFrame::fadeLink>;

// Both fade lists use the same link in the frame, as does the local list in UpdateFades. So a
// frame is in at most one of them, and AddTail moves it from one to another.
struct Content {
    TList<CFrame, &CFrame::buildLink> framesToBuild;
    FadeList fadingFrames;
    FadeList framesToDestroy;               // their fade has ended; destroyed in the next update
    TList<FrameModalOverlay, &FrameModalOverlay::link> darkeningOverlays;
    u32 overlayCount = 0;
    HandlePtr<HGrMaterial> overlayMaterial;
    u32 layersBeingBuilt = 0;               // models may only be added to these layers
    u32 buildPass = 0;
    CFrame* caretFrame = nullptr;           // the frame with the focus
    bool isCaretVisible = false;
    f32 caretSeconds = 0;
};
Content& State() {
    static Content content;
    return content;
}

// Rounds to the nearest step: 0.2 becomes 51. An opacity below about 0.002 becomes 0, which
// ApplyAlpha treats as transparent.
u32 AlphaByte(f32 alpha) { return u32(std::lround(alpha * 255)); }

// Returns the opacity of the frame's models: its own, multiplied by that of each ancestor up to the top-level window.
f32 GetEffectiveAlpha(const CFrame& frame) {
    f32 alpha = 1;
    for (const CFrame* ancestor = &frame; ancestor; ancestor = ancestor->parent) {
        // The window's own opacity still counts, because the loop ends after multiplying. A frame
        // at 0.5 in a window at 0.5 gets 0.25, whatever lies above that window.
        alpha *= ancestor->alpha;
        if (ancestor->style & FRAME_STYLE_WINDOW)
            break;
    }
    return std::clamp(alpha, 0.0f, 1.0f);
}

// Applies the opacity to the frame's models and to its children. Windows inside the frame have an opacity of their own.
void ApplyAlpha(CFrame& frame, f32 alpha) {
    // `alpha` already contains the opacity of the ancestors, so each child just multiplies its
    // own. The frame may be gone after the flag has changed or the message was sent, hence the
    // checks.
    u32 alphaByte = AlphaByte(alpha);
    FrSetFlag(frame, FR_TRANSPARENT, !alphaByte);
    if (!FrIsAlive(frame))
        return;
    // Such a frame gets the value in a message and its models are left to its procedure, which can
    // call FrameApplyAlpha.
    if (frame.flags & FR_CUSTOM_ALPHA) {
        FrSend(frame, FRAME_MSG_ALPHA, &alpha);
        if (!FrIsAlive(frame))
            return;
    } else {
        for (HGrModel model : frame.models.All())
            GrModelSetAlpha(model, alphaByte);
    }
    std::vector<CFrame*> children;          // messages may change the frame's list
    for (CFrame& child : frame.children)
        if (!(child.style & FRAME_STYLE_WINDOW))
            children.push_back(&child);
    // A message to one child may destroy a sibling that is still in the copied list.
    for (CFrame* child : children)
        if (FrIsAlive(*child))
            ApplyAlpha(*child, alpha * child->alpha);
}

void ShowCaret(CFrame& frame, bool isVisible) {
    for (HGrModel model : frame.models.Layer(FrameCaretLayer))
        GrModelSetVisible(model, isVisible);
}

void SetCaret(CFrame& frame, bool hasFocus) {
    Content& content = State();
    ShowCaret(frame, hasFocus);
    if (hasFocus) {
        content.caretFrame = &frame;
        content.isCaretVisible = true;
        content.caretSeconds = 0;
    } else if (content.caretFrame == &frame) {
        // Cleared only by its holder: if a new frame gets the focus before the old one loses it,
        // the caret stays with the new one.
        content.caretFrame = nullptr;
    }
}

void UpdateCaret(f32 seconds) {
    Content& content = State();
    content.caretSeconds += seconds;
    if (content.caretSeconds <= BLINK_SECONDS)
        return;
    // Leftover time is dropped, so a long update switches the caret once and doesn't hasten the
    // next switch.
    content.caretSeconds = 0;
    content.isCaretVisible = !content.isCaretVisible;
    if (content.caretFrame)
        ShowCaret(*content.caretFrame, content.isCaretVisible);
}

// The overlay darkens quickly at first, then more slowly.
void SetOverlayAlpha(FrameModalOverlay& overlay) {
    // At age 0 the opacity is 0. At 0.125 s half the time remains, which gives 0.2 - 0.2 * 0.25 =
    // 0.15, and from 0.25 s on it is 0.2. Without the max, the square would make older overlays
    // lighter again.
    f32 remaining = std::max(0.0f, (OVERLAY_SECONDS - overlay.age) / OVERLAY_SECONDS);
    GrModelSetAlpha(overlay.model, AlphaByte(OVERLAY_ALPHA - OVERLAY_ALPHA * remaining * remaining));
}

// Keeps the overlay object and its age, so a rebuilt model goes on from the same darkness.
void ReleaseOverlay(CFrame& frame) {
    if (!frame.overlay)
        return;
    if (HGrModel model = std::exchange(frame.overlay->model, nullptr))
        FrReleaseModel(model);
}

// Builds the overlay with which a modal window darkens everything below it.
void BuildOverlay(CFrame& frame) {
    ReleaseOverlay(frame);
    FrameModalOverlay& overlay = *frame.overlay;
    overlay.model = FrModelCreateQuad(FrRoot().frameRect, {0, 0}, {1, 1}, State().overlayMaterial.get());
    // Needed even when the darkening is over, because UpdateOverlays no longer visits the overlay
    // then and wouldn't correct the opacity of a new model.
    SetOverlayAlpha(overlay);
}

// The first overlay creates the material that the others share, and FrContentOnDestroyed frees it
// with the last one. The model follows when the frame's background is built.
void CreateOverlay(CFrame& frame) {
    Content& content = State();
    ++content.overlayCount;
    if (content.overlayCount == 1) {
        constexpr u32 stageOp = GR_BLEND_BY_ALPHA, sortOrder = 10;
        constexpr u32 layerFlags = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
        HandlePtr<HGrTexture> black(GrTextureCreateSolidDefault(0xFF000000));
        HGrTexture texture = black.get();
        content.overlayMaterial.reset(
            GrMaterialCreate(1, &texture, &stageOp, &layerFlags, nullptr, nullptr, FrMaterialFlags, sortOrder));
    }
    frame.overlay = std::make_unique<FrameModalOverlay>();
    content.darkeningOverlays.AddTail(frame.overlay.get());
}

void ReleaseLayers(CFrame& frame, u32 mask) {
    for (mask &= frame.models.FilledLayers(); mask; mask &= mask - 1) {    // for each set bit
        u32 layer = u32(std::countr_zero(mask));
        // Has to come before Remove, which drops the handles from the list without closing them.
        // FrReleaseModel also discards the draw commands that use the model, or delays the closing
        // while they run.
        for (HGrModel model : frame.models.Layer(layer))
            FrReleaseModel(model);
        frame.models.Remove(layer);
    }
}

// The second argument of FrSetDrawingTransform
constexpr bool OUTER_CLIP = false, INNER_CLIP = true;

void UpdateOverlayTransform(CFrame& frame) {
    if (!frame.overlay || !frame.overlay->model)
        return;
    FrSetDrawingTransform(frame, OUTER_CLIP);
    GrTransIdentity(GR_TRANS_VIEW);         // the overlay covers the screen, not the frame
    GrModelCaptureView(frame.overlay->model);
}

// Sets the transform of the models on these layers, which depends on the frame's position and on the area that clips
// them.
void UpdateModelTransforms(CFrame& frame, u32 layers) {
    if (layers & BACKGROUND_LAYER)
        UpdateOverlayTransform(frame);
    const auto captureView = [&frame](u32 layerMask) {
        for (; layerMask; layerMask &= layerMask - 1) {     // for each set bit
            std::span<const HGrModel> models = frame.models.Layer(u32(std::countr_zero(layerMask)));
            GrModelsCaptureView(u32(models.size()), models.data());
        }
    };
    // The overlay step may have left an identity view behind, so the first group below has to set
    // the frame's transform again.
    const u32 filledLayers = layers & frame.models.FilledLayers();
    const u32 innerLayers = filledLayers & INNER_CLIP_LAYERS, outerLayers = filledLayers & ~INNER_CLIP_LAYERS;
    if (outerLayers) {
        FrSetDrawingTransform(frame, OUTER_CLIP);
        captureView(outerLayers);
    }
    if (innerLayers) {
        // In most frames, the inner and the outer clip are the same, so the transform is already set.
        if (!outerLayers || frame.innerClip != FrGetOuterClip(frame))
            FrSetDrawingTransform(frame, INNER_CLIP);
        captureView(innerLayers);
    }
}

// Lets the frame's procedures add models to these layers: first the background, then the content.
void SendDrawMessages(CFrame& frame, u32 layers, const FrameRect& localFrameRect) {
    if (layers & BACKGROUND_LAYER) {
        if (frame.overlay)
            BuildOverlay(frame);
        FrameDrawPartMsg part{0, 0, localFrameRect, 0, 0};
        FrSend(frame, FRAME_MSG_DRAW_PART, &part);
    }
    if (!FrIsAlive(frame))
        return;
    const f32 width = frame.clientRect.Width(), height = frame.clientRect.Height();
    FrameContentMsg msg{layers, width, height, {0, 0, width, height}, localFrameRect, 0, 0};
    FrNonclientGetState(frame, msg.mode, msg.hover);
    FrSend(frame, FRAME_MSG_CONTENT_BUILT, &msg);
}

// Replaces the models of the frame's invalidated layers: the frame's procedures add new ones. A frame that isn't
// visible only loses its models.
void BuildFrame(CFrame& frame) {
    const Vec2 corner = frame.clientRect.Corner();
    // Relative to the corner of the client area, where content has its origin. If the frame begins
    // at 100 and its client area at 104, left is -4, so the border lies at negative coordinates.
    const FrameRect localFrameRect{frame.frameRect.left - corner.x, frame.frameRect.bottom - corner.y,
                                   frame.frameRect.right - corner.x, frame.frameRect.top - corner.y};
    const bool isEmpty = localFrameRect.Width() <= 0 || localFrameRect.Height() <= 0;
    // Since the models of all layers go, a frame that appears or gets a size needs all of them
    // rebuilt. FrContentOnFlagsChanged and FrContentOnPlaced invalidate it accordingly.
    if (isEmpty || !FrIsVisible(frame)) {
        ReleaseLayers(frame, ALL_LAYERS);
        ReleaseOverlay(frame);
        return;
    }
    Content& content = State();
    constexpr u32 existingLayers = (1u << FrameLayers) - 1;
    const u32 layers = frame.dirtyLayers & existingLayers;
    // Cleared before the messages, so that bits found afterwards come from an invalidation during
    // the build. FrContentInvalidate has then queued the frame again, and clearing them later
    // would lose that request.
    frame.dirtyLayers = 0;
    ReleaseLayers(frame, layers);
    content.layersBeingBuilt = layers;
    SendDrawMessages(frame, layers, localFrameRect);
    content.layersBeingBuilt = 0;
    if (!FrIsAlive(frame))
        return;
    // Comes after the messages, because the transform is captured in the models that they have
    // added.
    UpdateModelTransforms(frame, layers);
    if (frame.dirtyLayers)                  // a procedure has invalidated the frame while it was built
        LogPrintf(LOG_PERF, "Frame: Cyclical model invalidation detected (layers:%u)", frame.dirtyLayers);
}

// Builds all invalidated frames. One that keeps invalidating itself is built twice, then waits for the next pass.
void BuildInvalidatedFrames() {
    constexpr u32 maxBuilds = 2;
    Content& content = State();
    TList<CFrame, &CFrame::buildLink> nextPass;
    ++content.buildPass;
    while (CFrame* frame = content.framesToBuild.Head()) {
        // Unlinked before the build, so that an invalidation during the build can queue the frame
        // again.
        frame->buildLink.Unlink();
        if (frame->buildPass != content.buildPass) {
            frame->buildPass = content.buildPass;
            frame->buildCount = 0;
        }
        // Counts 0 and 1 lead to a build; the third time in one pass, the frame moves to nextPass.
        // Otherwise two frames that invalidate each other would keep this loop running forever.
        if (frame->buildCount++ < maxBuilds)
            BuildFrame(*frame);
        else
            nextPass.AddTail(frame);
    }
    content.framesToBuild = std::move(nextPass);
}

// Adding the frame to framesToDestroy also takes it off the fading list, because both use
// fadeLink. It isn't destroyed here, since UpdateFade and its callers are still working with it.
void FinishFade(CFrame& frame) {
    if (frame.fade.flags & FRAME_FADE_DESTROY)
        State().framesToDestroy.AddTail(&frame);
    else
        frame.fadeLink.Unlink();
    if (frame.fade.flags & FRAME_FADE_FOCUS)
        FrameSetFocus(frame.id);
}

void UpdateFade(CFrame& frame, f32 seconds) {
    auto& fade = frame.fade;
    fade.elapsed += seconds;
    // Without a duration, the fade jumps to its end and nothing is divided by 0. A fade from 1 to
    // 0 over 2 s has a progress of 0.25 after 0.5 s, which gives 0.75.
    frame.alpha = fade.end;
    if (fade.duration > 0) {
        const f32 progress = std::min(fade.elapsed / fade.duration, 1.0f);
        frame.alpha = fade.start + progress * (fade.end - fade.start);
    }
    bool finished = fade.elapsed >= fade.duration;
    ApplyAlpha(frame, GetEffectiveAlpha(frame));
    // Messages sent by ApplyAlpha may have destroyed the frame, which also unlinks it.
    if (finished && FrIsAlive(frame) && frame.fadeLink.IsLinked())
        FinishFade(frame);
}

// Updates all frames that are fading. Those that start to fade during this update are only updated next time.
void UpdateFades(f32 seconds) {
    FadeList framesToUpdate(std::move(State().fadingFrames));
    while (CFrame* frame = framesToUpdate.Head()) {
        // Relinked before the update, because UpdateFade finishes a fade only if the frame is
        // linked, and may then move it on to framesToDestroy.
        State().fadingFrames.AddTail(frame);
        UpdateFade(*frame, seconds);
    }
}

void DestroyFadedFrames() {
    // Starts from the head each time, because destroying one frame may take others off the list.
    while (CFrame* frame = State().framesToDestroy.Head()) {
        frame->fadeLink.Unlink();
        FrDestroy(*frame);
    }
}

void UpdateOverlays(f32 seconds) {
    for (FrameModalOverlay& overlay : State().darkeningOverlays) {
        overlay.age += seconds;
        if (overlay.model)
            SetOverlayAlpha(overlay);
        // Comes after the opacity was set, so the model ends up at the full 0.2 before updates
        // stop.
        if (overlay.age >= OVERLAY_SECONDS)
            overlay.link.Unlink();
    }
}

// Returns how many seconds the fade takes to reach the frame's current opacity.
f32 GetSecondsToOpacity(const CFrame& frame) {
    // The inverse of the formula in UpdateFade: from 0 to 1 in 2 s, an opacity of 0.25 gives 0.5
    // s. An opacity short of the start gives a negative time, so the fade takes longer at the same
    // speed. One beyond the end gives more than the duration, so the next update finishes the
    // fade. Equal start and end count as finished, which avoids a division by 0.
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

void AddModel(HFrame frame, HGrModel model, u32 layer, HGrModel* newHandle) {
    // The frame takes over `model`, so a caller that wants to keep it gets a handle of its own.
    if (newHandle)
        *newHandle = HandleDuplicate(model);
    FrContentAddModels(FrGet(frame), 1, &model, layer);
}

FrameRect SnapToPixels(const FrameRect& rect) {
    return {FrameSnapToPixel(rect.left), FrameSnapToPixel(rect.bottom), FrameSnapToPixel(rect.right),
            FrameSnapToPixel(rect.top)};
}

void CheckTexture(const char16_t* name, const ImgSize& size) {
    // Zero isn't a power of two, so empty sizes fail as well. 256 x 128 passes, 128 x 256 doesn't.
    ASSERT(name && std::has_single_bit(size.width) && std::has_single_bit(size.height) && size.width >= size.height);
}

}  // namespace

// The models of all layers lie in one vector, ordered by layer, and m_ends[n] is the index after
// the last one on layer n. With 2, 0 and 3 models the ends are 2, 2, 5. Adding one to layer 1
// inserts it at index 2 and makes them 2, 3, 6. Remove passes a negative count.
void FrameLayerModels::ShiftEnds(u32 layer, s32 count) {
    for (u32 i = layer; i < FrameLayers; ++i)
        m_ends[i] = u16(m_ends[i] + count);
}

void FrameLayerModels::Add(u32 layer, u32 count, const HGrModel* models) {
    // The ends are stored in 16 bits.
    ASSERT(m_models.size() + count <= 0xFFFF);
    m_models.insert(m_models.begin() + m_ends[layer], models, models + count);
    ShiftEnds(layer, s32(count));
    m_filledLayers |= 1u << layer;
}

void FrameLayerModels::Remove(u32 layer) {
    u32 end = m_ends[layer], count = u32(Layer(layer).size());
    m_models.erase(m_models.begin() + (end - count), m_models.begin() + end);
    ShiftEnds(layer, -s32(count));
    m_filledLayers &= ~(1u << layer);
}

void FrContentOnCreated(CFrame& frame) {
    if (frame.style & FRAME_STYLE_MODAL)
        CreateOverlay(frame);
    FrContentInvalidate(frame, ALL_LAYERS);
}

void FrContentOnDestroyed(CFrame& frame) {
    Content& content = State();
    ReleaseLayers(frame, ALL_LAYERS);
    if (frame.overlay) {
        ReleaseOverlay(frame);
        frame.overlay.reset();
        if (!--content.overlayCount)
            content.overlayMaterial.reset();
    }
    if (content.caretFrame == &frame)
        content.caretFrame = nullptr;
    // The lists link the frames themselves, so a destroyed frame must leave them, or a later
    // update would still reach it.
    frame.fadeLink.Unlink();
    frame.buildLink.Unlink();
}

void FrContentOnFlagsChanged(CFrame& frame, u32 changed) {
    if (changed & FR_FOCUS)
        SetCaret(frame, frame.flags & FR_FOCUS);
    // `flags` already has the new values, and the xor restores the old ones. Going from one hide
    // bit to another keeps the frame hidden and needs no rebuild.
    const bool wasHidden = (frame.flags ^ changed) & FR_HIDE_MASK, isHidden = frame.flags & FR_HIDE_MASK;
    if (wasHidden != isHidden)
        InvalidateTree(frame);
}

void FrContentOnPlaced(CFrame& frame, bool resized) {
    // A move leaves the shape of the models unchanged, so capturing the new transform is enough.
    if (resized)
        FrContentInvalidate(frame, ALL_LAYERS);
    else
        UpdateModelTransforms(frame, ALL_LAYERS);
}

void FrContentInvalidate(CFrame& frame, u32 mask) {
    // A destroyed frame has already left the lists, and queuing it would put it back into one.
    if (!FrIsAlive(frame))
        return;
    frame.dirtyLayers |= mask;
    State().framesToBuild.AddTail(&frame);
}

void FrContentUpdate(f32 seconds) {
    // Frames that the later steps invalidate wait for the next update.
    BuildInvalidatedFrames();
    DestroyFadedFrames();
    UpdateCaret(seconds);
    UpdateFades(seconds);
    UpdateOverlays(seconds);
}

// Takes over the handles, which are released together with their layer.
void FrContentAddModels(CFrame& frame, u32 count, const HGrModel* models, u32 layer) {
    Content& content = State();
    ASSERT(count && models && layer < FrameLayers && content.layersBeingBuilt & 1u << layer);
    frame.models.Add(layer, count, models);
    // The procedure of a frame with custom alpha sets the opacity, so 1 leaves its new models
    // alone.
    f32 alpha = frame.flags & FR_CUSTOM_ALPHA ? 1 : GetEffectiveAlpha(frame);
    // A caret that is built in the dark half of the blink, or in a frame without the focus, stays
    // hidden until ShowCaret turns it on.
    bool isHidden = layer == FrameCaretLayer && !(content.caretFrame == &frame && content.isCaretVisible);
    for (u32 i = 0; i < count; ++i) {
        if (alpha < 1)
            GrModelSetAlpha(models[i], AlphaByte(alpha));
        if (isHidden)
            GrModelSetVisible(models[i], false);
    }
    FrDrawListInvalidate();
}

void FrameInvalidate(HFrame frame) { FrContentInvalidate(FrGet(frame), ALL_LAYERS); }

void FrameInvalidateLayers(HFrame frame, u32 mask) {
    ASSERT(mask);
    FrContentInvalidate(FrGet(frame), mask);
}

// Unlike FrContentAddModels, this gives duplicates to the frame, and the caller keeps its own
// handles.
void FrameAddModels(HFrame frame, u32 count, const HGrModel* models, u32 layer) {
    ASSERT(count && models);
    std::vector<HGrModel> handles(models, models + count);
    for (HGrModel& model : handles)
        model = HandleDuplicate(model);
    FrContentAddModels(FrGet(frame), count, handles.data(), layer);
}

void FrameAddImageQuad(HFrame frame, const FrameRect& rect, HGrMaterial material, FrameSize extent, Vec2 origin,
                       u32 layer, HGrModel* model) {
    Vec2 end{origin.x + extent.width, origin.y + extent.height};
    AddModel(frame, FrModelCreateQuad(SnapToPixels(rect), origin, end, material), layer, model);
}

void FrameAddImageListQuad(HFrame frame, const FrameRect& rect, HFrameImageList list, u32 cell, u32 layer,
                           HGrModel* model) {
    FrameSize extent;
    Vec2 origin;
    HandlePtr<HGrMaterial> material(FrameImageListGetCell(list, cell, extent, origin));
    FrameAddImageQuad(frame, rect, material.get(), extent, origin, layer, model);
}

void FrameAddOutline(HFrame frame, const FrameRect& rect, GrColor color, u32 pattern, u32 layer, HGrModel* model) {
    AddModel(frame, FrModelCreateOutline(SnapToPixels(rect), color, pattern), layer, model);
}

void FrameAddTextureQuad(HFrame frame, const FrameRect& rect, const char16_t* name, const ImgSize& size, Vec2 origin,
                         FrameSize extent, u32 stageOp, u32 textureFlags, u32 layer, HGrModel* model) {
    CheckTexture(name, size);
    // Set first, because an empty rectangle adds no model and the caller then gets null.
    if (model)
        *model = nullptr;
    if (rect.right > rect.left && rect.top > rect.bottom)
        AddModel(frame,
                 FrModelCreateTextureQuad(SnapToPixels(rect), name, size, origin, extent, stageOp, textureFlags),
                 layer, model);
}

void FrameAddNineSliceEx(HFrame frame, const FrameRect& rect, const FrameRect& borders, const char16_t* name,
                         const ImgSize& size, u32 stageOp, u32 textureFlags, u32 layer, HGrModel* model) {
    CheckTexture(name, size);
    AddModel(frame, FrModelCreateNineSlice(SnapToPixels(rect), borders, name, size, stageOp, textureFlags), layer,
             model);
}

void FrameAddNineSlice(HFrame frame, const FrameRect& rect, const char16_t* name, const ImgSize& size, u32 stageOp,
                       u32 textureFlags, u32 layer, HGrModel* model) {
    // The borders take a third of the texture, rounded down by the integer division: a width of 64
    // gives 21.
    f32 width = f32(size.width / 3), height = f32(size.height / 3);
    FrameAddNineSliceEx(frame, rect, {width, height, width, height}, name, size, stageOp, textureFlags, layer, model);
}

void FrameFreeTextureCache() { FrModelFreeTextures(); }

void FrameRotateContent(HFrame frame, bool rotate) { FrSetFlag(FrGet(frame), FR_ROTATED, rotate); }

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
    // A running fade goes on from the new opacity; otherwise the next update would jump back to
    // its old course.
    if (frame.fadeLink.IsLinked())
        frame.fade.elapsed = GetSecondsToOpacity(frame);
    ApplyAlpha(frame, GetEffectiveAlpha(frame));
}

f32 FrameGetAlpha(HFrame frame) { return FrGet(frame).alpha; }

void FrameAnimateAlpha(HFrame id, u32 flags, f32 start, f32 end, f32 seconds) {
    ASSERT(start >= 0 && start <= 1 && end >= 0 && end <= 1 && seconds >= 0);
    CFrame& frame = FrGet(id);
    frame.fade = {seconds, 0, start, end, flags};
    // Without this flag, the fade picks up the current opacity. At 0.5, a fade from 0 to 1 over 1
    // s starts with 0.5 s elapsed and takes another 0.5 s.
    if (flags & FRAME_FADE_FROM_START) {
        frame.alpha = start;
        ApplyAlpha(frame, GetEffectiveAlpha(frame));
        if (!FrIsAlive(frame))
            return;
    }
    frame.fade.elapsed = GetSecondsToOpacity(frame);    // as if the fade had begun earlier and reached this opacity
    // If the frame was waiting in framesToDestroy, this moves it off that list, so a new fade
    // cancels the pending destruction.
    State().fadingFrames.AddTail(&frame);
}

void FrameEndAnimations() {
    // An infinite elapsed time gives a progress of 1, so the current fades reach their end at
    // once. The frames that this marks for destruction go right away, not in the next update.
    UpdateFades(std::numeric_limits<f32>::infinity());
    DestroyFadedFrames();
}

void FrameSetCustomAlpha(HFrame id, bool isCustom) {
    FrSetFlag(FrGet(id), FR_CUSTOM_ALPHA, isCustom);
}

// Sets the models of this frame alone, not those of its children, and sends no message. So a
// procedure can call it while it handles FRAME_MSG_ALPHA.
f32 FrameApplyAlpha(HFrame id) {
    const CFrame& frame = FrGet(id);
    f32 alpha = GetEffectiveAlpha(frame);
    for (HGrModel model : frame.models.All())
        GrModelSetAlpha(model, AlphaByte(alpha));
    return alpha;
}
