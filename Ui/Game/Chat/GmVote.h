#pragma once
#include "Engine/Frame/Frame.h"

// Reports another player to the server, with one of six reasons. Create parameter: ReportPlayerMsg.
intptr_t GmVoteProc(const FrameMsg& msg, FrameArg a, FrameArg b);
