#pragma once
#include "Engine/Frame/Frame.h"

// Covers the screen while a map is downloaded and loaded. Create parameter: the map.
intptr_t LdFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 LD_FRAME_CLOSE = 64;              // fades out and destroys the frame
constexpr u32 LD_NOTIFY_STUCK = FRAME_NOTIFY_USER;      // a: whether the download has made no progress for a while
