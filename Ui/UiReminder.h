#pragma once
#include "Engine/Frame/Frame.h"

// Added to the root. Shows the hourly notices about the age rating and the time played, and asks whether to leave the
// game for an offer.
intptr_t UiReminderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
