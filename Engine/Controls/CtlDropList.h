#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Controls/CtlMsg.h"

// Shows the selected item of a list, which opens when the control is clicked.
intptr_t CtlDropListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlDropListItem {
    const char16_t* text;                       // encoded string
    intptr_t        value;
};
struct CtlDropListText {
    s32               index;
    TArray<char16_t>* text;
};
struct CtlDropListValue {
    s32      index;                             // -1: the selected one
    intptr_t value;
};
struct CtlDropListMetrics {
    f32       arrowWidth, entryHeight;
    FrameProc list, view;                       // procedures of the pop-up
    u32       maxRows;
    FrameProc border = nullptr;                 // drawn over the view
};
// Returns true if the first item must come after the second one.
using CtlDropListCompare = bool (*)(const char16_t* firstText, intptr_t firstValue, const char16_t* secondText,
                                    intptr_t secondValue);

enum : u32 {
    CTL_DROP_LIST_ADD = 64,                     // a: CtlDropListItem; returns its index
    CTL_DROP_LIST_ADD_DISABLED = 65,            // a: CtlDropListItem, which can't be selected
    CTL_DROP_LIST_CLEAR = 66,
    CTL_DROP_LIST_CLOSE = 67,
    CTL_DROP_LIST_GET_COUNT = 68,               // returns the number of items
    CTL_DROP_LIST_QUERY_METRICS = 69,           // a: CtlDropListMetrics
    CTL_DROP_LIST_GET_SELECTED = 70,            // returns the index, -1: none
    CTL_DROP_LIST_GET_TEXT = 71,                // a: CtlDropListText
    CTL_DROP_LIST_GET_VALUE = 72,               // a: CtlDropListValue; returns the value, 0: none
    CTL_DROP_LIST_OPEN = 73,
    CTL_DROP_LIST_SET_WIDTH = 74,               // a: f32, of the pop-up
    CTL_DROP_LIST_SELECT = 75,                  // a: index, -1: none; sends no notification
    CTL_DROP_LIST_SET_SORT = 76,                // a: CtlDropListCompare or null
    CTL_DROP_LIST_SET_VALUE = 77,               // a: CtlDropListValue
    CTL_DROP_LIST_LABEL = 78,                   // draws a label
};
enum : u32 {
    CTL_DROP_LIST_NOTIFY_CHOSEN = 6,            // a: index
    CTL_DROP_LIST_NOTIFY_OPENING = 8,           // opened by the player; items can still be changed
};
s32  CtlDropListAddItem(HFrame list, const char16_t* text, intptr_t value);
s32  CtlDropListAddDisabledItem(HFrame list, const char16_t* text, intptr_t value);
void CtlDropListGetItemText(HFrame list, s32 index, TArray<char16_t>& text);
intptr_t CtlDropListGetValue(HFrame list, s32 index = -1);
s32  CtlDropListSelectValue(HFrame list, intptr_t value);       // returns the item's index, or -1 if none has the value
