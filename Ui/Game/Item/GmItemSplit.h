#pragma once
#include "Engine/Frame/Frame.h"

// Asks how many items to take from a stack, then closes. Create parameter: an ItemSplitRecord. The caller has to add
// UiCtlDlgProc to the new frame, which makes it look like a window.
intptr_t GmItemSplitProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct ItemSplitRecord { u32 item; const char16_t *ok, *prompt; };
struct ItemSplitTarget { u32 first = 0, second = 0; };      // two values that are stored for the owner
enum : u32 {
    ITEM_SPLIT_GET_TARGET = 64,                     // b: ItemSplitTarget
    ITEM_SPLIT_SET_TARGET = 65,                     // a: ItemSplitTarget
};
struct ItemSplitResult { u32 item, quantity; };
enum : u32 { ITEM_SPLIT_NOTIFY_CHOSEN = 6 };        // a: ItemSplitResult
