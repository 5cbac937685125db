#pragma once
#include "Engine/Controls/CtlMsg.h"

// Pages with a row of tabs. One page is shown at a time.
intptr_t CtlPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CTL_PAGE_HIDE_SINGLE_TAB = 0x800 };
struct CtlPageEntry {
    const char16_t* label;                      // encoded string
    u32             style;
    u32             key;
    FrameProc       procedure;                  // null: only a tab, initially disabled
    FrameArg        param;                      // only valid during the call
};
struct CtlPageProcs { FrameProc area, tab; };
struct CtlPageNotify {
    u32      key;
    u32      code;
    FrameArg a;
};
enum : u32 {
    CTL_PAGE_ADD = 64,                          // a: CtlPageEntry; returns the page
    CTL_PAGE_DISABLE = 65, CTL_PAGE_ENABLE = 66,        // a: key
    CTL_PAGE_GET_CURRENT = 67,                  // returns the key
    CTL_PAGE_GET = 68,                          // a: key; returns the page, 0: none
    CTL_PAGE_GET_KEY = 69,                      // a: the tab's frame; returns the key
    CTL_PAGE_IS_ENABLED = 70,                   // a: key; returns whether it is enabled
    CTL_PAGE_SELECT = 71,                       // a: key
    CTL_PAGE_QUERY_PROCS = 72,                  // a: CtlPageProcs
};
enum : u32 {
    CTL_PAGE_NOTIFY_CHANGED = 6,                // a: key
    CTL_PAGE_NOTIFY_PAGE = 7,                   // a: CtlPageNotify; the result is returned to the page
};
HFrame CtlPageAdd(HFrame pages, const char16_t* label, u32 style, u32 key, FrameProc procedure, FrameArg param = {});
