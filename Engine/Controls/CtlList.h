#pragma once
#include "Engine/Controls/CtlMsg.h"

// A line of text as an item of a select list. Create parameter: coded text.
intptr_t CtlTextSelectableProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_SELECTABLE_CENTRE = 0x1000 };
enum : u32 {
    CTL_SELECTABLE_GET_TEXT = 66,               // a: TArray<char16_t>
    CTL_SELECTABLE_LABEL = 74, CTL_SELECTABLE_LABEL_CENTRED = 75,           // labels
    CTL_SELECTABLE_BACKGROUND = 76,             // a: FrameContentMsg, b: whether it is selected
};
enum : u32 { CTL_SELECTABLE_NOTIFY_DOUBLE_CLICK = 8 };      // after the click, which is CTL_ITEM_NOTIFY_CLICK

// 1 when a comes after b, -1 before, 0 equal: "Item 9" comes before "Item 10".
s32 CtlTextSelectableCompareNumeric(const char16_t* a, const char16_t* b);

// A list of texts with values, one of them selected. It scrolls when it is higher than its frame; in a view it has its
// full height.
intptr_t CtlListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_LIST_ENTRY_GREY = 0x1 };       // cannot be chosen
struct CtlListEntry {
    u32             flags;
    intptr_t        value;
    s32             position;                   // -1: the end
    const char16_t* text;                       // coded
};
struct CtlListMetrics { f32 entryHeight, leftMargin, rightMargin; };
enum : u32 {
    CTL_LIST_CLEAR = 64,
    CTL_LIST_ADD = 65,                          // a: CtlListEntry
    CTL_LIST_REMOVE = 66,                       // a: value
    CTL_LIST_GET_SELECTED = 70,                 // answers the value, -1: none
    CTL_LIST_SELECT = 71,                       // a: value; without a notification
    CTL_LIST_QUERY_METRICS = 72,                // a: CtlListMetrics
    CTL_LIST_CHOOSE_AT = 73,                    // a: FramePoint; as a click there
    CTL_LIST_LABEL = 83, CTL_LIST_LABEL_GREY = 84, CTL_LIST_LABEL_SELECTED = 85,
};
enum : s32 { CTL_LIST_PART_HIGHLIGHT = 1 };
enum : u32 {
    CTL_LIST_NOTIFY_SELECTED = 17,              // a: value; the player moved to another one
    CTL_LIST_NOTIFY_CHOSEN = 18,                // a: value; after a click or Enter, also on the selected one
};
