#pragma once
#include "Engine/Frame/Frame.h"

// A question that is answered with "No" when the time is up. Takes the question as an encoded string. The owner sets
// the labels of the buttons, adds the dialog's skin and starts the countdown.
intptr_t DlgTimeoutProc(const FrameMsg& msg, FrameArg a, FrameArg b);
void DlgTimeoutStart(HFrame dialog, u32 seconds);
