#pragma once
#include "Engine/Frame/Frame.h"

// The battles that a party can join in this outpost. The window sets its own title.
intptr_t PtBattleGuideProc(const FrameMsg& msg, FrameArg a, FrameArg b);
