/*
 * Implements a drop-down menu from a button, a popup list and its entries, and also the skin of an
 * edit box with a list attached. The button reports presses, drags and releases to the menu
 * control, which creates the list and asks its own parent to fill it with messages. The list
 * exists only while the menu is open, so its presence is the open state. A chosen entry closes the
 * menu, and its value goes to the parent. The button keeps its own open flag, which the menu
 * corrects whenever the list is destroyed or opening is refused.
 */
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Graphics/FntColor.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <algorithm>

namespace {

bool IsClick(const FrameMouseMsg& mouse) { return mouse.button == EvtButtonLeft && mouse.inside; }

class CDropMenu : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDropMenu::Add>(UI_MENU_ADD), On<&CDropMenu::AddDisabled>(UI_MENU_ADD_DISABLED),
            On<&CDropMenu::AddSeparator>(UI_MENU_ADD_SEPARATOR), On<&CDropMenu::GetButton>(UI_MENU_GET_BUTTON),
            On<&CDropMenu::Refill>(UI_MENU_REFILL), On<&CDropMenu::SetState>(UI_MENU_SET_STATE),
        };
    }

    void OnCreate(FrameArg param) override {
        const auto& button = *param.Ptr<const UiDropMenuButton>();
        // The button's procedure has no default, unlike those of entries and separators, so the
        // creator must supply one.
        ASSERT(button.procedure);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_BUTTON, button.procedure, button.param);
    }
    void OnEnable(bool enabled) override {
        // An open list would otherwise remain usable while its button is disabled.
        if (!enabled)
            Close();
        FrameEnable(Button(), enabled);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = FrameGetDesiredSize(Button(), measure.Available());
    }
    // If the click that closed the menu was on the button, releasing the mouse there must not open the menu again.
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        // The handler stays registered while the button is held, so the check repeats until a
        // frame finds the button up.
        if (EvtIsButtonDown(EvtButtonLeft))
            return;
        m_hasJustClosed = false;
        FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_BUTTON, UI_MENU_BUTTON_NOTIFY_OPEN))
            Open();
        else if (notify.Is(CHILD_BUTTON, UI_MENU_BUTTON_NOTIFY_CLOSE))
            Close();
        else if (notify.Is(CHILD_BUTTON, UI_MENU_BUTTON_NOTIFY_DRAG))
            HighlightEntry(FindEntryAt(notify.a.Ref<const FramePoint>()));
        else if (notify.Is(CHILD_BUTTON, UI_MENU_BUTTON_NOTIFY_RELEASE))
            ChooseEntry(FindEntryAt(notify.a.Ref<const FramePoint>()));
        else if (notify.Is(CHILD_LIST, FRAME_NOTIFY_DESTROYING))
            OnClosed();
        else if (notify.Is(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_ITEM))
            OnItem(notify.a.Ref<CtlItemNotify>());
        else if (notify.Is(CHILD_LIST, FRAME_NOTIFY_SIZE))
            PlaceMenu();                            // an entry was added, or its text was loaded
    }

    // Items can only be added while the menu is open, normally in answer to UI_MENU_NOTIFY_FILL,
    // because List asserts that the list exists.
    void Add(const UiDropMenuItem& item) { AddItem(item, true); }
    void AddDisabled(const UiDropMenuItem& item) { AddItem(item, false); }
    void AddSeparator(FrameArg, FrameProc procedure) {
        CtlFrameListAddItem(List(), 0, SEPARATOR, procedure ? procedure : UiCtlGroupSeparatorProc);
    }
    intptr_t GetButton(FrameArg, FrameArg b) { return CtlAnswer(b, Button()); }
    // Replaces the entries of an open menu without destroying the list, so OnClosed doesn't run. A
    // closed menu needs nothing, because Open asks for the entries anyway.
    void Refill() {
        if (!FrameGetChild(frame, CHILD_LIST))
            return;
        FrameSendMessage(List(), CTL_FRAME_LIST_CLEAR);
        FrameNotifyParent(frame, UI_MENU_NOTIFY_FILL);
    }
    void SetState(s32 state) { FrameSendMessage(Button(), UI_MENU_BUTTON_SET_STATE, state); }

private:
    enum : u32 { CHILD_BUTTON, CHILD_LIST };
    // The separate ids let PlaceMenu leave separators out of the width. Entries all share one id
    // and are told apart by their user data.
    enum : u32 { ENTRY, SEPARATOR };                // children of the list

    HFrame Button() const { return FrameGetChild(frame, CHILD_BUTTON); }
    // For callers that need an open menu. Code that may run while it is closed calls FrameGetChild
    // itself and checks for null.
    HFrame List() const {
        HFrame list = FrameGetChild(frame, CHILD_LIST);
        ASSERT(list);
        return list;
    }

    void Open() {
        // The button has already marked itself as open before notifying, so a refusal must set it
        // back.
        if (m_hasJustClosed) {
            FrameSendMessage(Button(), UI_MENU_BUTTON_SET_OPEN, false);
            return;
        }
        ASSERT(!FrameGetChild(frame, CHILD_LIST));
        HFrame list = FrameCreate(frame, FRAME_STYLE_POPUP | FRAME_STYLE_WINDOW, CHILD_LIST, CtlFrameListProc);
        FrameAddProc(list, UiCtlTipProc);
        // The list must exist by now, because the parent answers with messages that add to it.
        FrameNotifyParent(frame, UI_MENU_NOTIFY_FILL);
    }
    // Does nothing if the menu is already closed. Destroying the list leads to OnClosed, which
    // updates the button.
    void Close() {
        if (HFrame list = FrameGetChild(frame, CHILD_LIST))
            FrameDestroy(list);
    }
    // See OnFrameUpdate.
    void OnClosed() {
        m_hasJustClosed = true;
        FrameRegisterMessage(frame, FRAME_MSG_PRE_DRAW);
        // SetOpen only redraws the button and sends no notification, so this can't start another
        // round of closing.
        FrameSendMessage(Button(), UI_MENU_BUTTON_SET_OPEN, false);
    }
    void OnItem(const CtlItemNotify& item) {
        if (item.code == UI_MENU_ENTRY_NOTIFY_CLICK)
            ChooseEntry(item.item);
    }

    // Returns the enabled entry at a point that is relative to the button, or 0.
    HFrame FindEntryAt(FramePoint pointOnButton) const {
        const HFrame list = FrameGetChild(frame, CHILD_LIST);
        if (!list)
            return 0;
        // The loop doesn't stop at a match, so if entries overlapped, the last one visited would
        // win.
        HFrame found = 0;
        CtlForEachChild(list, [&](HFrame entry) {
            if (IsEnabledEntryAt(entry, pointOnButton))
                found = entry;
        });
        return found;
    }
    bool IsEnabledEntryAt(HFrame entry, FramePoint pointOnButton) const {
        // Separators and items with a procedure of their own that isn't based on the standard
        // entry can't be chosen by dragging.
        if (!FrameHasProc(entry, UiCtlDropMenuEntryProc) || !FrameIsEnabled(entry))
            return false;
        const FrameSize size = FrameGetGeometry(entry).size;
        // The point is moved into the entry's own coordinates, where the entry's rectangle starts
        // at 0, 0.
        const FramePoint pointOnEntry = FrameMapPoint(Button(), pointOnButton, entry);
        return FrameRect{0, 0, size.width, size.height}.Contains(pointOnEntry);
    }
    // Passing 0, as when the mouse is dragged off the entries, matches none of them and so clears
    // the highlight everywhere.
    void HighlightEntry(HFrame highlighted) const {
        if (const HFrame list = FrameGetChild(frame, CHILD_LIST))
            CtlForEachChild(list, [=](HFrame entry) {
                if (FrameHasProc(entry, UiCtlDropMenuEntryProc))
                    FrameSendMessage(entry, UI_MENU_ENTRY_HIGHLIGHT, entry == highlighted);
            });
    }
    void ChooseEntry(HFrame entry) {
        // Releasing the mouse over no enabled entry leaves the menu open.
        if (!entry)
            return;
        // The value must be read before Close, which destroys the entry together with the list.
        const u32 value = FrameGetUserData(entry).U32();
        Close();
        // Comes last, so the parent's handler runs when the list is already gone.
        FrameNotifyParent(frame, UI_MENU_NOTIFY_CHOSEN, value);
    }

    void AddItem(const UiDropMenuItem& item, bool enabled) {
        const FrameProc procedure = item.procedure ? item.procedure : UiCtlDropMenuEntryProc;
        HFrame entry = CtlFrameListAddItem(List(), 0, ENTRY, procedure, &item);
        // This is the value that ChooseEntry later passes to the parent.
        FrameSetUserData(entry, item.value);
        FrameEnable(entry, enabled);
    }

    // Places the menu below the button, or above it if there isn't enough space below.
    void PlaceMenu() {
        // Entries are first measured with the whole screen available, to find the width that each
        // would like to have.
        FrameSize available = FrameGetScreenSize();
        f32 width = 0;                              // without separators, which are as wide as possible
        CtlForEachChild(List(), [&](HFrame item) {
            if (FrameGetChildId(item) == ENTRY)
                width = std::max(width, FrameGetDesiredSize(item, available).width);
        });
        const FrameRect insets = FrameGetInsets(List());
        // If the widest entry wants 120 and the insets are 4 on each side, the menu is 128 wide,
        // but never wider than the screen.
        available.width = std::min(available.width, width + insets.left + insets.right);
        // The height is measured only now, because it has to belong to the final width.
        const FrameSize size = FrameGetDesiredSize(List(), available);
        // The y axis points up, and the menu's lower edge must not fall below 0 on the screen.
        // With the control's lower edge at 150, a menu 200 high would end at -50, so it goes above
        // instead.
        const bool fitsBelow = FrameMapPoint(frame, {0, -size.height}, 0).y >= 0;
        FrameSetRect(List(), {0, fitsBelow ? -size.height : FrameGetGeometry(frame).size.height}, size);
    }

    // Set when the list is destroyed, and cleared in the first frame that finds the left mouse
    // button up. Until then, Open refuses.
    bool m_hasJustClosed = false;
};

// The button that opens the menu. It flips its open flag by itself and tells its parent, which can
// overrule it with UI_MENU_BUTTON_SET_OPEN. Its create parameter is the initial state for drawing
// the icon.
class CDropMenuButton : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDropMenuButton::Highlight>(UI_MENU_BUTTON_HIGHLIGHT),
            On<&CDropMenuButton::SetState>(UI_MENU_BUTTON_SET_STATE),
            On<&CDropMenuButton::SetOpen>(UI_MENU_BUTTON_SET_OPEN),
        };
    }

    void OnCreate(FrameArg param) override {
        m_state = param.S32();
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        if (IsPlain())
            UiIgnoreMouse(frame);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 maxSide = 24;
        // Keeps the button square: 40 by 18 available gives 18 by 18, and 100 by 50 gives 24 by
        // 24.
        const f32 side = std::min({measure.width, measure.height, maxSide});
        *measure.size = {side, side};
    }
    // OnContentBuilt draws the highlight depending on the mouse, so entering and leaving both need
    // a redraw.
    void OnMouseOver(bool) override { FrameInvalidate(frame); }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (!OpensOnPress() || mouse.button != EvtButtonLeft || !FrameIsEnabledInTree(frame))
            return;
        // The drag data must be reset before Toggle, which may open the menu and so start a new
        // drag.
        m_pressPosition = mouse.Point();
        m_isDragging = false;
        Toggle();
    }
    void OnMouseMove(const FrameMouseMsg& mouse) override {
        constexpr f32 minDragDistance = 4;
        if (!m_isOpen || !OpensOnPress() || !mouse.held)
            return;
        const FramePoint point = mouse.Point();
        // Once set, the flag stays set even if the mouse returns to the start. A move by 3, 3
        // counts as a drag, since 18 is at least 16; a move by 2, 3 gives 13 and doesn't.
        m_isDragging |= Vec2LengthSq(point - m_pressPosition) >= minDragDistance * minDragDistance;
        if (m_isDragging)
            FrameNotifyParent(frame, UI_MENU_BUTTON_NOTIFY_DRAG, &point);
    }
    // Chooses an entry after dragging, or opens or closes the menu after a click.
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        // In this mode a press does nothing, and only a complete click on the button toggles the
        // menu.
        if (!OpensOnPress()) {
            if (IsClick(mouse) && FrameIsEnabledInTree(frame))
                Toggle();
            return;
        }
        // A release without dragging leaves the menu open, so that the player can click an entry
        // afterwards. If the menu was closed during the drag, nothing is chosen.
        const bool hasDragged = mouse.button == EvtButtonLeft && m_isOpen && m_isDragging;
        if (!hasDragged)
            return;
        m_isDragging = false;
        const FramePoint point = mouse.Point();
        FrameNotifyParent(frame, UI_MENU_BUTTON_NOTIFY_RELEASE, &point);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const auto drawPart = [&](s32 layer, s32 part, s32 state) {
            // Each bit of the mask stands for one layer, so layer 2 is drawn only if the bit with
            // value 4 is set.
            if (content.layers & 1u << layer)
                FrameDrawPart(frame, part, state, content.client, layer, 0);
        };
        if (!IsPlain())
            drawPart(0, m_isOpen ? UI_MENU_PART_OPEN : UI_MENU_PART_CLOSED, 0);
        drawPart(1, m_isOpen ? UI_MENU_PART_ICON_OPEN : UI_MENU_PART_ICON_CLOSED, m_state);
        // An open button shows its state through other parts and gets no highlight.
        if (!m_isOpen && (m_isHighlighted || FrameIsMouseOver(frame)))
            drawPart(2, UI_MENU_PART_HIGHLIGHT, 0);
    }

    void Highlight(bool isHighlighted) { SetField(m_isHighlighted, isHighlighted); }
    void SetState(s32 state) { SetField(m_state, state); }
    void SetOpen(bool isOpen) { SetField(m_isOpen, isOpen); }

private:
    bool IsPlain() const { return FrameTestStyle(frame, UI_MENU_BUTTON_PLAIN); }
    // With UI_MENU_PRESS, the menu opens when the mouse button is pressed, otherwise when it is released.
    bool OpensOnPress() const { return FrameTestStyle(FrameGetParent(frame), UI_MENU_PRESS); }
    void Toggle() {
        // The flag must change before the notification. If the menu refuses to open, it calls
        // SetOpen(false) during the notification, and a later assignment would overwrite that.
        SetField(m_isOpen, !m_isOpen);
        FrameNotifyParent(frame, m_isOpen ? UI_MENU_BUTTON_NOTIFY_OPEN : UI_MENU_BUTTON_NOTIFY_CLOSE);
    }
    template <typename T>
    void SetField(T& field, T value) {
        // std::exchange returns the old value, so setting the same value again causes no redraw.
        if (std::exchange(field, value) != value)
            FrameInvalidate(frame);
    }

    s32  m_state = 0;
    bool m_isHighlighted = false, m_isOpen = false;
    FramePoint m_pressPosition;
    bool m_isDragging = false;                      // the mouse has moved away from there with the button pressed
};

// The standard entry: an optional icon followed by a line of text. It can be highlighted by the
// mouse directly or, while the player drags from the button, by the menu.
class CDropMenuEntry : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDropMenuEntry::SetHighlighted>(UI_MENU_ENTRY_HIGHLIGHT),
        };
    }

    void OnCreate(FrameArg param) override {
        const auto& item = *param.Ptr<const UiDropMenuItem>();
        // Ignore the second click of a double click. The first one may have moved the menu, so the second one could hit
        // a different entry.
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        // The icon is optional, so the other methods look the child up and check it each time.
        if (item.icon)
            FrameCreate(frame, 0, CHILD_ICON, item.icon, item.iconParam);
        const HFrame text =
            FrameCreate(frame, CTL_TEXT_MIDDLE | CTL_TEXT_SINGLE_LINE | FRAME_STYLE_RESIZE_PARENT, CHILD_TEXT,
                        CtlTextProc, item.text);
        FrameSendMessage(text, CTL_TEXT_SET_EFFECTS, FONT_SHADOW_SOFT);
        // Must follow the creation of the children, because it sends the colour and the highlight
        // to them.
        UpdateColors();
    }
    void OnEnable(bool) override { UpdateColors(); }
    void OnMouseOver(bool) override { UpdateColors(); }
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        // The list passes this on to the menu as an item notification, which ends in
        // CDropMenu::ChooseEntry.
        if (IsClick(mouse) && FrameIsEnabled(frame))
            FrameNotifyParent(frame, UI_MENU_ENTRY_NOTIFY_CLICK);
    }
    void SetHighlighted(bool isHighlighted) {
        // Kept apart from the mouse-over state, so that ending one kind of highlight doesn't
        // cancel the other.
        m_isHighlightSet = isHighlighted;
        UpdateColors();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 2, 0, 2}; }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (content.layers & 1)
            UiArtDrawHighlight(frame, content.client, 0, IsHighlighted(), false);
    }
    // Uses the same margins and gap as OnMeasure. Both must change together, or the text gets more
    // or less room than was measured.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        FrameRect remaining = {0, 0, client.width, client.height};
        MarginsShrink(MARGINS_LEFT | MARGINS_RIGHT, remaining, SIDE);
        if (HFrame icon = FrameGetChild(frame, CHILD_ICON)) {
            MarginsPlaceFrame(icon, MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH, remaining);
            MarginsShrink(MARGINS_LEFT, remaining, GAP);
        }
        MarginsPlaceFrame(FrameGetChild(frame, CHILD_TEXT), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT, remaining);
    }
    // Adds up the row: an icon 16 wide and a text 80 wide need 16 + 4 + 80 + 2 * 2 = 104. Without
    // an icon, the gap is left out too.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr u32 inRow = MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
        FrameRect remaining = {0, 0, measure.width, measure.height};
        FrameSize totalSize = {};
        if (HFrame icon = FrameGetChild(frame, CHILD_ICON)) {
            MarginsMeasureFrame(icon, inRow, remaining, nullptr, totalSize);
            MarginsShrinkMeasure(MARGINS_LEFT, remaining, GAP, totalSize);
        }
        MarginsMeasureFrame(FrameGetChild(frame, CHILD_TEXT), inRow, remaining, nullptr, totalSize);
        MarginsShrinkMeasure(MARGINS_LEFT | MARGINS_RIGHT, remaining, SIDE, totalSize);
        *measure.size = totalSize;
    }

private:
    enum : u32 { CHILD_ICON, CHILD_TEXT };
    static constexpr f32 SIDE = 2, GAP = 4;

    // A disabled entry is never highlighted, even if the menu or the mouse asks for it.
    bool IsHighlighted() const { return FrameIsEnabled(frame) && (m_isHighlightSet || FrameIsMouseOver(frame)); }
    void UpdateColors() {
        GrColor color = UI_COLOR_TEXT;
        if (!FrameIsEnabled(frame))
            color = UI_COLOR_GREY;
        else if (IsHighlighted())
            color = UI_COLOR_SELECTED;
        CtlTextSetColor(FrameGetChild(frame, CHILD_TEXT), color);
        if (HFrame icon = FrameGetChild(frame, CHILD_ICON))
            FrameSendMessage(icon, UI_MENU_ICON_HIGHLIGHT, IsHighlighted());
        // The background depends on the highlight as well, so it is redrawn along with the new
        // colours.
        FrameInvalidate(frame);
    }

    bool m_isHighlightSet = false;
};

}  // namespace

intptr_t UiCtlDropMenuProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDropMenu>(msg, a, b); }
intptr_t UiCtlDropMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDropMenuButton>(msg, a, b);
}
// The menu also compares against this procedure to recognize the entries that can be highlighted
// and chosen by dragging.
intptr_t UiCtlDropMenuEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDropMenuEntry>(msg, a, b);
}

// Draws the background of an edit box in nine parts: the corners keep their size, and the other parts are stretched.
// The texture was made for a box with its list above. If the list opens below, the texture is drawn upside down.
static void DrawDropEdit(HFrame frame, const FrameDrawPartMsg& part, bool opensBelow) {
    constexpr f32 corner = 10, textureSize = 32;
    const FrameRect& rect = part.rect;
    // The edges of the columns from left to right, and those of the rows from top to bottom.
    const f32 x[] = {rect.left, rect.left + corner, rect.right - corner, rect.right};
    // The y axis points up, so these values decrease, and the corner is subtracted at the top but
    // added at the bottom.
    const f32 y[] = {rect.top, rect.top - corner, rect.bottom + corner, rect.bottom};
    // The corners take 10 / 32 = 0.3125 of the texture at each side, which leaves the part from
    // 0.3125 to 0.6875 for stretching.
    const f32 textureEdges[] = {0, corner / textureSize, 1 - corner / textureSize, 1};
    // Turned upside down, the rows run from 1 to 0 instead of from 0 to 1.
    const auto getV = [&](u32 row) { return opensBelow ? 1 - textureEdges[row] : textureEdges[row]; };
    UiMesh box;
    for (u32 row = 0; row < 3; ++row) {
        for (u32 column = 0; column < 3; ++column) {
            const FrameRect cell = {x[column], y[row + 1], x[column + 1], y[row]};
            box.AddRect(cell, {textureEdges[column], getV(row), textureEdges[column + 1], getV(row + 1)});
        }
    }
    box.Draw(frame, UiMaterialFromFile(UI_FILE_DROP_EDIT).get(), u32(part.layer));
}

// Gives the edit box of a UiCtlDropEditProc its own insets and background.
static intptr_t DropEditSkinProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr s32 backgroundPart = 0;
    constexpr f32 border = 4, borderNextToList = 2;
    // The list opens below if the box is in the upper half of its parent.
    const FrameGeometry geometry = FrameGetGeometry(msg.frame);
    // With y pointing up, a box at 70 with height 20 has its centre at 80. In a parent 100 high
    // that is above 50, so the list opens below. This is worked out for each message, so it
    // follows changes of position.
    const bool opensBelow = geometry.position.y + geometry.size.height / 2 > geometry.parentSize.height / 2;
    if (msg.message == FRAME_MSG_GET_INSETS) {
        FrameRect& insets = b.Ref<FrameRect>();
        insets = {border, border, border, border};
        // The side that faces the list gets the narrower inset.
        if (opensBelow)
            insets.bottom = borderNextToList;
        else
            insets.top = borderNextToList;
        return 0;
    }
    // The message is tested first, because the argument is a FrameDrawPartMsg only for this
    // message. Other parts are left to the default drawing.
    if (msg.message == FRAME_MSG_DRAW_PART && a.Ref<FrameDrawPartMsg>().part == backgroundPart) {
        DrawDropEdit(msg.frame, a.Ref<FrameDrawPartMsg>(), opensBelow);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlDropEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Naming the base procedure here gives the control the behaviour of a normal edit box; only
    // the insets and the background differ.
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiEditBoxClass;
        return 0;
    }
    // The base handles creation first, so the skin is added to an edit box that is already set up.
    const intptr_t result = FrameDefaultProc(msg, a, b);
    if (msg.message == FRAME_MSG_CREATE)
        FrameAddProc(msg.frame, DropEditSkinProc);
    return result;
}
