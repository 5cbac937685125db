#pragma once
#include "Engine/Frame/Frame.h"

// Replaces a page that needs the auth server while the player isn't logged in to it, and offers to log in.
intptr_t UiReauthProc(const FrameMsg& msg, FrameArg a, FrameArg b);
