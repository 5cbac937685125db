#pragma once
#include "Engine/Controls/CtlMsg.h"

// Scroll bars, and spinners, which only have the arrows. Clicks on the arrows and the track only send notifications;
// the owner sets the position.
intptr_t CtlScrollProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_SCROLL_HORIZONTAL = 0x800, CTL_SCROLL_SPINNER = 0x2000 };
enum : u32 {
    CTL_SCROLL_QUERY_ARROW = 64,                // a: FrameSize
    CTL_SCROLL_GET_PRESSED = 65,                // returns a part, 0: none
    CTL_SCROLL_GET_POS = 67,                    // returns the position
    CTL_SCROLL_GET_RANGE = 68,                  // b: CtlRange
    CTL_SCROLL_SET_POS = 72,                    // a: s32; sends no notification
    CTL_SCROLL_SET_RANGE = 73,                  // a: CtlRange
};
struct CtlRange { s32 minimum = 0, maximum = 0; };
enum : s32 {
    CTL_SCROLL_PART_BACK = 1, CTL_SCROLL_PART_FORWARD = 2, CTL_SCROLL_PART_THUMB = 3, CTL_SCROLL_PART_TRACK = 4,
};
enum : u32 {
    CTL_SCROLL_NOTIFY_FORWARD = 6, CTL_SCROLL_NOTIFY_BACK = 7,              // arrows: down or right, up or left
    CTL_SCROLL_NOTIFY_PAGE_FORWARD = 8, CTL_SCROLL_NOTIFY_PAGE_BACK = 9,
    CTL_SCROLL_NOTIFY_DRAG = 10,                                            // a: position
};
inline void CtlScrollGetRange(HFrame bar, CtlRange& range) { FrameSendMessage(bar, CTL_SCROLL_GET_RANGE, {}, &range); }

// Sliders for integer values.
intptr_t CtlSliderProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_SLIDER_VERTICAL = 0x800 };     // the minimum is at the top
enum : u32 {
    CTL_SLIDER_SET_RANGE = 64,                  // a: CtlRange
    CTL_SLIDER_SET_POS = 65,                    // a: s32; sends no notification
    CTL_SLIDER_GET_POS = 66,                    // returns the position
    CTL_SLIDER_QUERY_METRICS = 67,              // a: CtlSliderMetrics
};
struct CtlSliderMetrics { f32 track, thumbWidth, thumbHeight; };
enum : s32 { CTL_SLIDER_PART_TRACK = 1, CTL_SLIDER_PART_THUMB = 2 };
enum : u32 { CTL_SLIDER_NOTIFY_MOVE = 7, CTL_SLIDER_NOTIFY_DONE = 8 };      // a: position
