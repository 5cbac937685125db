#pragma once
#include "Engine/Frame/Frame.h"

// Square buttons with a picture, of which a row chooses what a vendor shows. They take the styles of CtlBtnProc.
intptr_t VnProfessionButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UnlockTagButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // for a kind of upgrade

enum : u32 {
    VN_FILTER_GET = 75,                             // answers the profession or tag
    VN_FILTER_SET = 76,                             // a: it
};
