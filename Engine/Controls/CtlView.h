#pragma once
#include "Engine/Controls/CtlMsg.h"

// A scrollable view of one content frame, with an optional extra frame (a column header) that stays at the top. Create
// parameter: a CtlContent, or none to create the content later. Messages to the content, from 64 up, can be sent to the
// view. The view also passes on the content's notifications.
intptr_t CtlViewProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlContent {
    u32       style = 0;
    FrameProc procedure = nullptr;
    FrameArg  param;
};
enum : u32 {                                    // style; by default, the content has the size of the view
    CTL_VIEW_HORIZONTAL = 0x2000,
    CTL_VIEW_BAR_AT_LEFT = 0x4000,              // with CTL_VIEW_CHAT
    CTL_VIEW_VERTICAL = 0x8000,
    CTL_VIEW_CHAT = 0x20000,
};
struct CtlViewScroll {                          // in UI units; the largest position is maximum - page + 1
    s32 position = 0, minimum = 0, maximum = 0, page = 0;
};
enum : u32 {
    CTL_VIEW_FOLLOW = 0x7FFFFFF2,               // a: a frame in the content to show until the player scrolls
    CTL_VIEW_GET_EXTRA = 0x7FFFFFF3,            // returns the frame, 0: none
    CTL_VIEW_CREATE_EXTRA = 0x7FFFFFF4,         // a: CtlContent; returns the frame
    CTL_VIEW_CREATE_CONTENT = 0x7FFFFFF5,       // a: CtlContent; returns the frame
    CTL_VIEW_SET_STEP = 0x7FFFFFF6,             // a: below 8: lines of text, otherwise units
    CTL_VIEW_GET_CONTENT = 0x7FFFFFF7,          // returns the frame
    CTL_VIEW_GET_SCROLL = 0x7FFFFFF8,           // a: 0 vertical, 1 horizontal; b: CtlViewScroll
    CTL_VIEW_SET_VERT_POS = 0x7FFFFFF9,         // a: s32
    CTL_VIEW_SET_ACTIVE = 0x7FFFFFFA,           // a: 0 hides the scroll bars and ignores the mouse wheel
    CTL_VIEW_SET_HORZ_POS = 0x7FFFFFFB,         // a: s32
    CTL_VIEW_IS_ACTIVE = 0x7FFFFFFC,            // returns whether it is active
    CTL_VIEW_QUERY_BAR = 0x7FFFFFFD,            // a: FrameProc
    CTL_VIEW_NOTIFY_CONTENT = 0x7FFFFFFF,       // the content or its scroll range has changed
};
inline HFrame CtlViewGetContent(HFrame view) { return HFrame(FrameSendMessage(view, CTL_VIEW_GET_CONTENT)); }
inline HFrame CtlViewGetExtra(HFrame view) { return HFrame(FrameSendMessage(view, CTL_VIEW_GET_EXTRA)); }
HFrame CtlViewCreateContent(HFrame view, u32 style, FrameProc procedure, FrameArg param = {});
HFrame CtlViewCreateExtra(HFrame view, u32 style, FrameProc procedure, FrameArg param = {});
CtlViewScroll CtlViewGetVertScroll(HFrame view);
CtlViewScroll CtlViewGetHorzScroll(HFrame view);
void CtlViewSetVertScrollPos(HFrame view, s32 position);
void CtlViewSetHorzScrollPos(HFrame view, s32 position);
void CtlViewFollow(HFrame item);                // in the nearest view that contains the item, if there is one
