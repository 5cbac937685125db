#include "Engine/Frame/FrInternal.h"

#include <cstring>

namespace {

constexpr u32 TIP_CHILD_ID = u32(-1);       // its parent is the root

HFrame s_owner = 0;                         // the frame whose tooltip is shown

CFrame* FindTooltip() { return FrIsSystemRunning() ? FrFindChildById(FrRoot(), TIP_CHILD_ID) : nullptr; }

void HideTooltip() {
    if (CFrame* tip = FindTooltip())
        FrDestroy(*tip);
}

// Returns one of the edges on an axis, or the middle. `low` and `high` are the flags for the edges.
f32 GetAnchorPoint(u32 flags, u32 low, u32 high, f32 lowEdge, f32 highEdge) {
    if (flags & low)
        return lowEdge;
    return flags & high ? highEdge : (lowEdge + highEdge) / 2;
}

void PlaceTooltip(CFrame& tip, const CFrame& owner) {
    FrameSize size = FrGetDesiredSize(tip, {});
    if (!FrIsAlive(tip) || !FrIsAlive(owner) || !owner.tooltip)
        return;
    const FrameTipBlock& block = *owner.tooltip;
    const FrameRect& ownerRect = owner.frameRect;
    const Vec2 ownerPoint{
        GetAnchorPoint(block.ownerAnchor, FRAME_TIP_LEFT, FRAME_TIP_RIGHT, ownerRect.left, ownerRect.right),
        GetAnchorPoint(block.ownerAnchor, FRAME_TIP_BOTTOM, FRAME_TIP_TOP, ownerRect.bottom, ownerRect.top)};
    const Vec2 tooltipPoint{GetAnchorPoint(block.alignment, FRAME_TIP_LEFT, FRAME_TIP_RIGHT, 0, size.width),
                            GetAnchorPoint(block.alignment, FRAME_TIP_BOTTOM, FRAME_TIP_TOP, 0, size.height)};
    FrameMoveTo(tip.id, ownerPoint - tooltipPoint + block.offset);
}

void ShowTooltip(CFrame& owner) {
    if (!owner.tooltip || !owner.tooltip->procedure)
        return;
    const FrameTipBlock& block = *owner.tooltip;
    HFrame tip = FrameCreate(0, block.style | FRAME_STYLE_WINDOW, TIP_CHILD_ID, block.procedure, block.parameter);
    if (CFrame* frame = FrFind(tip)) {
        FrameSetMouseFlags(tip, 0, ~0u);
        PlaceTooltip(*frame, owner);
    }
}

void RefreshTooltip(CFrame& owner) {
    if (s_owner != owner.id)
        return;
    HideTooltip();
    if (FrIsAlive(owner) && s_owner == owner.id)
        ShowTooltip(owner);
}

FrameTipBlock& GetOrCreateBlock(CFrame& frame) {
    if (!frame.tooltip)
        frame.tooltip = std::make_unique<FrameTipBlock>();
    return *frame.tooltip;
}

}  // namespace

bool FrIsTip(const CFrame& frame) {
    return frame.childId == TIP_CHILD_ID && frame.parent && !frame.parent->parent;
}

void FrTipSetOwner(CFrame* owner) {
    HFrame id = owner ? owner->id : 0;
    CFrame* tip = FindTooltip();
    // The tooltip stays if the pointer moves onto it.
    if (id == s_owner || (tip && owner && FrContains(*tip, owner)))
        return;
    s_owner = 0;
    HideTooltip();
    // Hiding the tooltip sends messages. Their handlers may have destroyed the owner, or set another one.
    const bool hasNewOwner = s_owner != 0;
    if (!owner || !FrIsAlive(*owner) || hasNewOwner)
        return;
    s_owner = id;
    ShowTooltip(*owner);
}

void FrTipOnDestroyed(CFrame& frame) {
    if (s_owner == frame.id)
        FrTipSetOwner(nullptr);
    frame.tooltip.reset();
}

bool FrameHasTooltip(HFrame id) {
    const CFrame& frame = FrGet(id);
    return frame.tooltip && frame.tooltip->procedure;
}

void FrameSetTooltip(HFrame id, u32 style, FrameProc procedure, const void* data, size_t length) {
    ASSERT(procedure && (data || !length));
    CFrame& frame = FrGet(id);
    FrameTipBlock& block = GetOrCreateBlock(frame);
    // Copy the data first, because it may belong to the tooltip that is replaced.
    std::vector<std::max_align_t> newData((length + sizeof(std::max_align_t) - 1) / sizeof(std::max_align_t));
    if (length)
        std::memcpy(newData.data(), data, length);
    // The current tooltip still uses the old data, so hide the tooltip before the data is replaced.
    if (s_owner == id)
        HideTooltip();
    if (!FrIsAlive(frame))
        return;
    block.data = std::move(newData);
    block.style = style;
    block.procedure = procedure;
    block.parameter = length ? block.data.data() : data;
    RefreshTooltip(frame);
}

void FrameSetTooltipPlacement(HFrame id, u32 ownerAnchor, u32 alignment, Vec2 offset) {
    CFrame& frame = FrGet(id);
    FrameTipBlock& block = GetOrCreateBlock(frame);
    block.ownerAnchor = ownerAnchor;
    block.alignment = alignment;
    block.offset = offset;
    RefreshTooltip(frame);
}

void FrameClearTooltip(HFrame id) {
    CFrame& frame = FrGet(id);
    if (!frame.tooltip)
        return;
    if (s_owner == id)
        HideTooltip();
    if (!frame.tooltip)                     // the frame was destroyed by a message handler
        return;
    // Keep the placement for the frame's next tooltip.
    frame.tooltip->style = 0;
    frame.tooltip->procedure = nullptr;
    frame.tooltip->parameter = nullptr;
    frame.tooltip->data.clear();
}

bool FrameIsTooltipFrame(HFrame frame) { return FrIsTip(FrGet(frame)); }
