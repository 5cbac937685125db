#pragma once
#include "Engine/Frame/Frame.h"

// Who made a campaign. The names roll up over the frame, which destroys itself behind the last.
intptr_t CreditsProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { CREDITS_CHOOSER = 0x400 };           // style: they stand in a list, under a choice of the campaigns
constexpr u32 CREDITS_SHOW = 64;                  // a: campaign, 1 to 5
