#pragma once
#include "Engine/Frame/Frame.h"

// The credits of a campaign. The names scroll over the frame, which destroys itself after the last one.
intptr_t CreditsProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CREDITS_CHOOSER = 0x400 };           // style: a list to scroll by hand, and a choice of campaigns
constexpr u32 CREDITS_SHOW = 64;                  // a: campaign, 1 to 5
