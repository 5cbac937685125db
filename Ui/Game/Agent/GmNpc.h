#pragma once
#include "Engine/Frame/Frame.h"

// What somebody says to the player, and the answers to choose from. Create parameter: NpcTalkMsg, with a text.
intptr_t GmNpcProc(const FrameMsg& msg, FrameArg a, FrameArg b);
