/*
 * Shows rows under headers as a list of lists: an outer list holds one CGroup for each group id,
 * and each CGroup holds an inner list of rows and, if it has a title, a header. CGroupedList also
 * maps each row to its group, and the map has to change together with the lists. Notifications
 * climb from a row through its CGroup, which gives them its own codes, to CGroupedList, which
 * decides the selection and tells the parent. The functions at the end reach the object through a
 * message that returns its address.
 */
#include "Ui/Controls/UiCtlGroupedList.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/UiCtlHelpers.h"

#include <map>

namespace {

constexpr u32 MSG_GET_OBJECT = FRAME_MSG_USER;

// The cast isn't checked, and both classes here answer the same message, so T has to be the class
// that the frame was made with.
template <typename T>
T& ObjectOf(HFrame frame) { return *reinterpret_cast<T*>(FrameSendMessage(frame, MSG_GET_OBJECT)); }

// An item whose text is at hand tells of it while it is made, before it is in its list.
void Resort(HFrame list, u32 id) {
    if (CtlFrameListGetItem(list, id))
        CtlFrameListResortItem(list, id);
}

// Passes on to the list what its rows and its header tell, as these:
enum : u32 { GROUP_NOTIFY_ROW = 6, GROUP_NOTIFY_TOGGLED, GROUP_NOTIFY_RESORT };

// One item of the outer list. Closing it only hides the inner list: the row frames stay, along
// with their state, and are still found by GetRows.
class CGroup : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        group = param.Ref<const UiListGroup>();
        UiIgnoreMouse(frame);
        // The inner list is made even for a group without a title, because Rows() is used for
        // every group. Such a group has no header to toggle it and keeps the isOpen it was given.
        FrameCreate(frame, SIZES | (group.isOpen ? 0 : u32(FRAME_STYLE_HIDDEN)), CHILD_ROWS, CtlFrameListProc);
        if (!group.title)
            return;
        // The record was copied, but its title still points to the caller's string. It is
        // redirected to a copy owned here, because the record is handed out again whenever the
        // group is toggled.
        m_title = group.title;
        group.title = m_title.c_str();
        FrameCreate(frame, SIZES, CHILD_HEADER, UiCtlGroupHeaderProc, group.title);
        // This sends no notification, so OnChildNotify doesn't run; the rows already got the
        // matching visibility from their style.
        Send(CHILD_HEADER, UI_GROUP_HEADER_SET_OPEN, group.isOpen);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_ROWS && notify.code == CTL_FRAME_LIST_NOTIFY_ITEM) {
            const auto& row = notify.a.Ref<CtlItemNotify>();
            // The order of rows concerns only this inner list, so the request ends here. Other row
            // notifications are passed up.
            if (row.code == UI_ROW_NOTIFY_RESORT)
                Resort(Rows(), row.id);
            else
                FrameNotifyParent(frame, GROUP_NOTIFY_ROW, &row);
        } else if (notify.childId == CHILD_HEADER && notify.code == UI_GROUP_HEADER_NOTIFY_OPEN) {
            // The new state is stored in the same step, so the record sent to the parent below
            // already has it.
            FrameShow(Rows(), group.isOpen = bool(notify.a));
            Rearrange();
            FrameNotifyParent(frame, GROUP_NOTIFY_TOGGLED, &group);
        } else if (notify.childId == CHILD_HEADER && notify.code == UI_GROUP_HEADER_NOTIFY_DECODED) {
            FrameNotifyParent(frame, GROUP_NOTIFY_RESORT);
        }
    }

    HFrame Rows() const { return Child(CHILD_ROWS); }
    // Returns the text as displayed, not the encoded string. It is empty without a header, so
    // among groups of equal rank an untitled one comes first. Since the order depends on this
    // text, the group asks to be sorted again once its title is decoded.
    std::u16string ShownTitle() const {
        TArray<char16_t> text;
        if (Child(CHILD_HEADER))
            Send(CHILD_HEADER, UI_GROUP_HEADER_GET_TEXT, &text);
        return {text.begin(), text.end()};
    }

    intptr_t GetObject(FrameArg, FrameArg) { return reinterpret_cast<intptr_t>(this); }
    static constexpr UiMessage<CGroup> MESSAGES[] = {{MSG_GET_OBJECT, &CGroup::GetObject}};

    UiListGroup group = {};

private:
    enum : u32 { CHILD_HEADER, CHILD_ROWS };
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_HEADER), UiPlacer::STACK_WIDE);
        placer.Place(Rows(), UiPlacer::STACK_WIDE);
    }

    std::u16string m_title;
};
intptr_t GroupProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGroup>(msg, a, b); }

// Returns true if the first group belongs below the second: rank 2 is behind rank 1, whatever the
// titles. Equal ranks compare titles by character code, so "Z" comes before "a". Groups that are
// equal in both are not behind each other.
bool IsGroupBehind(HFrame first, HFrame second) {
    const CGroup &a = ObjectOf<CGroup>(first), &b = ObjectOf<CGroup>(second);
    return a.group.rank != b.group.rank ? a.group.rank > b.group.rank : a.ShownTitle() > b.ShownTitle();
}

// Each step looks for the neighbour of the last id, so visit must not remove the item it is given.
template <typename Visit>
void ForEachItem(HFrame list, Visit visit) {
    HFrame item = 0;
    u32 id = 0;
    for (CtlAdjacent mode = CTL_FIRST; CtlFrameListGetAdjacentItem(list, mode, id, &item, &id); mode = CTL_NEXT)
        visit(item, id);
}

// Between operations, the map holds exactly the rows that are in the lists, a group without rows
// doesn't exist, and the selection is either UI_NO_ROW or a row in the map.
class CGroupedList : public CUiPage {
public:
    void OnCreate(FrameArg compare) override {
        // Kept for later, since the inner lists that need it are made only when Add meets a new
        // group.
        m_compare = CtlToFunction<CtlFrameListCompare>(compare);
        CtlFrameListSetSortFunc(FrameCreate(frame, SIZES | FRAME_STYLE_FILL, 0, CtlFrameListProc), IsGroupBehind);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, 0, measure); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
            return;
        // The records are nested. The outer list's record has the group as its id, and its
        // argument is what CGroup sent; for GROUP_NOTIFY_ROW that is the inner list's record, with
        // the row as its id.
        const auto& told = notify.a.Ref<CtlItemNotify>();
        if (told.code == GROUP_NOTIFY_RESORT)
            Resort(Groups(), told.id);
        else if (told.code == GROUP_NOTIFY_TOGGLED)
            FrameNotifyParent(frame, UI_GROUPED_LIST_NOTIFY_TOGGLED, told.a);
        else if (told.code == GROUP_NOTIFY_ROW)
            OnRowNotify(told.a.Ref<const CtlItemNotify>());
    }

    // If the group exists already, only its id is used: a different rank, title or isOpen has no
    // effect, so a group that the player closed stays closed. Moving row 5 from group 1 to group 2
    // removes it, and group 1 too if it is now empty, then makes group 2 if needed and adds the
    // row there as a new frame.
    void Add(const UiListGroup& group, u32 row, FrameProc procedure, FrameArg param) {
        const auto known = m_groupOfRow.find(row);
        if (known != m_groupOfRow.end() && known->second == group.id)
            return;
        // Remove forgets the selection if the moved row was the selected one. The saved id lets
        // Select restore it below and highlight the new frame.
        const u32 wasSelected = selected;
        Remove(row);
        if (!CtlFrameListGetItem(Groups(), group.id)) {
            CtlFrameListAddItem(Groups(), 0, group.id, GroupProc, &group);
            CtlFrameListSetSortFunc(RowsOf(group.id), m_compare);
        }
        m_groupOfRow[row] = group.id;
        CtlFrameListAddItem(RowsOf(group.id), 0, row, procedure, param);
        Select(wasSelected);
    }
    void Remove(u32 row) {
        // Extracting takes the entry out of the map but keeps the group id readable for the steps
        // below. An unknown row changes nothing.
        const auto known = m_groupOfRow.extract(row);
        if (!known)
            return;
        // This has to be reset, because Tell looks up the selected row in the map and would throw
        // for one that is gone. The parent isn't notified.
        if (row == selected)
            selected = UI_NO_ROW;
        FrameSendMessage(RowsOf(known.mapped()), CTL_FRAME_LIST_REMOVE, row);
        // Tested after the row is gone: removing the last row of a group also removes the group,
        // with its header.
        if (CtlFrameListIsEmpty(RowsOf(known.mapped())))
            FrameSendMessage(Groups(), CTL_FRAME_LIST_REMOVE, known.mapped());
    }
    void Clear() {
        m_groupOfRow.clear();
        selected = UI_NO_ROW;
        FrameSendMessage(Groups(), CTL_FRAME_LIST_CLEAR);
    }
    // A row that isn't in the list clears the selection. The old row is told first, so that at
    // most one is highlighted.
    void Select(u32 row) {
        Tell(selected, CTL_ITEM_DESELECTED);
        selected = m_groupOfRow.contains(row) ? row : UI_NO_ROW;
        Tell(selected, CTL_ITEM_SELECTED);
    }
    // Rows of closed groups are included, marked by isInOpenGroup. The order is that of the
    // groups, and within each group that of its rows.
    std::vector<UiListRow> GetRows() const {
        std::vector<UiListRow> rows;
        ForEachItem(Groups(), [&](HFrame item, u32 id) {
            const CGroup& group = ObjectOf<CGroup>(item);
            ForEachItem(group.Rows(), [&](HFrame, u32 row) { rows.push_back({row, id, group.group.isOpen}); });
        });
        return rows;
    }

    intptr_t GetObject(FrameArg, FrameArg) { return reinterpret_cast<intptr_t>(this); }
    static constexpr UiMessage<CGroupedList> MESSAGES[] = {{MSG_GET_OBJECT, &CGroupedList::GetObject}};

    // Change it through Select while the row exists; a direct change would leave the highlight on
    // the old row.
    u32 selected = UI_NO_ROW;

private:
    HFrame Groups() const { return Child(0); }
    HFrame RowsOf(u32 group) const { return ObjectOf<CGroup>(CtlFrameListGetItem(Groups(), group)).Rows(); }
    void Tell(u32 row, u32 message) const {
        if (row != UI_NO_ROW)
            FrameSendMessage(CtlFrameListGetItem(RowsOf(m_groupOfRow.at(row)), row), message);
    }

    // A double click on a row that isn't selected sends two notifications, first that it is
    // selected and then the double click. A single click on the selected row sends none.
    void OnRowNotify(const CtlItemNotify& row) {
        const bool isDouble = row.code == UI_ITEM_NOTIFY_DOUBLE_CLICK;
        if (row.id != selected && (isDouble || row.code == CTL_ITEM_NOTIFY_CLICK)) {
            Select(row.id);
            FrameNotifyParent(frame, UI_GROUPED_LIST_NOTIFY_SELECTED, row.id);
        }
        // The parent may have destroyed this list while it handled the selection, so this is
        // tested before the frame is used again.
        if (isDouble && IsAlive())
            FrameNotifyParent(frame, UI_GROUPED_LIST_NOTIFY_DOUBLE_CLICK);
    }

    CtlFrameListCompare m_compare = nullptr;
    std::map<u32, u32> m_groupOfRow;
};

// The two kinds of text have different messages for their colour, so the child's procedure decides
// which one is sent. A row without that child is left alone.
void ColorRow(HFrame row, bool isSelected) {
    if (HFrame text = FrameGetChild(row, UI_ROW_TEXT))
        FrameSendMessage(text, FrameHasProc(text, CtlTextMlProc) ? u32(CTL_TEXT_ML_SET_COLOR) : u32(CTL_TEXT_SET_COLOR),
                         isSelected ? &UI_COLOR_CHOSEN : &UI_COLOR_TEXT);
}

}  // namespace

intptr_t UiCtlRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameSetPriority(FrameCreate(msg.frame, FRAME_STYLE_FILL, 0, GmCtlSelectionProc), -1); break;
    case FRAME_MSG_MOUSE_OVER: ListRowSetMouseOver(msg.frame, bool(a)); break;
    // The row only reports the click. It changes its look when the list answers with
    // CTL_ITEM_SELECTED or CTL_ITEM_DESELECTED.
    case FRAME_MSG_MOUSE_DOWN: FrameClickNotify(msg.frame, a.Ref<FrameMouseMsg>()); return 0;
    case CTL_ITEM_SELECTED:
    case CTL_ITEM_DESELECTED:
        FrameSendMessage(FrameGetChild(msg.frame, 0), SELECTION_SET_SELECTED, msg.message == CTL_ITEM_SELECTED);
        ColorRow(msg.frame, msg.message == CTL_ITEM_SELECTED);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlGroupedListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CGroupedList>(msg, a, b);
}

void UiGroupedListAdd(HFrame list, const UiListGroup& group, u32 row, FrameProc procedure, FrameArg param) {
    ObjectOf<CGroupedList>(list).Add(group, row, procedure, param);
}
void UiGroupedListRemove(HFrame list, u32 row) { ObjectOf<CGroupedList>(list).Remove(row); }
void UiGroupedListClear(HFrame list) { ObjectOf<CGroupedList>(list).Clear(); }
std::vector<UiListRow> UiGroupedListGetRows(HFrame list) { return ObjectOf<CGroupedList>(list).GetRows(); }
void UiGroupedListSelect(HFrame list, u32 row) { ObjectOf<CGroupedList>(list).Select(row); }
u32  UiGroupedListGetSelection(HFrame list) { return ObjectOf<CGroupedList>(list).selected; }
