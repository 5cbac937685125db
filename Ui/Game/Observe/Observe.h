#pragma once
#include "Engine/Frame/Frame.h"

// Watching the matches of others.

intptr_t ObGameSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // the window that lists them
intptr_t ObAutoPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // the switches of the camera
intptr_t PtObservedPartiesHudProc(const FrameMsg& msg, FrameArg a, FrameArg b);   // the parties that are in view
