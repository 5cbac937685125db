#pragma once
#include "Engine/Frame/Frame.h"

// The lower part of the skills window. It shows either the skills that are available to an agent, with its skill bar,
// or descriptions of the skills on the bar.
intptr_t GmDeckPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 DECK_PANEL_SET_AGENT = 64;            // a: agent
