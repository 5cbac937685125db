#pragma once
#include "Engine/Frame/Frame.h"

// The character's quests and the goals of the mission. The one that is selected is the one that the compass leads to.
intptr_t QuestLogProc(const FrameMsg& msg, FrameArg a, FrameArg b);
