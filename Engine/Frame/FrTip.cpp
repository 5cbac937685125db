#include "Engine/Frame/FrInternal.h"

#include <cstring>

namespace {

constexpr u32 TIP_CHILD_ID = u32(-1);       // of the root

HFrame s_current = 0;                       // the frame whose tooltip is meant

CFrame* TipFrame() { return FrSystemIsUp() ? FrChildById(FrRoot(), TIP_CHILD_ID) : nullptr; }

void Hide() {
    if (CFrame* tip = TipFrame())
        FrDestroy(*tip);
}

f32 AnchorAxis(u32 flags, u32 low, u32 high, f32 lowEdge, f32 highEdge) {
    return flags & low ? lowEdge : flags & high ? highEdge : (lowEdge + highEdge) / 2;
}
f32 AlignAxis(u32 flags, u32 low, u32 high, f32 size) { return flags & low ? 0 : flags & high ? size : size / 2; }

void Place(CFrame& tip, const CFrame& owner) {
    FrameSize size = FrDesiredSize(tip, {});
    if (!FrAlive(tip) || !FrAlive(owner) || !owner.tip)
        return;
    const FrameTipBlock& block = *owner.tip;
    const FrameRect& r = owner.frameRect;
    Vec2 at{AnchorAxis(block.ownerAnchor, FRAME_TIP_LEFT, FRAME_TIP_RIGHT, r.left, r.right) -
                AlignAxis(block.alignment, FRAME_TIP_LEFT, FRAME_TIP_RIGHT, size.width),
            AnchorAxis(block.ownerAnchor, FRAME_TIP_BOTTOM, FRAME_TIP_TOP, r.bottom, r.top) -
                AlignAxis(block.alignment, FRAME_TIP_BOTTOM, FRAME_TIP_TOP, size.height)};
    FrameMoveTo(tip.id, at + block.offset);
}

void Show(CFrame& owner) {
    if (!owner.tip || !owner.tip->procedure)
        return;
    const FrameTipBlock& block = *owner.tip;
    HFrame tip = FrameCreate(0, block.style | FRAME_STYLE_WINDOW, TIP_CHILD_ID, block.procedure, block.parameter);
    if (CFrame* frame = FrFind(tip)) {
        FrameSetMouseFlags(tip, 0, ~0u);
        Place(*frame, owner);
    }
}

void Refresh(CFrame& owner) {
    if (s_current != owner.id)
        return;
    Hide();
    if (FrAlive(owner) && s_current == owner.id)
        Show(owner);
}

FrameTipBlock& BlockOf(CFrame& frame) {
    if (!frame.tip)
        frame.tip = std::make_unique<FrameTipBlock>();
    return *frame.tip;
}

}  // namespace

bool FrIsTip(const CFrame& frame) {
    return frame.childId == TIP_CHILD_ID && frame.parent && !frame.parent->parent;
}

void FrTipSetCurrent(CFrame* owner) {
    HFrame id = owner ? owner->id : 0;
    CFrame* tip = TipFrame();
    // Moving onto the tooltip itself keeps it.
    if (id == s_current || (tip && owner && FrContains(*tip, owner)))
        return;
    s_current = 0;
    Hide();
    if (!owner || !FrAlive(*owner) || s_current)
        return;
    s_current = id;
    Show(*owner);
}

void FrTipDestroyed(CFrame& frame) {
    if (s_current == frame.id)
        FrTipSetCurrent(nullptr);
    frame.tip.reset();
}

bool FrameHasTooltip(HFrame id) {
    const CFrame& frame = FrGet(id);
    return frame.tip && frame.tip->procedure;
}

void FrameSetTooltip(HFrame id, u32 style, FrameProc procedure, const void* data, size_t length) {
    ASSERT(procedure && (data || !length));
    CFrame& frame = FrGet(id);
    FrameTipBlock& block = BlockOf(frame);
    // The data may be that of the tooltip which is replaced.
    std::vector<std::max_align_t> copy((length + sizeof(std::max_align_t) - 1) / sizeof(std::max_align_t));
    if (length)
        std::memcpy(copy.data(), data, length);
    // The tooltip that is shown still reads the old data.
    if (s_current == id)
        Hide();
    if (!FrAlive(frame))
        return;
    block.data = std::move(copy);
    block.style = style;
    block.procedure = procedure;
    block.parameter = length ? block.data.data() : data;
    Refresh(frame);
}

void FrameSetTooltipPlacement(HFrame id, u32 ownerAnchor, u32 alignment, Vec2 offset) {
    CFrame& frame = FrGet(id);
    FrameTipBlock& block = BlockOf(frame);
    block.ownerAnchor = ownerAnchor;
    block.alignment = alignment;
    block.offset = offset;
    Refresh(frame);
}

void FrameClearTooltip(HFrame id) {
    CFrame& frame = FrGet(id);
    if (!frame.tip)
        return;
    if (s_current == id)
        Hide();
    if (!frame.tip)
        return;
    frame.tip->style = 0;
    frame.tip->procedure = nullptr;
    frame.tip->parameter = nullptr;
    frame.tip->data.clear();
}

bool FrameIsTooltipFrame(HFrame frame) { return FrIsTip(FrGet(frame)); }
