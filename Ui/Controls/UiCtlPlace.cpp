#include "Ui/Controls/UiCtlPlace.h"
#include "Base/Platform/Pr.h"
#include "Ui/UiPage.h"

namespace {

class CPlace : public CUiPage {
public:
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
        constexpr Vec2 directions[] = {{0, -1}, {-1, 0}, {1, 0}, {0, 1}};    // from EvtKeyDown to EvtKeyUp
        if (key.code == EvtKeyEscape) {
            FrameSetFocus(0);
            return;
        }
        if (key.code - EvtKeyDown >= std::size(directions) || !GetTarget())
            return;
        const FrameGeometry geometry = FrameGetGeometry(GetTarget());
        SetAnchoredRect(GetTarget(), geometry.position + directions[key.code - EvtKeyDown] * FrameGetPixelSize(),
                        geometry.size);
        Save({}, {});
    }

    // Gives the target the dragged size, or as much of it as the target can use. The edges that aren't dragged keep
    // their position.
    void OnLayout(const FramePlacedMsg& dragged) override {
        if (!m_isDragged || !GetTarget())
            return;
        const bool isOnlyMoved = m_draggedPart == FRAME_HIT_CAPTION;
        const FrameSize size = isOnlyMoved ? FrameGetGeometry(GetTarget()).size : GetUsableSize(dragged);
        const bool isLeftDragged = m_draggedPart == FRAME_HIT_TOP_LEFT || m_draggedPart == FRAME_HIT_BOTTOM_LEFT ||
                                   m_draggedPart == FRAME_HIT_LEFT;
        const bool isTopDragged = m_draggedPart == FRAME_HIT_TOP_LEFT || m_draggedPart == FRAME_HIT_TOP_RIGHT ||
                                  m_draggedPart == FRAME_HIT_TOP;
        SetAnchoredRect(GetTarget(),
                        {isLeftDragged ? dragged.x + dragged.width - size.width : dragged.x,
                         isTopDragged ? dragged.y : dragged.y + dragged.height - size.height},
                        size);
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

    intptr_t HitTest(FrameArg a, FrameArg) {
        const auto& hit = a.Ref<const FrameHitTestMsg>();
        for (s32 grip = FRAME_HIT_TOP_LEFT; grip < FRAME_HIT_CAPTION; ++grip) {
            if (GetGripRect(grip, {hit.width, hit.height}).Contains({hit.x, hit.y})) {
                *hit.result = grip;
                return 0;
            }
        }
        if (FrameRect{0, 0, hit.width, hit.height}.Contains({hit.x, hit.y}))
            *hit.result = FRAME_HIT_CAPTION;
        return 0;
    }
    // Called when the player begins or ends dragging a part of this frame.
    intptr_t OnDraggedPartChanged(FrameArg a, FrameArg) {
        const auto& state = a.Ref<const FrameNonclientStateMsg>();
        m_draggedPart = s32(state.mode);
        if (m_draggedPart)
            FrameSetFocus(frame);
        // Clicking with Alt restores the original position.
        if (m_draggedPart == FRAME_HIT_CAPTION && state.modifiers & EvtModAlt) {
            PrWindowPlacement placement = m_original;
            placement.flags = (placement.flags & ~PrPlacementShown) | PrIsWindowVisible(m_target.placement);
            PrSetWindowPlacement(m_target.placement, placement);
        }
        FrameInvalidate(frame);
        return 0;
    }
    intptr_t BeginDrag(FrameArg, FrameArg) {
        m_heightBefore = FrameGetGeometry(frame).size.height;
        m_isDragged = true;
        return 0;
    }
    intptr_t Save(FrameArg, FrameArg) {
        m_isDragged = false;
        if (!GetTarget())
            return 0;
        PrWindowPlacement placement;
        PrMergeWindowPlacement(m_target.placement, FrameGetAnchors(GetTarget()), &placement);
        PrSetWindowPlacement(m_target.placement, placement);
        FrameInvalidate(frame);
        return 0;
    }
    intptr_t OnFocusChanged(FrameArg, FrameArg) {
        FrameInvalidate(frame);
        return 0;
    }
    void OnArrangingEnded() { FrameDestroy(frame); }
    void OnArrangingShown(FrameArg isShown) { FrameShow(frame, bool(isShown)); }
    static constexpr UiMessage<CPlace> MESSAGES[] = {
        {FRAME_MSG_HIT_FRAME, &CPlace::HitTest},     {FRAME_MSG_NONCLIENT_STATE, &CPlace::OnDraggedPartChanged},
        {FRAME_MSG_MOVE_BEGIN, &CPlace::BeginDrag},  {FRAME_MSG_SIZE_BEGIN, &CPlace::BeginDrag},
        {FRAME_MSG_MOVE_END, &CPlace::Save},         {FRAME_MSG_SIZE_END, &CPlace::Save},
        {FRAME_MSG_FOCUS, &CPlace::OnFocusChanged},  {UI_MSG_ARRANGING_ENDED, &CPlace::OnArrangingEnded},
        {UI_MSG_ARRANGING_SHOWN, &CPlace::OnArrangingShown},
    };

private:
    static constexpr GrColor YELLOW = 0xFFFFFF00, LIGHT_GREY = 0xFFC8C8C8;

    HFrame GetTarget() const { return FrameGetChild(FrameGetParent(frame), m_target.child); }

    // Draws the target's outline, the size that the player is dragging if it differs, and the grips.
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
        constexpr u32 outlined = 8;
        FrameAddText(frame,
                     {.text = FrameGetTitle(GetTarget()), .rect = {2, 0, content.width, content.height - 1},
                      .flags = FRAME_TEXT_SINGLE_LINE, .effects = outlined, .color = YELLOW},
                     layer);
    }

    // Returns the part of the dragged size that the target can use.
    FrameSize GetUsableSize(const FramePlacedMsg& dragged) const {
        FrameSize available = {dragged.width, dragged.height};
        const bool isHeightDragged = m_draggedPart == FRAME_HIT_TOP || m_draggedPart == FRAME_HIT_BOTTOM;
        const auto widthAt = [this](f32 height) { return FrameGetDesiredSize(GetTarget(), {0, height}).width; };
        // Some targets, such as a row of squares, gain more than twice as much width as height. Scale both.
        const bool gainsMuchWidth =
            isHeightDragged && widthAt(dragged.height) - widthAt(dragged.height / 2) > dragged.height;
        if (gainsMuchWidth)
            available.width = std::min(available.width * dragged.height / m_heightBefore, dragged.parentWidth);
        const FrameSize desired = FrameGetDesiredSize(GetTarget(), available);
        return {desired.width ? desired.width : dragged.width, desired.height ? desired.height : dragged.height};
    }

    // Returns the small square for dragging a corner or an edge. `grip` is its hit code.
    static FrameRect GetGripRect(s32 grip, FrameSize size) {
        constexpr f32 halfSide = 4;
        constexpr Vec2 positions[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0.5f, 1}, {1, 0.5f}, {0.5f, 0}, {0, 0.5f}};
        const f32 x = positions[grip - FRAME_HIT_TOP_LEFT].x * size.width,
                  y = positions[grip - FRAME_HIT_TOP_LEFT].y * size.height;
        return {x - halfSide, y - halfSide, x + halfSide, y + halfSide};
    }
    static void SetAnchoredRect(HFrame target, FramePoint corner, FrameSize size) {
        const FrameSize parent = FrameGetGeometry(target).parentSize;
        FrameSetAnchoredRect(
            target, corner, size,
            PrComputeAnchorFlags(corner.x, corner.y, size.width, size.height, parent.width, parent.height));
    }
    void MatchTarget() {
        const FrameGeometry cover = FrameGetGeometry(frame),
                            target = GetTarget() ? FrameGetGeometry(GetTarget()) : cover;
        if (target.position == cover.position && target.size == cover.size)
            return;
        SetAnchoredRect(frame, target.position, target.size);
        FrameInvalidate(frame);                     // the position of the outline is relative to this frame
    }

    UiPlaceTarget m_target = {};
    PrWindowPlacement m_original = {};
    s32  m_draggedPart = FRAME_HIT_NOTHING;
    bool m_isDragged = false;
    f32  m_heightBefore = 0;                    // when the drag began
};

}  // namespace

intptr_t UiCtlPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_WINDOW;
    return UiCtlInstance<CPlace>(msg, a, b);
}
