#pragma once
#include "Engine/Frame/Frame.h"

// A control for the number of pieces to trade: a multiple of the step, up to the maximum. Create parameter: a
// VnQuantitySetUp, or none.
intptr_t VnQuantityProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct VnQuantitySetUp { u32 step = 1, maximum = 1, value = 1; };
enum : u32 {
    VN_QUANTITY_GET = 64,                           // returns the value
    VN_QUANTITY_SET_STEP = 65, VN_QUANTITY_SET_MAXIMUM = 66, VN_QUANTITY_SET = 67,      // these send no notification
};
enum : u32 { VN_QUANTITY_NOTIFY_CHANGED = 6 };      // a: the value

// Returns a number of pieces as an encoded string, such as "x5". The control's label is the same text without the
// number.
const char16_t* VnCountText(u32 count);
