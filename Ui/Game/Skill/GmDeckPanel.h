#pragma once
#include "Engine/Frame/Frame.h"

// The lower part of the skills window: the skills that an agent can have over its bar, or those of the bar described.
intptr_t GmDeckPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 DECK_PANEL_SET_AGENT = 64;            // a: agent
