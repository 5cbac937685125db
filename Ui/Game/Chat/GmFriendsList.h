#pragma once
#include "Engine/Frame/Frame.h"

// The window with friends, ignored players and players met recently, and the player's own status.
intptr_t GmFriendsListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
