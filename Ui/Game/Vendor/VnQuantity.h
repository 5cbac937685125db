#pragma once
#include "Engine/Frame/Frame.h"

// How many pieces are meant: a multiple of its step, up to its maximum. Create parameter: a VnQuantitySetUp, or none.
intptr_t VnQuantityProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct VnQuantitySetUp { u32 step = 1, maximum = 1, value = 1; };
enum : u32 {
    VN_QUANTITY_GET = 64,                           // answers
    VN_QUANTITY_SET_STEP = 65, VN_QUANTITY_SET_MAXIMUM = 66, VN_QUANTITY_SET = 67,      // without a notification
};
enum : u32 { VN_QUANTITY_NOTIFY_CHANGED = 6 };      // a: the value

// Coded: so many times. Without a number it is the label of the control.
const char16_t* VnCountText(u32 count);
