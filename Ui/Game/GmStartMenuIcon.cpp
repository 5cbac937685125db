/*
 * Draws the icon of one menu command on top of a standard button, and turns dragging it into
 * notifications for its parent. A press and the moves after it go to GmMenuDrag, which attaches a
 * copy of the icon to the cursor. When the drag ends, the parent learns whether the icon was moved
 * or removed. The free functions then create, place or delete the icon's frame and keep the stored
 * placement in step with it.
 */
#include "Ui/Game/GmStartMenuIcon.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Frame/FrTip.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// The index of each icon in GM_FILE_MENU_ICONS, and of its placement in the preferences. Commands that are never
// available at the same time share a placement.
constexpr struct { u8 icon, placement; } ICONS[] = {
    {2, 34},  {0, 35},  {3, 36},  {9, 37},  {8, 38},  {7, 39},  {17, 40}, {1, 41}, {6, 42},
    {12, 43}, {14, 44}, {15, 44}, {11, 45}, {13, 46}, {13, 46}, {5, 48},  {10, 49},
};
// ICONS is indexed by the command itself, so its rows must stay in the order of GmMenuCommand. The
// assertion catches a missing row but not two that are swapped.
static_assert(std::size(ICONS) == GM_MENU_COUNT);
static_assert(GM_CHILD_MENU_ICON + u32(GM_MENU_COUNT) <= GM_CHILD_WORLD_MAP, "GmViewChild has an id for each icon");

class CIcon : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CIcon::Draw>(FRAME_MSG_CONTENT_BUILT), On<&CIcon::Measure>(FRAME_MSG_MEASURE),
            On<&CIcon::SetHighlighted>(GM_ICON_SET_HIGHLIGHTED), On<&CIcon::OnDragOver>(FRAME_MSG_DRAG_OVER),
            On<&CIcon::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CIcon::OnDragEnd>(FRAME_MSG_DRAG_END),
        };
    }

    void OnCreate(FrameArg command) override {
        m_command = command.U32();
        ASSERT(m_command < GM_MENU_COUNT);
        if (FrameTestStyle(frame, GM_ICON_IN_LIST)) {
            // An icon in the list gets no hover of its own, so its highlight has to come through
            // GM_ICON_SET_HIGHLIGHTED.
            UiIgnoreMouse(frame);
        } else {
            FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
            UiTipSetText(frame, GmStartMenuGetText(m_command));
        }
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override { m_drag.OnPress(mouse); }
    void OnMouseMove(const FrameMouseMsg& mouse) override {
        m_drag.OnMove(frame, mouse, 8, GM_DRAG_MENU_ICON, m_command);
    }
    void OnLayout(const FramePlacedMsg& placed) override {    // opens the tooltip towards the centre of the screen
        // y grows upwards here, so a small y means the lower half of the screen.
        const bool isLeft = placed.x <= placed.parentWidth / 2, isLow = placed.y <= placed.parentHeight / 2;
        const u32 side = isLeft ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT;
        FrameSetTooltipPlacement(frame, side | (isLow ? FRAME_TIP_TOP : FRAME_TIP_BOTTOM),
                                 side | (isLow ? FRAME_TIP_BOTTOM : FRAME_TIP_TOP), {});
    }

    // Draw and Measure return a value, so that the button's procedure neither draws nor measures a label.
    intptr_t Draw(const FrameContentMsg& content) {
        constexpr u32 layer = 5, columns = 10;
        constexpr f32 cellSize = 24, imageSize = 21;
        if (!UiIsBuilding(content, layer))
            return 0;
        // Each icon has four images: normal, highlighted, pressed, and both.
        const bool isHighlighted = m_isHighlighted || FrameIsMouseOver(frame);
        const bool isPressed = CtlQuery(frame, CTL_BTN_IS_HIGHLIGHTED);
        // For example, GM_MENU_SKILLS has icon 3. Highlighted and pressed, it uses cell 4 * 3 + 1
        // + 2 = 15, which is column 5 of row 1, with its corner at texel (120, 24).
        const u32 cell = 4 * ICONS[m_command].icon + isHighlighted + 2 * isPressed;
        UiMesh mesh;
        const Vec2 corner = Vec2{f32(cell % columns), f32(cell / columns)} * cellSize;
        mesh.AddRect(content.client, UiTexels(corner, {imageSize, imageSize}, {256, 256}));
        mesh.Draw(frame, UiMaterialFromFile(GM_FILE_MENU_ICONS).get(), layer);
        return 0;
    }
    intptr_t Measure(const FrameMeasureMsg& measure) {
        *measure.size = {GM_ICON_SIZE, GM_ICON_SIZE};
        return 0;
    }
    void SetHighlighted(bool isHighlighted) {
        m_isHighlighted = isHighlighted;
        FrameInvalidate(frame);
    }
    void OnDragOver(const FrameDragMsg& drag) {
        // Other kinds of drag get no answer from the icon.
        if (drag.kind == GM_DRAG_MENU_ICON)
            *drag.accept = GM_DROP_ICON;
    }
    void OnDragMove(const FrameDragMsg& drag) { GmMenuDrag::ShowCursor(frame, drag); }
    void OnDragEnd(const FrameDragMsg& drag) {
        // This comes before the test of the answer, so that a drag that ends elsewhere also takes
        // the copy off the cursor.
        const FramePoint corner = GmMenuDrag::EndDrag(frame, drag, FrameGetParent(frame));
        if (drag.answer == GM_DROP_ICON || drag.answer == GM_DROP_MENU)
            FrameNotifyParent(frame, drag.answer == GM_DROP_ICON ? GM_ICON_NOTIFY_MOVED : GM_ICON_NOTIFY_REMOVED,
                              &corner);
    }

private:
    u32  m_command = 0;
    bool m_isHighlighted = false;
    GmMenuDrag m_drag;
};

// Destroys the previous icon first, so that two frames don't share the child id.
HFrame RecreateIcon(u32 command, HFrame parent, u32 childId) {
    FrameDestroy(FrameGetChild(parent, childId));
    return FrameCreate(parent, 0, childId, GmStartMenuIconProc, command);
}

}  // namespace

intptr_t GmStartMenuIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (!UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_NO_LABEL))
        return UiCtlInstance<CIcon>(msg, a, b);
    // The create parameter is a command number meant for CIcon, so the underlying button gets an
    // empty one instead.
    a.Ref<FrameProcQuery>().baseParam = {};
    return 0;
}

bool GmStartMenuIconIsPlaced(u32 command) {
    PrWindowPlacement placement;
    PrGetWindowPlacement(ICONS[command].placement, &placement);
    return !(placement.flags & PrPlacementDefault);
}

void GmStartMenuIconShow(u32 command, HFrame parent, u32 childId) {
    // With both size flags, GmViewApplyPlacement keeps the stored width and height instead of
    // setting them to 0.
    GmViewApplyPlacement(RecreateIcon(command, parent, childId), ICONS[command].placement,
                         UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y);
}

// Shows the icon where the player has dropped it, and stores that position.
void GmStartMenuIconPlace(u32 command, HFrame parent, u32 childId, FramePoint corner) {
    const FrameSize screen = FrameGetGeometry(parent).size;
    const HFrame icon = RecreateIcon(command, parent, childId);
    const u32 anchorFlags =
        PrComputeAnchorFlags(corner.x, corner.y, GM_ICON_SIZE, GM_ICON_SIZE, screen.width, screen.height);
    FrameSetAnchoredRect(icon, corner, {GM_ICON_SIZE, GM_ICON_SIZE}, anchorFlags | FRAME_KEEP_ON_SCREEN);
    PrWindowPlacement placement;
    // The anchors are read back from the frame, so this has to follow FrameSetAnchoredRect.
    PrMergeWindowPlacement(ICONS[command].placement, FrameGetAnchors(icon), &placement);
    PrSetWindowPlacement(ICONS[command].placement, placement);
}

void GmStartMenuIconRemove(u32 command, HFrame parent, u32 childId) {
    FrameDestroy(FrameGetChild(parent, childId));
    // The default flag makes GmStartMenuIconIsPlaced return false. This also applies to a command
    // that shares the placement, such as GM_MENU_OBSERVE and GM_MENU_STOP_OBSERVING with 44.
    PrSetWindowPlacement(ICONS[command].placement, {PrPlacementShown | PrPlacementDefault, 0, 0, 0, 0});
}

void GmMenuDrag::OnPress(const FrameMouseMsg& mouse) {
    // Pressing another button during a drag must not move the starting point or allow a second
    // drag.
    if (mouse.button != EvtButtonLeft)
        return;
    m_pressPoint = mouse.Point();
    m_hasBegun = false;
}

void GmMenuDrag::OnMove(HFrame source, const FrameMouseMsg& mouse, f32 distance, u32 kind, u32 command) {
    // The distance is a straight line: with a minimum of 8, moving by (5, 6) is about 7.8 and does
    // nothing, while (6, 6) is about 8.5 and begins the drag.
    if (m_hasBegun || !(mouse.held & 1 << EvtButtonLeft) || Vec2Length(mouse.Point() - m_pressPoint) < distance)
        return;
    // Stays set until the next left press, even after the drag has ended, so one press begins at
    // most one drag.
    m_hasBegun = true;
    // The copy has the list style, so it ignores the mouse, and it is held by its centre.
    FrameAttachToCursor(GM_ICON_IN_LIST, GmStartMenuIconProc, command, {GM_ICON_SIZE, GM_ICON_SIZE},
                        {GM_ICON_SIZE / 2, GM_ICON_SIZE / 2});
    FrameDragBegin(source, EvtButtonLeft, 0, kind, &command, sizeof command);
}

void GmMenuDrag::ShowCursor(HFrame source, const FrameDragMsg& drag) {
    GmItemShowDropCursor(source, drag.answer);
}

FramePoint GmMenuDrag::EndDrag(HFrame source, const FrameDragMsg& drag, HFrame target) {
    FrameDetachFromCursor();
    FrameClearCursor(source);
    // Half the icon's size is subtracted because the pointer holds the centre: a drop at (300,
    // 200) gives the corner (288, 188), which is then converted from the source's coordinates to
    // the target's.
    return FrameMapPoint(source, {drag.x - GM_ICON_SIZE / 2, drag.y - GM_ICON_SIZE / 2}, target);
}
