#pragma once
#include "Engine/Frame/Frame.h"

// Stands in place of a page that needs the auth server while the player is not logged in to it, and offers to log in.
intptr_t UiReauthProc(const FrameMsg& msg, FrameArg a, FrameArg b);
