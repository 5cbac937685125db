#pragma once
#include "Engine/Frame/Frame.h"

// Windows for developers.
intptr_t DlgDevTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // shows all text styles and named colours
intptr_t DlgDevSoundProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // adjusts how sounds fade with distance
