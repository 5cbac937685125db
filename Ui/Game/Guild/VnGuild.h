#pragma once
#include "Engine/Frame/Frame.h"

// The pages of the vendor window for those who serve guilds. Create parameter: the VendorOffer.

intptr_t VnGuildAddServiceProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // kind 5
intptr_t VnGuildAdjustFactionProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // 6
intptr_t VnGuildRegisterProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // 8
intptr_t VnGuildTabardProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // 9

constexpr u32 VN_FILE_SERVICE_ICONS = 175'137;      // 256 x 256: fourteen of 64 x 64
constexpr u32 VN_FILE_EMBLEM_TILE = 61'201;         // 256 x 64: the border, the light and the ground of a tile
