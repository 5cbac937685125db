#pragma once
#include "Engine/Frame/Frame.h"

// The battles that a party can join in this town. It gives itself its title.
intptr_t PtBattleGuideProc(const FrameMsg& msg, FrameArg a, FrameArg b);
