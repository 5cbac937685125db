#pragma once
#include "Engine/Controls/CtlFrameList.h"

#include <span>

// Lists whose rows follow the game. A window says which rows it wants, in which order, and says it again when anything
// has changed: those that the list has already stay, with their state and the selection. Groups are rows too: their
// titles open and close them, and the window leaves out or hides what lies in a closed one.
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
    FrameArg param = {};                            // create parameter; without one the id
};
constexpr u32 UI_NO_ROW = ~0u;
void   UiListSetRows(HFrame list, std::span<const UiRow> rows);         // of CtlFrameListProc, whose user data it uses
HFrame UiListFindRow(HFrame list, FrameProc procedure, u32 id);         // 0: none
u32    UiListGetSelected(HFrame list);              // the id; 0 for none, and for the title of a group
bool   UiListIsDoubleClick(const FrameNotify& notify);

UiRow  UiGroupTitle(u32 group, const char16_t* title, bool isOpen);
bool   UiListIsGroupTitle(HFrame row);
bool   UiListIsGroupOpen(HFrame list, u32 group, bool otherwise);       // otherwise: when it isn't in the list yet
// Whether this notification of a list says that the player has opened or closed a group.
bool   UiListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen);

// A row with a highlight, as the base of its procedure. Its child 0 is the highlight; child 1, a text of either kind
// that the row makes itself, takes the colour of what is chosen.
intptr_t UiCtlRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_ROW_TEXT = 1;

// For windows that keep what is selected themselves, in a list of CtlFrameListProc. UI_NO_ROW if that row isn't there.
void   UiListSelect(HFrame list, u32& selected, u32 row);
// Whether the player has pressed another row, which is selected now.
bool   UiListIsChosen(const FrameNotify& notify, u32& selected);
