#pragma once
#include "Engine/Frame/Frame.h"

// Windows for watching the matches of other players.

intptr_t ObGameSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // the list of matches
intptr_t ObAutoPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // options for the camera
intptr_t PtObservedPartiesHudProc(const FrameMsg& msg, FrameArg a, FrameArg b);   // the parties that are visible
