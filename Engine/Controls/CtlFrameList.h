#pragma once
#include "Engine/Controls/CtlMsg.h"

// A list of frames, from top to bottom or as its owner arranges them. Each item has an id. If several items share an
// id, it refers to the first one.
intptr_t CtlFrameListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// The same, but the player can select one of the items.
intptr_t CtlFrameListSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                    // style of CtlFrameListSelectProc
    CTL_FRAME_LIST_SELECT_NEXT = 0x2000,        // when the selected item is removed, selects the next one
    CTL_FRAME_LIST_SELECT_FIRST = 0x4000,       // selects the first item that is added to an empty list
};
enum CtlAdjacent : u32 { CTL_NEXT, CTL_PREVIOUS, CTL_FIRST, CTL_LAST };

struct CtlFrameListItem {
    u32       style;
    u32       id;
    FrameProc procedure;
    FrameArg  param;
};
struct CtlFrameListAdjacent {
    CtlAdjacent mode;
    u32         reference;                      // the id for CTL_NEXT and CTL_PREVIOUS
    // Both receive the item that was found, and can be null. If several items have the id `reference`, `*frame` says
    // which one is meant, so a loop that passes the previous result each time reaches all items.
    HFrame*     frame;
    u32*        id;
};
struct CtlFrameListRect {
    u32        id;
    FrameRect* rect;
};
struct CtlFrameListMove {
    u32 id;
    s32 position;                               // the new index, from 0; -1: the end
};
struct CtlFrameListShow {
    u32  id;
    bool shown;
};
// Returns true if `a` must come after `b`.
using CtlFrameListCompare = bool (*)(HFrame a, HFrame b);
using CtlFrameListLayout = void (*)(HFrame list, FrameSize size);
using CtlFrameListMeasure = FrameSize (*)(HFrame list, FrameSize available);

enum : u32 {
    CTL_FRAME_LIST_CLEAR = 64,
    CTL_FRAME_LIST_ADD = 65,                    // a: CtlFrameListItem; returns the frame
    CTL_FRAME_LIST_REMOVE = 66,                 // a: id
    CTL_FRAME_LIST_GET_ADJACENT = 67,           // a: CtlFrameListAdjacent; returns whether there is one
    CTL_FRAME_LIST_GET_ADJACENT_SHOWN = 68,     // the same among visible items only
    CTL_FRAME_LIST_GET_ITEM = 69,               // a: id; returns the frame, 0: none
    CTL_FRAME_LIST_GET_RECT = 70,               // a: CtlFrameListRect; in the list
    CTL_FRAME_LIST_IS_EMPTY = 71,               // returns whether it is empty
    CTL_FRAME_LIST_IS_SHOWN = 72,               // a: id; returns whether it is shown
    CTL_FRAME_LIST_MOVE = 73,                   // a: CtlFrameListMove
    CTL_FRAME_LIST_SORT = 74,
    CTL_FRAME_LIST_RESORT = 75,                 // a: id
    CTL_FRAME_LIST_SET_LAYOUT = 76,             // a: CtlFrameListLayout or null
    CTL_FRAME_LIST_SET_MEASURE = 77,            // a: CtlFrameListMeasure or null
    CTL_FRAME_LIST_SET_SORT = 78,               // a: CtlFrameListCompare or null
    CTL_FRAME_LIST_SHOW = 79,                   // a: CtlFrameListShow
    CTL_FRAME_LIST_CLEAR_SELECTION = 80,
    CTL_FRAME_LIST_GET_SELECTION = 81,          // b: u32, the id; returns whether an item is selected
    CTL_FRAME_LIST_SELECT = 82,                 // a: id of a visible item
};
enum : u32 {                                    // messages to an item of a CtlFrameListSelectProc
    CTL_ITEM_DESELECTED = 64, CTL_ITEM_SELECTED = 65,
    CTL_ITEM_NOTIFY_CLICK = 7,                  // from the item; selects it, and isn't passed on to the owner
};
struct CtlItemNotify {
    HFrame   item;
    u32      id;
    u32      code;
    FrameArg a, b;
};
enum : u32 {
    CTL_FRAME_LIST_NOTIFY_ITEM = 6,             // a: CtlItemNotify; the result is returned to the item
    CTL_FRAME_LIST_NOTIFY_DESELECTED = 7,       // a: id
    CTL_FRAME_LIST_NOTIFY_SELECTED = 8,         // a: id
};

HFrame CtlFrameListAddItem(HFrame list, u32 style, u32 id, FrameProc procedure, FrameArg param = {});
bool   CtlFrameListGetAdjacentItem(HFrame list, CtlAdjacent mode, u32 reference, HFrame* frame, u32* id);
bool   CtlFrameListGetAdjacentVisible(HFrame list, CtlAdjacent mode, u32 reference, HFrame* frame, u32* id);
HFrame CtlFrameListGetItem(HFrame list, u32 id);
FrameRect CtlFrameListGetItemRect(HFrame list, u32 id);
bool   CtlFrameListIsEmpty(HFrame list);
void   CtlFrameListMoveItem(HFrame list, u32 id, s32 position);
void   CtlFrameListResortItem(HFrame list, u32 id);
void   CtlFrameListSetSortFunc(HFrame list, CtlFrameListCompare compare);
void   CtlFrameListClearSelection(HFrame list);
bool   CtlFrameListGetSelection(HFrame list, u32* id);
void   CtlFrameListSelectItem(HFrame list, u32 id);
