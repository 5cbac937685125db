#include "Ui/Controls/UiRowList.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/UiCtlHelpers.h"

#include <map>

void UiListSetRows(HFrame list, std::span<const UiRow> rows) {
    std::multimap<u32, HFrame> old;
    CtlForEachChild(list, [&](HFrame row) { old.emplace(FrameGetChildId(row), row); });
    std::vector<HFrame> kept;
    for (const UiRow& row : rows) {
        const auto [first, end] = old.equal_range(row.id);
        const auto found =
            std::find_if(first, end, [&](const auto& one) { return FrameHasProc(one.second, row.procedure); });
        kept.push_back(found == end ? 0 : old.extract(found).mapped());
    }
    CtlFrameListSetSortFunc(list, nullptr);
    for (const auto& [id, row] : old)
        FrameDestroy(row);
    for (u32 place = 0; place < rows.size(); ++place) {
        const UiRow& row = rows[place];
        const FrameArg param = row.param ? row.param : FrameArg(row.id);
        const HFrame item =
            kept[place] ? kept[place] : CtlFrameListAddItem(list, row.style, row.id, row.procedure, param);
        FrameSetUserData(item, place);
        FrameShow(item, row.isShown);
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
    return CtlFrameListGetSelection(list, &id) && id < UI_GROUP_ROW ? id : 0;
}

intptr_t UiGroupRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlGroupHeaderProc)) {
        a.Ref<FrameProcQuery>().baseParam = {};
        return 0;
    }
    // A select list would take this for a click.
    if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code == UI_GROUP_HEADER_NOTIFY_DECODED)
        return b.Ref<intptr_t>() = true;
    return FrameDefaultProc(msg, a, b);
}

void UiListSetGroup(HFrame list, u32 group, const char16_t* title, bool isOpen) {
    if (const HFrame row = UiListFindRow(list, UiGroupRowProc, UI_GROUP_ROW + group)) {
        FrameSendMessage(row, UI_GROUP_HEADER_SET_TEXT, title);
        FrameSendMessage(row, UI_GROUP_HEADER_SET_OPEN, isOpen);
    }
}

bool UiListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen) {
    if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
        return false;
    const auto& item = notify.a.Ref<const CtlItemNotify>();
    group = item.id - UI_GROUP_ROW;
    isOpen = bool(item.a);
    return item.code == UI_GROUP_HEADER_NOTIFY_OPEN && FrameHasProc(item.item, UiGroupRowProc);
}

bool UiListIsDoubleClick(const FrameNotify& notify) {
    return notify.code == CTL_FRAME_LIST_NOTIFY_ITEM &&
           notify.a.Ref<const CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK;
}
