#pragma once
#include "Engine/Frame/Frame.h"

// The pages of the vendor window for those who serve guilds. Create parameter: the VendorOffer.

intptr_t VnGuildAddServiceProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // kind 5
intptr_t VnGuildAdjustFactionProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // 6
intptr_t VnGuildRegisterProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // 8
intptr_t VnGuildTabardProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // 9
