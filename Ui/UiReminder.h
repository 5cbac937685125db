#pragma once
#include "Engine/Frame/Frame.h"

// A procedure of the root frame. Shows the hourly notices about the age rating and the time played. When the player
// wants to see an offer in the store, asks whether to leave the game for it.
intptr_t UiReminderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
