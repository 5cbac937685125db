#pragma once
#include "Engine/Frame/Frame.h"

// The character's quests and the objectives of the mission. The compass leads to the selected one.
intptr_t QuestLogProc(const FrameMsg& msg, FrameArg a, FrameArg b);
