#pragma once
#include "Engine/Frame/Frame.h"

// Shown instead of a page that needs the auth server, as long as the player isn't logged in there. Has a button for
// logging in.
intptr_t UiReauthProc(const FrameMsg& msg, FrameArg a, FrameArg b);
