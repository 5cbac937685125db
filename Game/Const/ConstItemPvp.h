#pragma once
#include "Engine/Text/Text.h"

#include <span>

// Free equipment for PvP characters, and its upgrades. Each modifier contains its id in bits 20 to 29 and its values
// below them.

constexpr u32 PVP_ITEMS = 340, PVP_UPGRADES = 390;
constexpr u32 PVP_ANY_PROFESSION = 11;

struct PvpItem {
    u32 modelFile = 0;                              // 0: not offered
    u32 name = TextIdNone;
    u32 itemType = 46;
    u32 material = 0;                               // the material that dyes are applied to
    u32 profession = PVP_ANY_PROFESSION;
    u32 campaign = 0;
    u32 flags = 0;
    std::span<const u32> modifiers;
};
struct PvpUpgrade {
    u32 modelFile = 0;                              // 0: not offered
    u32 name = TextIdNone;
    u32 itemType = 46;                              // the type of item that it can be applied to
    u32 campaign = 0;
    u32 flags = 0;                                  // 0x1: never listed
    u32 value = 0;
    u32 profession = PVP_ANY_PROFESSION;
    u32 sortKey = 0;
    std::span<const u32> modifiers;
};
const PvpItem& ConstItemPvpGetItem(u32 item);
const PvpUpgrade& ConstItemPvpGetMod(u32 upgrade);
