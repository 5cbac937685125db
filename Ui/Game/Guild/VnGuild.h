#pragma once
#include "Engine/Frame/Frame.h"

// Pages of the vendor window for guild services. Create parameter: VendorOffer.

intptr_t VnGuildAddServiceProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // VENDOR_GUILD_SERVICE
intptr_t VnGuildAdjustFactionProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // VENDOR_GUILD_FACTION
intptr_t VnGuildRegisterProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // VENDOR_GUILD_REGISTER
intptr_t VnGuildTabardProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // VENDOR_GUILD_CAPE

constexpr u32 VN_FILE_SERVICE_ICONS = 175'137;      // 256 x 256: fourteen of 64 x 64
constexpr u32 VN_FILE_EMBLEM_TILE = 61'201;         // 256 x 64: a tile's border, highlight and background
