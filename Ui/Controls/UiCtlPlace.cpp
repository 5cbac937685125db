#include "Ui/Controls/UiCtlPlace.h"
#include "Base/Platform/Pr.h"
#include "Engine/Graphics/FntColor.h"
#include "Ui/UiPage.h"

namespace {

// Covers a window while the player arranges the interface. Dragging this frame moves and resizes the window, which is
// called its target.
class CPlace : public CUiPage {
public:
    static constexpr UiBase BASE = {.style = FRAME_STYLE_WINDOW};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPlace::HitTest>(FRAME_MSG_HIT_FRAME), On<&CPlace::OnDraggedPartChanged>(FRAME_MSG_NONCLIENT_STATE),
            On<&CPlace::BeginDrag>(FRAME_MSG_MOVE_BEGIN, FRAME_MSG_SIZE_BEGIN),
            On<&CPlace::EndDrag>(FRAME_MSG_MOVE_END, FRAME_MSG_SIZE_END), On<&CPlace::OnFocusChanged>(FRAME_MSG_FOCUS),
            On<&CPlace::OnArrangingEnded>(UI_MSG_ARRANGING_ENDED),
            On<&CPlace::OnArrangingShown>(UI_MSG_ARRANGING_SHOWN),
        };
    }

    void OnCreate(FrameArg param) override {
        m_target = param.Ref<const UiPlaceTarget>();
        PrGetWindowPlacement(m_target.placement, &m_original);
        RegisterMessages({FRAME_MSG_TICK});
        MatchTarget();
    }
    // Follows the target, which may be created later or moved by other code.
    void OnTimeTick(const FrameTickMsg&) override {
        if (!m_isDragged)
            MatchTarget();
    }

    // The arrow keys move the target by one pixel.
    void OnKeyDown(const FrameKeyMsg& key) override {
        if (key.code == EvtKeyEscape) {
            FrameSetFocus(0);
            return;
        }
        Vec2 direction;
        switch (key.code) {
        case EvtKeyDown: direction = {0, -1}; break;
        case EvtKeyLeft: direction = {-1, 0}; break;
        case EvtKeyRight: direction = {1, 0}; break;
        case EvtKeyUp: direction = {0, 1}; break;
        default: return;
        }
        if (!GetTarget())
            return;
        const FrameGeometry geometry = FrameGetGeometry(GetTarget());
        SetAnchoredRect(GetTarget(), geometry.position + direction * FrameGetPixelSize(), geometry.size);
        SavePlacement();
    }

    // Gives the target the dragged size, or as much of it as the target can use. The edges that aren't dragged keep
    // their position.
    void OnLayout(const FramePlacedMsg& dragged) override {
        if (!m_isDragged || !GetTarget())
            return;
        const bool isOnlyMoved = m_draggedPart == FRAME_HIT_CAPTION;
        const FrameSize size = isOnlyMoved ? FrameGetGeometry(GetTarget()).size : GetUsableSize(dragged);
        // If the target is smaller than the dragged size, the edges opposite the dragged ones stay where they are.
        f32 left = dragged.x;
        if (IsLeftEdge(m_draggedPart))
            left = dragged.x + dragged.width - size.width;
        f32 bottom = dragged.y;
        if (!IsTopEdge(m_draggedPart))
            bottom = dragged.y + dragged.height - size.height;
        SetAnchoredRect(GetTarget(), {left, bottom}, size);
        FrameInvalidate(frame);
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 outlineLayer = 0, titleLayer = 3;
        if (!GetTarget())
            return;
        if (UiIsBuilding(content, outlineLayer))
            DrawOutlines(content, outlineLayer);
        if (UiIsBuilding(content, titleLayer))
            DrawTitle(content, titleLayer);
    }

    void HitTest(const FrameHitTestMsg& hit) {
        for (s32 grip = FRAME_HIT_TOP_LEFT; grip < FRAME_HIT_CAPTION; ++grip) {
            if (GetGripRect(grip, {hit.width, hit.height}).Contains({hit.x, hit.y})) {
                *hit.result = grip;
                return;
            }
        }
        if (FrameRect{0, 0, hit.width, hit.height}.Contains({hit.x, hit.y}))
            *hit.result = FRAME_HIT_CAPTION;
    }
    // Called when the player begins or ends dragging a part of this frame.
    void OnDraggedPartChanged(const FrameNonclientStateMsg& state) {
        m_draggedPart = s32(state.mode);
        if (m_draggedPart != FRAME_HIT_NOTHING)
            FrameSetFocus(frame);
        const bool isAltClicked = m_draggedPart == FRAME_HIT_CAPTION && state.modifiers & EvtModAlt;
        if (isAltClicked)
            RestoreOriginalPlacement();
        FrameInvalidate(frame);
    }
    void BeginDrag() {
        m_heightBeforeDrag = FrameGetGeometry(frame).size.height;
        m_isDragged = true;
    }
    void EndDrag() { SavePlacement(); }
    void OnFocusChanged() { FrameInvalidate(frame); }
    void OnArrangingEnded() { FrameDestroy(frame); }
    void OnArrangingShown(bool isShown) { FrameShow(frame, isShown); }

private:
    static constexpr GrColor YELLOW = 0xFFFFFF00, LIGHT_GREY = 0xFFC8C8C8;

    HFrame GetTarget() const { return FrameGetChild(FrameGetParent(frame), m_target.child); }
    static bool IsLeftEdge(s32 part) {
        return part == FRAME_HIT_TOP_LEFT || part == FRAME_HIT_BOTTOM_LEFT || part == FRAME_HIT_LEFT;
    }
    static bool IsTopEdge(s32 part) {
        return part == FRAME_HIT_TOP_LEFT || part == FRAME_HIT_TOP_RIGHT || part == FRAME_HIT_TOP;
    }

    // Stores where the player has moved the target.
    void SavePlacement() {
        m_isDragged = false;
        if (!GetTarget())
            return;
        PrWindowPlacement placement;
        PrMergeWindowPlacement(m_target.placement, FrameGetAnchors(GetTarget()), &placement);
        PrSetWindowPlacement(m_target.placement, placement);
        FrameInvalidate(frame);
    }
    // Moves the target back, but doesn't show or hide it.
    void RestoreOriginalPlacement() const {
        PrWindowPlacement placement = m_original;
        placement.flags &= ~PrPlacementShown;
        if (PrIsWindowVisible(m_target.placement))
            placement.flags |= PrPlacementShown;
        PrSetWindowPlacement(m_target.placement, placement);
    }

    // Draws the target's outline and the grips. If the player drags this frame to a size that the target can't use,
    // also draws a dashed outline of that size.
    void DrawOutlines(const FrameContentMsg& content, u32 layer) const {
        const FrameGeometry cover = FrameGetGeometry(frame), target = FrameGetGeometry(GetTarget());
        const bool hasFocus = FrameHasFocus(frame);
        GrColor color = content.hover ? UI_WHITE : LIGHT_GREY;
        if (hasFocus)
            color = YELLOW;
        const FramePoint corner = target.position - cover.position;
        const FrameRect targetRect = {corner.x, corner.y, corner.x + target.size.width, corner.y + target.size.height};
        FrameAddOutline(frame, targetRect, color, FrameOutlineSolid, layer);
        if (m_isDragged && targetRect != content.client)
            FrameAddOutline(frame, content.client, color, FrameOutlineDashed, layer);
        if (!hasFocus)
            return;
        for (s32 grip = FRAME_HIT_TOP_LEFT; grip < FRAME_HIT_CAPTION; ++grip)
            FrameAddOutline(frame, GetGripRect(grip, cover.size), color, FrameOutlineSolid, layer);
    }

    void DrawTitle(const FrameContentMsg& content, u32 layer) const {
        FrameAddText(frame,
                     {.text = FrameGetTitle(GetTarget()), .rect = {2, 0, content.width, content.height - 1},
                      .flags = FRAME_TEXT_SINGLE_LINE, .effects = FONT_OUTLINE, .color = YELLOW},
                     layer);
    }

    // Returns the part of the dragged size that the target can use.
    FrameSize GetUsableSize(const FramePlacedMsg& dragged) const {
        FrameSize available = {dragged.width, dragged.height};
        const bool isHeightDragged = m_draggedPart == FRAME_HIT_TOP || m_draggedPart == FRAME_HIT_BOTTOM;
        // A row of icons, for example, gets wider when it gets taller. It needs more width, although the player only
        // drags the height.
        if (isHeightDragged && GrowsMainlyInWidth(dragged.height)) {
            const f32 proportionalWidth = dragged.width * dragged.height / m_heightBeforeDrag;
            available.width = std::min(proportionalWidth, dragged.parentWidth);
        }
        FrameSize size = FrameGetDesiredSize(GetTarget(), available);
        if (!size.width)
            size.width = dragged.width;
        if (!size.height)
            size.height = dragged.height;
        return size;
    }
    // Returns true if the target gains more than twice as much width as height when it gets taller.
    bool GrowsMainlyInWidth(f32 height) const {
        const f32 halfHeight = height / 2;
        const f32 width = FrameGetDesiredSize(GetTarget(), {0, height}).width;
        const f32 widthAtHalfHeight = FrameGetDesiredSize(GetTarget(), {0, halfHeight}).width;
        return width - widthAtHalfHeight > 2 * halfHeight;
    }

    // Returns the small square for dragging a corner or an edge. `grip` is its hit code.
    static FrameRect GetGripRect(s32 grip, FrameSize size) {
        constexpr f32 halfSide = 4;
        // From FRAME_HIT_TOP_LEFT to FRAME_HIT_LEFT, relative to the size
        constexpr Vec2 positions[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0.5f, 1}, {1, 0.5f}, {0.5f, 0}, {0, 0.5f}};
        const Vec2 position = positions[grip - FRAME_HIT_TOP_LEFT];
        const f32 x = position.x * size.width, y = position.y * size.height;
        return {x - halfSide, y - halfSide, x + halfSide, y + halfSide};
    }
    static void SetAnchoredRect(HFrame target, FramePoint corner, FrameSize size) {
        const FrameSize parent = FrameGetGeometry(target).parentSize;
        FrameSetAnchoredRect(
            target, corner, size,
            PrComputeAnchorFlags(corner.x, corner.y, size.width, size.height, parent.width, parent.height));
    }
    // Moves this frame to its target.
    void MatchTarget() {
        if (!GetTarget())
            return;
        const FrameGeometry cover = FrameGetGeometry(frame), target = FrameGetGeometry(GetTarget());
        if (target.position == cover.position && target.size == cover.size)
            return;
        SetAnchoredRect(frame, target.position, target.size);
        FrameInvalidate(frame);                     // the position of the outline is relative to this frame
    }

    UiPlaceTarget m_target = {};
    PrWindowPlacement m_original = {};
    s32  m_draggedPart = FRAME_HIT_NOTHING;
    bool m_isDragged = false;
    f32  m_heightBeforeDrag = 0;
};

}  // namespace

intptr_t UiCtlPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPlace>(msg, a, b); }
