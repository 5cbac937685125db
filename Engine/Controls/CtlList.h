#pragma once
#include "Engine/Controls/CtlMsg.h"

// A line of text that can be selected in a list. Takes an encoded string.
intptr_t CtlTextSelectableProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_SELECTABLE_CENTRE = 0x1000 };
enum : u32 {
    CTL_SELECTABLE_GET_TEXT = 66,               // a: TArray<char16_t>
    CTL_SELECTABLE_LABEL = 74, CTL_SELECTABLE_LABEL_CENTRED = 75,           // draw the label
    CTL_SELECTABLE_BACKGROUND = 76,             // a: FrameContentMsg, b: whether it is selected
};
enum : u32 { CTL_SELECTABLE_NOTIFY_DOUBLE_CLICK = 8 };      // sent after CTL_ITEM_NOTIFY_CLICK

// Compares two strings without regard to case. Numbers are compared by their values, so "Item 9" comes before "Item
// 10". Returns 1 if `a` comes after `b`, -1 if it comes before it, and 0 if they are equal.
s32 CtlTextSelectableCompareNumeric(const char16_t* a, const char16_t* b);

// A list of strings with values, one of which is selected. If the entries don't fit, the list scrolls. As the content
// of a CtlView, it is as high as all its entries, and the view scrolls instead.
intptr_t CtlListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_LIST_ENTRY_DISABLED = 0x1 };   // can't be selected
struct CtlListEntry {
    u32             flags;
    intptr_t        value;
    s32             position;                   // -1: the end
    const char16_t* text;                       // encoded string
};
struct CtlListMetrics { f32 entryHeight, leftMargin, rightMargin; };
enum : u32 {
    CTL_LIST_CLEAR = 64,
    CTL_LIST_ADD = 65,                          // a: CtlListEntry
    CTL_LIST_REMOVE = 66,                       // a: value
    CTL_LIST_GET_SELECTED = 70,                 // returns the value, -1: none
    CTL_LIST_SELECT = 71,                       // a: value; sends no notification
    CTL_LIST_QUERY_METRICS = 72,                // a: CtlListMetrics
    CTL_LIST_CHOOSE_AT = 73,                    // a: FramePoint; acts as if the player clicked there
    CTL_LIST_LABEL = 83, CTL_LIST_LABEL_GREY = 84, CTL_LIST_LABEL_SELECTED = 85,
};
enum : s32 { CTL_LIST_PART_HIGHLIGHT = 1 };
enum : u32 {
    CTL_LIST_NOTIFY_SELECTED = 17,              // a: value; the player selected another entry
    CTL_LIST_NOTIFY_CHOSEN = 18,                // a: value; after a click or Enter, even on the selected entry
};
