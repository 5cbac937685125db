#pragma once
#include "Engine/Frame/Frame.h"

// Square image buttons, a row of which selects what a vendor shows. They accept the styles of CtlBtnProc.
intptr_t VnProfessionButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UnlockTagButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // for a type of upgrade

enum : u32 {
    VN_FILTER_GET = 75,                             // returns the profession or tag
    VN_FILTER_SET = 76,                             // a: the profession or tag
};
