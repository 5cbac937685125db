#pragma once
#include "Engine/Frame/Frame.h"

// Windows for developers.
intptr_t DlgDevTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // every text style and named colour
intptr_t DlgDevSoundProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // how sounds fade with distance
