/*
 * Gives a game window's parts a base page that adds, drops, shows and queries its children, with
 * tools for the rows of a list and for small pictures. The page methods find a child by id and do
 * nothing if it is absent; those that add, remove or show a child also ask for a new layout. List
 * rows are matched by id and procedure together, and a group's title is an ordinary row whose id
 * starts at GM_GROUP_ROW. So GmListSetRows has to create a title row before GmListSetGroup can
 * fill it in.
 */
#include "Ui/Game/GmPage.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/DlgMsg.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

#include <map>

void CGmPage::Rearrange() const {
    FrameInvalidateLayout(frame);
    FrameUpdateSize(frame);
}

HFrame CGmPage::Add(u32 id, FrameProc procedure, u32 style, FrameArg param, const char16_t* name) {
    const HFrame child = FrameCreate(frame, SIZES | style, id, procedure, param, name);
    Rearrange();
    return child;
}

HFrame CGmPage::AddMarkup(u32 id, const char16_t* codedOrNull, u32 style, const char16_t* name) {
    return Add(id, CtlTextMlProc, style, codedOrNull, name);
}

HFrame CGmPage::AddLine(u32 id, const char16_t* codedOrNull, u32 style, const char16_t* name) {
    return Add(id, CtlTextProc, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | style, codedOrNull, name);
}

// The id belongs to the view, but the result is the list inside it. Drop and Show with this id
// therefore act on the whole view, while rows go into the returned frame.
HFrame CGmPage::AddList(u32 id, FrameProc list, u32 listStyle, const char16_t* name) {
    const CtlContent content = {listStyle, list};
    FrameAddProc(FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &content, name), UiWindowFrameProc);
    return ListIn(id);
}

HFrame CGmPage::AddIcon(u32 id, const GmIcon& icon, u32 style) { return Add(id, GmIconProc, style, &icon); }

HFrame CGmPage::ListIn(u32 viewId) const { return CtlViewGetContent(Child(viewId)); }

HFrame CGmPage::Ask(u32 id, const char16_t* question) {
    enum : u32 { YES = 25, NO = 26 };
    // A box that is still open under this id is destroyed first, so asking again replaces the
    // question instead of adding a second child with the same id.
    Drop(id);
    constexpr u32 style =
        u32(FRAME_STYLE_WINDOW | FRAME_STYLE_MODAL) | DLG_MSG_HAS_YES | DLG_MSG_HAS_NO | DLG_MSG_ICON_1;
    const HFrame box = FrameCreate(frame, style, id, UiDlgFrameProc, question);
    FrameAddProc(box, UiCtlDlgProc);
    FrameSendMessage(box, DLG_MSG_LABEL_YES, TextEncodeId(YES));
    FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodeId(NO));
    return box;
}

void CGmPage::Drop(u32 id) {
    if (const HFrame child = Child(id)) {
        FrameDestroy(child);
        Rearrange();
    }
}

void CGmPage::Show(u32 id, bool shown) const {
    // Acts only on a real change, so callers may repeat the same state on each update without
    // causing a new layout.
    if (const HFrame child = Child(id); child && FrameIsShown(child) != shown) {
        FrameShow(child, shown);
        Rearrange();
    }
}

void CGmPage::Enable(u32 id, bool enabled) const {
    if (const HFrame child = Child(id))
        FrameEnable(child, enabled);
}

void CGmPage::Tell(u32 id, u32 message, FrameArg a) const {
    if (const HFrame child = Child(id))
        FrameSendMessage(child, message, a);
}

// Lists

void GmListSetRows(HFrame list, std::span<const GmRow> rows) {
    // Several children may share an id if their procedures differ, hence the multimap. With
    // children 1 and 2 and the wanted rows 2 and 3, row 2 is kept, 1 is destroyed and 3 is
    // created.
    std::multimap<u32, HFrame> old;
    CtlForEachChild(list, [&](HFrame row) { old.emplace(FrameGetChildId(row), row); });
    std::vector<HFrame> kept;
    for (const GmRow& row : rows) {
        const auto [first, end] = old.equal_range(row.id);
        const auto found =
            std::find_if(first, end, [&](const auto& one) { return FrameHasProc(one.second, row.procedure); });
        // Extracting the match means that a second row with the same id and procedure can't claim
        // the same frame. Whatever is left in the map is no longer wanted.
        kept.push_back(found == end ? 0 : old.extract(found).mapped());
    }
    // The old rows still carry their places from the previous call, so the list must not sort by
    // them until all have been renumbered.
    CtlFrameListSetSortFunc(list, nullptr);
    for (const auto& [id, row] : old)
        FrameDestroy(row);
    for (u32 place = 0; place < rows.size(); ++place) {
        const GmRow& row = rows[place];
        const HFrame item =
            kept[place] ? kept[place] : CtlFrameListAddItem(list, row.style, row.id, row.procedure, row.id);
        FrameSetUserData(item, place);
        FrameShow(item, row.isShown);
    }
    // The comparison is true if the first row's place is the larger one. Places are unique, so
    // there are no ties.
    CtlFrameListSetSortFunc(list,
                            [](HFrame a, HFrame b) { return FrameGetUserData(a).U32() > FrameGetUserData(b).U32(); });
}

// If several rows match, the last one visited wins.
HFrame GmListFindRow(HFrame list, FrameProc procedure, u32 id) {
    HFrame found = 0;
    CtlForEachChild(list, [&](HFrame row) {
        if (FrameGetChildId(row) == id && FrameHasProc(row, procedure))
            found = row;
    });
    return found;
}

// A selected row with id 0 can't be told from no selection, so selectable rows need other ids.
u32 GmListGetSelected(HFrame list) {
    u32 id = 0;
    return CtlFrameListGetSelection(list, &id) && id < GM_GROUP_ROW ? id : 0;
}

// A group header as a list row. GmListSetRows passes the row's id as the create parameter, which
// is no title, so the header gets an empty one and its text comes later through GmListSetGroup.
intptr_t GmGroupRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlGroupHeaderProc)) {
        a.Ref<FrameProcQuery>().baseParam = {};
        return 0;
    }
    // A select list would take this for a click.
    if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code == UI_GROUP_HEADER_NOTIFY_DECODED)
        return b.Ref<intptr_t>() = true;
    return FrameDefaultProc(msg, a, b);
}

void GmListSetGroup(HFrame list, u32 group, const char16_t* title, bool isOpen) {
    if (const HFrame row = GmListFindRow(list, GmGroupRowProc, GM_GROUP_ROW + group)) {
        FrameSendMessage(row, UI_GROUP_HEADER_SET_TEXT, title);
        FrameSendMessage(row, UI_GROUP_HEADER_SET_OPEN, isOpen);
    }
}

bool GmListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen) {
    if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
        return false;
    const auto& item = notify.a.Ref<const CtlItemNotify>();
    // Id 0x10003 gives group 3. An ordinary row's id wraps round to a huge number here, so both
    // outputs only mean something if the result is true.
    group = item.id - GM_GROUP_ROW;
    isOpen = bool(item.a);
    return item.code == UI_GROUP_HEADER_NOTIFY_OPEN && FrameHasProc(item.item, GmGroupRowProc);
}

bool GmListIsDoubleClick(const FrameNotify& notify) {
    return notify.code == CTL_FRAME_LIST_NOTIFY_ITEM &&
           notify.a.Ref<const CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK;
}

// Small pictures

namespace {

class CIcon : public CGmPage {
public:
    void OnCreate(FrameArg param) override {
        // The icon is copied, so the caller's GmIcon need not outlive the creation.
        m_icon = param.Ref<const GmIcon>();
        if (!HasStyle(GM_ICON_BUTTON))
            LetMouseThrough();
    }
    void OnMouseOver(bool) override { FrameInvalidate(frame); }
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        // A press that is dragged off the picture before the release doesn't count as a click.
        if (mouse.button == EvtButtonLeft && mouse.inside && FrameIsEnabledInTree(frame))
            FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {f32(m_icon.sheet.cell.width), f32(m_icon.sheet.cell.height)};
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        if (!UiIsBuilding(content, layer))
            return;
        m_icon.sheet.Draw(frame, content.client, m_icon.cell, layer);
        GmDrawButtonHover(frame, content.client, layer);
    }
    void OnMessage(u32 message, FrameArg a, FrameArg) override {
        // The exchange stores the new cell and yields the old one, so setting the same cell again
        // draws nothing.
        if (message == GM_ICON_SET_CELL && std::exchange(m_icon.cell, a.U32()) != a.U32())
            FrameInvalidate(frame);
    }

private:
    GmIcon m_icon = {};
};

}  // namespace

intptr_t GmIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CIcon>(msg, a, b); }

intptr_t GmRowMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet faces = {GM_FILE_ROW_MENU, {64, 32}, {32, 16}};
    enum : u32 { CLOSED, OPEN, DISABLED };
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {f32(faces.cell.width), f32(faces.cell.height)}; return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        const bool isEnabled = FrameIsEnabledInTree(msg.frame);
        // The lit part borrows the open face, but not while the button is disabled, so that a
        // disabled one doesn't react to the pointer.
        if (part.part == UI_MENU_PART_CLOSED)
            faces.Draw(msg.frame, part.rect, isEnabled ? CLOSED : DISABLED, part.layer);
        else if (part.part == UI_MENU_PART_OPEN || (part.part == UI_MENU_PART_LIT && isEnabled))
            faces.Draw(msg.frame, part.rect, OPEN, part.layer);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

void GmDrawButtonHover(HFrame frame, const FrameRect& rect, u32 layer) {
    if (FrameIsMouseOver(frame) && FrameIsEnabledInTree(frame))
        UI_SHEET_BUTTON_GLOW.Draw(frame, rect, 0, layer);
}

bool GmIsOnTheLeft(HFrame frame) {
    // The middle of the top or bottom edge is enough, as only x matters. A frame exactly in the
    // centre counts as left.
    return FrameMapPoint(frame, {FrameGetGeometry(frame).size.width / 2, 0}, 0).x <= FrameGetScreenSize().width / 2;
}
