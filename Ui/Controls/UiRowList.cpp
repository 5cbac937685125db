#include "Ui/Controls/UiRowList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/UiCtlHelpers.h"

#include <map>

namespace {

constexpr u32 GROUP_ROW = 0x10000;                // the id of a group's title is this value plus the group

// The title of a group of rows.
intptr_t TitleProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlGroupHeaderProc)) {
        a.Ref<FrameProcQuery>().baseParam = {};       // UiListSetRows sets the text
        return 0;
    }
    // A list with a selection would treat this notification as a click, so mark it as handled.
    if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code == UI_GROUP_HEADER_NOTIFY_DECODED) {
        b.Ref<intptr_t>() = true;
        return true;
    }
    // Lists don't select items that ignore the mouse. The children of the title still handle it.
    if (msg.message == FRAME_MSG_CREATE)
        UiIgnoreMouse(msg.frame);
    return FrameDefaultProc(msg, a, b);
}

void ColorRow(HFrame row, bool isSelected) {
    const HFrame text = FrameGetChild(row, UI_ROW_TEXT);
    if (!text)
        return;
    const GrColor color = isSelected ? UI_COLOR_SELECTED : UI_COLOR_TEXT;
    if (FrameHasProc(text, CtlTextMlProc))
        CtlTextMlSetColor(text, color);
    else
        CtlTextSetColor(text, color);
}

// Finds the frame of a row, removes it from `frames` and returns it. Returns 0 if there is none.
HFrame TakeRowFrame(std::multimap<u32, HFrame>& frames, const UiRow& row) {
    const auto [first, end] = frames.equal_range(row.id);
    const auto found =
        std::find_if(first, end, [&](const auto& entry) { return FrameHasProc(entry.second, row.procedure); });
    return found == end ? 0 : frames.extract(found).mapped();
}

// Hides or shows a row. A title is always visible, and shows instead whether its group is open.
void UpdateRowFrame(HFrame item, const UiRow& row) {
    if (row.procedure == TitleProc) {
        FrameSendMessage(item, UI_GROUP_HEADER_SET_TEXT, row.param);
        FrameSendMessage(item, UI_GROUP_HEADER_SET_OPEN, row.isShown);
    } else {
        FrameShow(item, row.isShown);
    }
}

// The user data of a row is its position in the list.
bool IsBelow(HFrame row, HFrame otherRow) { return FrameGetUserData(row).U32() > FrameGetUserData(otherRow).U32(); }

}  // namespace

// Makes the list consist of exactly these rows. Rows that exist already keep their state.
void UiListSetRows(HFrame list, std::span<const UiRow> rows) {
    // Find the rows that exist already, and remove those that are no longer needed.
    std::multimap<u32, HFrame> unusedFrames;
    CtlForEachChild(list, [&](HFrame row) { unusedFrames.emplace(FrameGetChildId(row), row); });
    std::vector<HFrame> existingRows;
    for (const UiRow& row : rows)
        existingRows.push_back(TakeRowFrame(unusedFrames, row));
    CtlFrameListSetSortFunc(list, nullptr);    // otherwise, the list is sorted after each change
    for (const auto& [id, unusedFrame] : unusedFrames)
        FrameDestroy(unusedFrame);
    // Add the missing rows, and store the new order in the rows' user data.
    for (u32 index = 0; index < rows.size(); ++index) {
        const UiRow& row = rows[index];
        HFrame item = existingRows[index];
        if (!item) {
            const FrameArg param = row.param ? row.param : FrameArg(row.id);
            item = CtlFrameListAddItem(list, row.style, row.id, row.procedure, param);
        }
        FrameSetUserData(item, index);
        UpdateRowFrame(item, row);
    }
    CtlFrameListSetSortFunc(list, IsBelow);
}

HFrame UiListFindRow(HFrame list, FrameProc procedure, u32 id) {
    HFrame found = 0;
    CtlForEachChild(list, [&](HFrame row) {
        if (FrameGetChildId(row) == id && FrameHasProc(row, procedure))
            found = row;
    });
    return found;
}

u32 UiListGetSelected(HFrame list) {
    u32 id = 0;
    return CtlFrameListGetSelection(list, &id) && id < GROUP_ROW ? id : 0;
}

UiRow UiGroupTitle(u32 group, const char16_t* title, bool isOpen) {
    return {TitleProc, GROUP_ROW + group, isOpen, 0, title};
}

bool UiListIsGroupTitle(HFrame row) { return FrameHasProc(row, TitleProc); }

bool UiListIsGroupOpen(HFrame list, u32 group, bool otherwise) {
    const HFrame title = UiListFindRow(list, TitleProc, GROUP_ROW + group);
    return title ? FrameSendMessage(title, UI_GROUP_HEADER_IS_OPEN) != 0 : otherwise;
}

bool UiListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen) {
    if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
        return false;
    const auto& item = notify.a.Ref<const CtlItemNotify>();
    group = item.id - GROUP_ROW;
    isOpen = bool(item.a);
    return item.code == UI_GROUP_HEADER_NOTIFY_OPEN && UiListIsGroupTitle(item.item);
}

bool UiListIsDoubleClick(const FrameNotify& notify) {
    return notify.code == CTL_FRAME_LIST_NOTIFY_ITEM &&
           notify.a.Ref<const CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK;
}

// The base of rows that show whether they are selected or under the pointer.
intptr_t UiCtlRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    enum : u32 { CHILD_SELECTION };
    switch (msg.message) {
    case FRAME_MSG_CREATE: {
        constexpr s32 behindContent = -1;
        HFrame selection = FrameCreate(msg.frame, FRAME_STYLE_FILL, CHILD_SELECTION, GmCtlSelectionProc);
        FrameSetPriority(selection, behindContent);
        break;
    }
    case FRAME_MSG_MOUSE_OVER:
        FrameSendMessage(FrameGetChild(msg.frame, CHILD_SELECTION), SELECTION_SET_HOVER, bool(a));
        break;
    case FRAME_MSG_MOUSE_DOWN: FrameClickNotify(msg.frame, a.Ref<FrameMouseMsg>()); return 0;
    case CTL_ITEM_SELECTED:
    case CTL_ITEM_DESELECTED: {
        const bool isSelected = msg.message == CTL_ITEM_SELECTED;
        FrameSendMessage(FrameGetChild(msg.frame, CHILD_SELECTION), SELECTION_SET_SELECTED, isSelected);
        ColorRow(msg.frame, isSelected);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Selects a row of a list that doesn't do this itself. `selected` is the id of the selected row.
void UiListSelect(HFrame list, u32& selected, u32 newId) {
    HFrame previousItem = 0, newItem = 0;
    CtlForEachChild(list, [&](HFrame item) {
        if (UiListIsGroupTitle(item))
            return;
        if (FrameGetChildId(item) == selected)
            previousItem = item;
        if (FrameGetChildId(item) == newId)
            newItem = item;
    });
    if (newItem && newItem != previousItem)
        CtlViewFollow(newItem);
    if (previousItem)
        FrameSendMessage(previousItem, CTL_ITEM_DESELECTED);
    selected = newItem ? newId : UI_NO_ROW;
    if (newItem)
        FrameSendMessage(newItem, CTL_ITEM_SELECTED);
}

// Call this for a list's notifications. Selects the row that the player has clicked, and returns true if the selection
// has changed.
bool UiListUpdateChosen(const FrameNotify& notify, u32& selected) {
    if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
        return false;
    const auto& item = notify.a.Ref<const CtlItemNotify>();
    const bool isClick = item.code == CTL_ITEM_NOTIFY_CLICK || item.code == UI_ITEM_NOTIFY_DOUBLE_CLICK;
    if (!isClick || UiListIsGroupTitle(item.item) || item.id == selected)
        return false;
    UiListSelect(FrameGetParent(item.item), selected, item.id);
    return true;
}
