#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// A small light that shows how good the connection is, and whether files are being fetched. Its tooltip has the
// figures.
intptr_t DnStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

void IndicatorSetDownloadAllowed(bool on);      // off while the load screen follows the downloads
std::u16string DnStatGetServerAddress();        // of the game server; empty: none
constexpr u32 DN_MEGABYTE = 1'024'000;          // as the player is told
