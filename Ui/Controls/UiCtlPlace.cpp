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
        Cover();
    }
    // The target may come later, or be moved by somebody else.
    void OnTimeTick(const FrameTickMsg&) override {
        if (!m_isDragged)
            Cover();
    }

    void OnKeyDown(const FrameKeyMsg& key) override {
        constexpr Vec2 steps[] = {{0, -1}, {-1, 0}, {1, 0}, {0, 1}};        // from EvtKeyDown on
        if (key.code == EvtKeyEscape)
            return void(FrameSetFocus(0));
        if (key.code - EvtKeyDown >= std::size(steps) || !Target())
            return;
        const FrameGeometry at = FrameGetGeometry(Target());
        Place(Target(), at.position + steps[key.code - EvtKeyDown] * FrameGetPixelSize(), at.size);
        Save({}, {});
    }

    // The target takes as much of the dragged size as it can; the edges that aren't dragged stay.
    void OnLayout(const FramePlacedMsg& at) override {
        if (!m_isDragged || !Target())
            return;
        FrameSize size = FrameGetGeometry(Target()).size;
        if (m_grip != FRAME_HIT_CAPTION) {
            FrameSize room = {at.width, at.height};
            const bool isHeight = m_grip == FRAME_HIT_TOP || m_grip == FRAME_HIT_BOTTOM;
            const auto widthAt = [this](f32 height) { return FrameGetDesiredSize(Target(), {0, height}).width; };
            // A row of squares grows as a whole.
            if (isHeight && widthAt(at.height) - widthAt(at.height / 2) > at.height)
                room.width = std::min(room.width * at.height / m_heightBefore, at.parentWidth);
            const FrameSize wanted = FrameGetDesiredSize(Target(), room);
            size = {wanted.width ? wanted.width : at.width, wanted.height ? wanted.height : at.height};
        }
        const bool holdsLeft =
            m_grip == FRAME_HIT_TOP_LEFT || m_grip == FRAME_HIT_BOTTOM_LEFT || m_grip == FRAME_HIT_LEFT;
        const bool holdsTop = m_grip == FRAME_HIT_TOP_LEFT || m_grip == FRAME_HIT_TOP_RIGHT || m_grip == FRAME_HIT_TOP;
        Place(Target(),
              {holdsLeft ? at.x + at.width - size.width : at.x, holdsTop ? at.y : at.y + at.height - size.height},
              size);
        FrameInvalidate(frame);
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 outlineLayer = 0, titleLayer = 3;
        constexpr GrColor yellow = 0xFFFFFF00;
        if (!Target())
            return;
        const FrameGeometry own = FrameGetGeometry(frame), target = FrameGetGeometry(Target());
        if (UiIsBuilding(content, outlineLayer)) {
            const GrColor color = FrameHasFocus(frame) ? yellow : content.hover ? UI_WHITE : 0xFFC8C8C8;
            const FramePoint corner = target.position - own.position;
            const FrameRect covered = {corner.x, corner.y, corner.x + target.size.width, corner.y + target.size.height};
            FrameAddOutline(frame, covered, color, FrameOutlineSolid, outlineLayer);
            if (m_isDragged && covered != content.client)
                FrameAddOutline(frame, content.client, color, FrameOutlineDashed, outlineLayer);
            for (s32 grip = FRAME_HIT_TOP_LEFT; grip < FRAME_HIT_CAPTION && FrameHasFocus(frame); ++grip)
                FrameAddOutline(frame, Grip(grip, own.size), color, FrameOutlineSolid, outlineLayer);
        }
        if (UiIsBuilding(content, titleLayer)) {
            constexpr u32 outlined = 8;
            FrameAddText(frame,
                         {.text = FrameGetTitle(Target()), .rect = {2, 0, content.width, content.height - 1},
                          .flags = FRAME_TEXT_SINGLE_LINE, .effects = outlined, .color = yellow},
                         titleLayer);
        }
    }

    intptr_t HitTest(FrameArg a, FrameArg) {
        const auto& hit = a.Ref<const FrameHitTestMsg>();
        for (s32 grip = FRAME_HIT_TOP_LEFT; grip < FRAME_HIT_CAPTION; ++grip)
            if (Grip(grip, {hit.width, hit.height}).Contains({hit.x, hit.y}))
                return *hit.result = grip, 0;
        if (FrameRect{0, 0, hit.width, hit.height}.Contains({hit.x, hit.y}))
            *hit.result = FRAME_HIT_CAPTION;
        return 0;
    }
    intptr_t OnGrip(FrameArg a, FrameArg) {
        const auto& state = a.Ref<const FrameNonclientStateMsg>();
        m_grip = s32(state.mode);
        if (m_grip)
            FrameSetFocus(frame);
        if (m_grip == FRAME_HIT_CAPTION && state.modifiers & EvtModAlt) {
            PrWindowPlacement placement = m_original;
            placement.flags = (placement.flags & ~PrPlacementShown) | PrIsWindowVisible(m_target.placement);
            PrSetWindowPlacement(m_target.placement, placement);
        }
        return Redraw({}, {});
    }
    intptr_t BeginDrag(FrameArg, FrameArg) {
        m_heightBefore = FrameGetGeometry(frame).size.height;
        return m_isDragged = true, 0;
    }
    intptr_t Save(FrameArg, FrameArg) {
        m_isDragged = false;
        if (!Target())
            return 0;
        PrWindowPlacement placement;
        PrMergeWindowPlacement(m_target.placement, FrameGetAnchors(Target()), &placement);
        PrSetWindowPlacement(m_target.placement, placement);
        return Redraw({}, {});
    }
    intptr_t Redraw(FrameArg, FrameArg) { return FrameInvalidate(frame), 0; }
    void End() { FrameDestroy(frame); }
    void Show(FrameArg isShown) { FrameShow(frame, bool(isShown)); }
    static constexpr UiMessage<CPlace> MESSAGES[] = {
        {FRAME_MSG_HIT_FRAME, &CPlace::HitTest},     {FRAME_MSG_NONCLIENT_STATE, &CPlace::OnGrip},
        {FRAME_MSG_MOVE_BEGIN, &CPlace::BeginDrag},  {FRAME_MSG_SIZE_BEGIN, &CPlace::BeginDrag},
        {FRAME_MSG_MOVE_END, &CPlace::Save},         {FRAME_MSG_SIZE_END, &CPlace::Save},
        {FRAME_MSG_FOCUS, &CPlace::Redraw},          {UI_MSG_ARRANGING_ENDED, &CPlace::End},
        {UI_MSG_ARRANGING_SHOWN, &CPlace::Show},
    };

private:
    HFrame Target() const { return FrameGetChild(FrameGetParent(frame), m_target.child); }

    static FrameRect Grip(s32 grip, FrameSize size) {
        constexpr f32 reach = 4;
        constexpr Vec2 places[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0.5f, 1}, {1, 0.5f}, {0.5f, 0}, {0, 0.5f}};
        const f32 x = places[grip - FRAME_HIT_TOP_LEFT].x * size.width,
                  y = places[grip - FRAME_HIT_TOP_LEFT].y * size.height;
        return {x - reach, y - reach, x + reach, y + reach};
    }
    static void Place(HFrame what, FramePoint corner, FrameSize size) {
        const FrameSize parent = FrameGetGeometry(what).parentSize;
        FrameSetAnchoredRect(
            what, corner, size,
            PrComputeAnchorFlags(corner.x, corner.y, size.width, size.height, parent.width, parent.height));
    }
    void Cover() {
        const FrameGeometry own = FrameGetGeometry(frame), target = Target() ? FrameGetGeometry(Target()) : own;
        if (target.position == own.position && target.size == own.size)
            return;
        Place(frame, target.position, target.size);
        FrameInvalidate(frame);                     // the outline was drawn where the target is from here
    }

    UiPlaceTarget m_target = {};
    PrWindowPlacement m_original = {};
    s32  m_grip = FRAME_HIT_NOTHING;
    bool m_isDragged = false;
    f32  m_heightBefore = 0;                    // at the beginning of the drag
};

}  // namespace

intptr_t UiCtlPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_WINDOW;
    return UiCtlInstance<CPlace>(msg, a, b);
}
