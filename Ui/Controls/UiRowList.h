#pragma once
#include "Engine/Controls/CtlFrameList.h"

#include <span>

// Lists that are updated with the state of the game. The window passes all rows in order, and passes them again after
// every change. Existing rows are kept, with their state and the selection. The titles of groups are rows, too. They
// expand and collapse a group; the window leaves out or hides the rows of a collapsed one.
//
//     std::vector<UiRow> rows = {UiGroupTitle(FRIENDS, TextEncodeId(title), isOpen)};
//     for (const Friend& one : friends)
//         rows.push_back({FriendRowProc, one.id, isOpen});
//     UiListSetRows(list, rows);
struct UiRow {
    FrameProc procedure;
    u32  id;
    bool isShown = true;
    u32  style = 0;
    FrameArg param = {};                            // create parameter; by default, the id
};
constexpr u32 UI_NO_ROW = ~0u;
void   UiListSetRows(HFrame list, std::span<const UiRow> rows);         // for CtlFrameListProc; uses its user data
HFrame UiListFindRow(HFrame list, FrameProc procedure, u32 id);         // 0: none
u32    UiListGetSelected(HFrame list);              // the id; 0 for none and for the title of a group
bool   UiListIsDoubleClick(const FrameNotify& notify);

UiRow  UiGroupTitle(u32 group, const char16_t* title, bool isOpen);
bool   UiListIsGroupTitle(HFrame row);
bool   UiListIsGroupOpen(HFrame list, u32 group, bool otherwise);       // `otherwise`: if the list doesn't have it
// Returns true if this notification means that the player expanded or collapsed a group.
bool   UiListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen);

// The base procedure of a row with a highlight. Its child 0 is the highlight. Child 1, a text control that the row
// creates, gets the colour of selected items.
intptr_t UiCtlRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_ROW_TEXT = 1;

// For windows that have a list (CtlFrameListProc) and keep track of its selection themselves. `selected` becomes
// UI_NO_ROW if the row doesn't exist.
void   UiListSelect(HFrame list, u32& selected, u32 row);
// Returns true if the player selected another row.
bool   UiListUpdateChosen(const FrameNotify& notify, u32& selected);
