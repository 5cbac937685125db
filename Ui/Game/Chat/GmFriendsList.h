#pragma once
#include "Engine/Frame/Frame.h"

// The window of friends, ignored players and those met, with the player's own status.
intptr_t GmFriendsListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
