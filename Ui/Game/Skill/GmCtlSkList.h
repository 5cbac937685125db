#pragma once
#include "Engine/Frame/FrEvent.h"

// Skills in groups that can be collapsed, as rows or icons, with a card for the selected skill. The player chooses the
// grouping and the view mode for all lists together. A skill can be listed several times.
intptr_t GmCtlSkListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 SK_LIST_NO_SELECTION = 0x400;         // style: also without a card

enum SkListEntryFlag : u32 { SK_ENTRY_DIM = 0x1, SK_ENTRY_KNOWN = 0x2, SK_ENTRY_UNLOCKED = 0x4 };
struct SkListEntryRecord {
    u32 skill = 0;
    u32 flags = 0;
};
// Each kind of list remembers separately which groups are expanded.
enum SkListKind : u32 { SK_LIST_CAPTURE, SK_LIST_DECK, SK_LIST_TOME, SK_LIST_TRAINER, SK_LIST_UNLOCK, SK_LIST_NO_KIND };

enum : u32 {
    SK_LIST_CLEAR = 64,
    SK_LIST_ADD = 65,                               // a: SkListEntryRecord
    SK_LIST_REMOVE = 66,                            // a: skill; removes one of its entries, if there are any
    SK_LIST_IS_EMPTY = 67,                          // returns a bool
    SK_LIST_GET_SELECTED = 68,                      // b: SkListEntryRecord, skill 0: none
    SK_LIST_COUNT = 69,                             // a: skill; returns the number of its entries
    SK_LIST_SELECT = 70,                            // a: skill
    SK_LIST_SET_AGENT = 71,                         // a: agent whose ranks and professions are used
    SK_LIST_SET_KIND = 73,                          // a: SkListKind
    SK_LIST_SET_TITLE = 74,                         // a: encoded string
    SK_LIST_GET_SCROLL = 75,                        // returns the scroll position
    SK_LIST_SET_SCROLL = 76,                        // a: scroll position, set once the list is long enough
};
enum : u32 {
    SK_LIST_NOTIFY_DRAG_SIZE = 6,                   // b: FrameSize of the dragged icon; the parent can change it
    SK_LIST_NOTIFY_MAY_DRAG = 7,                    // b: u32; the parent sets it to 1 to allow dragging
    SK_LIST_NOTIFY_SELECTED = 8,                    // a: SkListEntryRecord
};
void SkListAdd(HFrame list, const SkListEntryRecord& entry);
SkListEntryRecord SkListGetSelected(HFrame list);
void SkListSetFlags(HFrame list, u32 skill, u32 flags);     // does nothing if the skill isn't listed

// The player has chosen whether to list the whole sealed deck, or only the skills that the character can use.
constexpr FrameEvent<bool> UI_MSG_SEALED_DECK_FILTER_CHANGED = 0x1000018D;      // the whole deck
