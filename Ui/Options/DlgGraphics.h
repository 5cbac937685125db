#pragma once
#include "Engine/Frame/Frame.h"

// The individual settings of the image quality. Each change takes effect immediately.
intptr_t DlgGraphicsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 DLG_GRAPHICS_REFRESH = 64;
constexpr u32 DLG_GRAPHICS_NOTIFY_CHANGED = 6;

// All of these settings in one step, as a quality level from 0 to 3.
void DlgGraphicsSetLevel(u32 level);
u32  DlgGraphicsGetLevel();
