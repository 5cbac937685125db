#pragma once
#include "Engine/Controls/CtlFrameList.h"

#include <vector>

// An item of a select list or of a grouped list, as the base of its procedure. Its child 0 is the highlight; child 1,
// a text of either kind that the row makes itself, takes the colour of what is chosen.
intptr_t UiCtlRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_ROW_TEXT = 1;
constexpr u32 UI_ROW_NOTIFY_RESORT = 9;           // from a row of a grouped list: what it is ordered by has changed

// Rows under headers that open and close, of which at most one is selected. A group is there as long as it has rows.
// Create parameter: the CtlFrameListCompare of the rows, or none. The operations take the list or a view of it.
intptr_t UiCtlGroupedListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct UiListGroup {
    u32  id;
    u32  rank;                                    // groups are ordered by this, then by their titles
    const char16_t* title;                        // coded; null: it has no header
    bool isOpen = true;
};
struct UiListRow {
    u32  id;                                      // of its own in the whole list
    u32  group;
    bool isInOpenGroup;
};
constexpr u32 UI_NO_ROW = ~0u;

// A row that is there already stays, unless it has to move to another group.
void UiGroupedListAdd(HFrame list, const UiListGroup& group, u32 row, FrameProc procedure, FrameArg param = {});
void UiGroupedListRemove(HFrame list, u32 row);
void UiGroupedListClear(HFrame list);
std::vector<UiListRow> UiGroupedListGetRows(HFrame list);         // from the top
void UiGroupedListSelect(HFrame list, u32 row);                   // without a notification
u32  UiGroupedListGetSelection(HFrame list);

enum : u32 {
    UI_GROUPED_LIST_NOTIFY_SELECTED = 6,          // a: row; the player has chosen another one
    UI_GROUPED_LIST_NOTIFY_DOUBLE_CLICK = 7,      // on the selected one
    UI_GROUPED_LIST_NOTIFY_TOGGLED = 8,           // a: UiListGroup
};
