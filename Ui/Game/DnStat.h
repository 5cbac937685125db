#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// A small indicator for the quality of the connection and for running downloads. Its tooltip has the details.
intptr_t DnStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

void IndicatorSetDownloadAllowed(bool on);      // off while the load screen shows the progress
std::u16string DnStatGetServerAddress();        // of the game server; empty if there is none
constexpr u32 DN_MEGABYTE = 1'024'000;          // the unit for displayed download sizes
