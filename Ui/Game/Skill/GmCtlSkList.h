#pragma once
#include "Engine/Frame/Frame.h"

// Skills in groups that can be closed, as rows or icons, and the selected one on a card. How they are grouped and
// shown is the player's choice for all lists. A skill may be listed several times.
intptr_t GmCtlSkListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 SK_LIST_NO_SELECTION = 0x400;         // style: and no card

enum SkListEntryFlag : u32 { SK_ENTRY_DIM = 0x1, SK_ENTRY_KNOWN = 0x2, SK_ENTRY_UNLOCKED = 0x4 };
struct SkListEntryRecord {
    u32 skill = 0;
    u32 flags = 0;
};
// Each remembers by itself which groups are open.
enum SkListKind : u32 { SK_LIST_CAPTURE, SK_LIST_DECK, SK_LIST_TOME, SK_LIST_TRAINER, SK_LIST_UNLOCK, SK_LIST_NO_KIND };

enum : u32 {
    SK_LIST_CLEAR = 64,
    SK_LIST_ADD = 65,                               // a: SkListEntryRecord
    SK_LIST_REMOVE = 66,                            // a: skill; one of its entries, if there is any
    SK_LIST_IS_EMPTY = 67,                          // answers
    SK_LIST_GET_SELECTED = 68,                      // b: SkListEntryRecord, skill 0: none
    SK_LIST_COUNT = 69,                             // a: skill; answers
    SK_LIST_SELECT = 70,                            // a: skill
    SK_LIST_SET_AGENT = 71,                         // a: whose ranks and professions count
    SK_LIST_SET_KIND = 73,                          // a: SkListKind
    SK_LIST_SET_TITLE = 74,                         // a: coded text
    SK_LIST_GET_SCROLL = 75,                        // answers how far it is scrolled
    SK_LIST_SET_SCROLL = 76,                        // a: that, once it is long enough again
};
enum : u32 {
    SK_LIST_NOTIFY_DRAG_SIZE = 6,                   // b: FrameSize of the dragged icon, to be changed
    SK_LIST_NOTIFY_MAY_DRAG = 7,                    // b: u32, non-zero allows it
    SK_LIST_NOTIFY_SELECTED = 8,                    // a: SkListEntryRecord
};
void SkListAdd(HFrame list, const SkListEntryRecord& entry);
SkListEntryRecord SkListGetSelected(HFrame list);
void SkListSetFlags(HFrame list, u32 skill, u32 flags);     // if it is listed

// The player wants to see his own part of a sealed deck, or all of it.
constexpr u32 UI_MSG_SEALED_DECK_SHOWN = 0x1000018D;        // a: whether all
