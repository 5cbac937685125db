#pragma once
#include "Engine/Frame/Frame.h"

// The parts of the character sheet.

intptr_t AttribStatsProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // experience, level, skill points
intptr_t AttribFactionPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t AttribTitlesPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t AttribRecordPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // the content of a view
