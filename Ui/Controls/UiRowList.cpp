#include "Ui/Controls/UiRowList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/UiCtlHelpers.h"

#include <map>

namespace {

constexpr u32 GROUP_ROW = 0x10000;                // the id of a group's title is this value plus the group

intptr_t TitleProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // A list with a selection would treat this notification as a click.
    if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code == UI_GROUP_HEADER_NOTIFY_DECODED)
        return b.Ref<intptr_t>() = true;
    // Lists don't select items that ignore the mouse. The children of the title still handle it.
    if (msg.message == FRAME_MSG_CREATE)
        UiIgnoreMouse(msg.frame);
    if (!UiCtlAnswerBase(msg, a, UiCtlGroupHeaderProc))
        return FrameDefaultProc(msg, a, b);
    a.Ref<FrameProcQuery>().baseParam = {};       // UiListSetRows sets the text
    return 0;
}

void ColorRow(HFrame row, bool isSelected) {
    if (HFrame text = FrameGetChild(row, UI_ROW_TEXT))
        FrameSendMessage(text, FrameHasProc(text, CtlTextMlProc) ? u32(CTL_TEXT_ML_SET_COLOR) : u32(CTL_TEXT_SET_COLOR),
                         isSelected ? &UI_COLOR_SELECTED : &UI_COLOR_TEXT);
}

// Finds the frame of a row, removes it from `frames` and returns it. Returns 0 if there is none.
HFrame TakeRowFrame(std::multimap<u32, HFrame>& frames, const UiRow& row) {
    const auto [first, end] = frames.equal_range(row.id);
    const auto found =
        std::find_if(first, end, [&](const auto& entry) { return FrameHasProc(entry.second, row.procedure); });
    return found == end ? 0 : frames.extract(found).mapped();
}

}  // namespace

// Updates the list to these rows. Rows that exist already keep their state.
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
        const FrameArg param = row.param ? row.param : FrameArg(row.id);
        HFrame item = existingRows[index];
        if (!item)
            item = CtlFrameListAddItem(list, row.style, row.id, row.procedure, param);
        FrameSetUserData(item, index);
        if (row.procedure == TitleProc) {
            FrameSendMessage(item, UI_GROUP_HEADER_SET_TEXT, row.param);
            FrameSendMessage(item, UI_GROUP_HEADER_SET_OPEN, row.isShown);
        } else {
            FrameShow(item, row.isShown);
        }
    }
    CtlFrameListSetSortFunc(list,
                            [](HFrame a, HFrame b) { return FrameGetUserData(a).U32() > FrameGetUserData(b).U32(); });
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
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameSetPriority(FrameCreate(msg.frame, FRAME_STYLE_FILL, 0, GmCtlSelectionProc), -1); break;
    case FRAME_MSG_MOUSE_OVER: FrameSendMessage(FrameGetChild(msg.frame, 0), SELECTION_SET_HOVER, bool(a)); break;
    case FRAME_MSG_MOUSE_DOWN: FrameClickNotify(msg.frame, a.Ref<FrameMouseMsg>()); return 0;
    case CTL_ITEM_SELECTED:
    case CTL_ITEM_DESELECTED:
        FrameSendMessage(FrameGetChild(msg.frame, 0), SELECTION_SET_SELECTED, msg.message == CTL_ITEM_SELECTED);
        ColorRow(msg.frame, msg.message == CTL_ITEM_SELECTED);
        return 0;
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

bool UiListUpdateChosen(const FrameNotify& notify, u32& selected) {
    if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
        return false;
    const auto& item = notify.a.Ref<const CtlItemNotify>();
    if (UiListIsGroupTitle(item.item) || item.id == selected ||
        (item.code != CTL_ITEM_NOTIFY_CLICK && item.code != UI_ITEM_NOTIFY_DOUBLE_CLICK))
        return false;
    UiListSelect(FrameGetParent(item.item), selected, item.id);
    return true;
}
