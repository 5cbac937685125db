#pragma once
#include "Engine/Controls/CtlFrameList.h"

#include <span>

// Lists whose rows follow the game. A window says which rows it wants, in which order, and says it again when anything
// has changed: those that the list has already stay, with their state and the selection. Groups are rows too: their
// titles open and close them, and the window leaves out or hides what lies in a closed one.
//
//     std::vector<UiRow> rows = {{UiGroupRowProc, UI_GROUP_ROW + FRIENDS}};
//     for (const Friend& one : friends)
//         rows.push_back({FriendRowProc, one.id, isOpen});
//     UiListSetRows(list, rows);
//     UiListSetGroup(list, FRIENDS, TextEncodeId(title), isOpen);
struct UiRow {
    FrameProc procedure;
    u32  id;
    bool isShown = true;
    u32  style = 0;
    FrameArg param = {};                            // create parameter; without one the id
};
void   UiListSetRows(HFrame list, std::span<const UiRow> rows);         // of CtlFrameListProc, whose user data it uses
HFrame UiListFindRow(HFrame list, FrameProc procedure, u32 id);         // 0: none
u32    UiListGetSelected(HFrame list);              // the id; 0 for none, and for the title of a group

intptr_t UiGroupRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_GROUP_ROW = 0x10000;               // + the group: the id of its title
void UiListSetGroup(HFrame list, u32 group, const char16_t* title, bool isOpen);
// Whether this notification of a list says that the player has opened or closed a group.
bool UiListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen);
bool UiListIsDoubleClick(const FrameNotify& notify);
