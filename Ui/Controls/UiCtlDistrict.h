#pragma once
#include "Ui/UiGame.h"

// A drop-down list of the districts of a map.
intptr_t UiCtlDistrictProc(const FrameMsg& msg, FrameArg a, FrameArg b);

UiLocation UiDistrictGetCurrent();                // where the player is

enum : u32 {                                      // style
    UI_DISTRICT_FULL_WIDTH = 0x400,
    UI_DISTRICT_TRAVELS = 0x800,                  // travels to the chosen district instead of notifying the parent
};
constexpr u32 UI_DISTRICT_SET_LOCATION = 64;      // a: UiLocation
constexpr u32 UI_DISTRICT_NOTIFY_CHOSEN = 6;      // a: UiLocation
