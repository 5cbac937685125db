#pragma once
#include "Engine/Frame/Frame.h"

// A drop list of the districts of a map.
intptr_t UiCtlDistrictProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { UI_DISTRICT_FULL_WIDTH = 0x400 };    // style
constexpr u32 UI_DISTRICT_SET_LOCATION = 64;      // a: UiLocation
constexpr u32 UI_DISTRICT_NOTIFY_CHOSEN = 6;      // a: UiLocation
