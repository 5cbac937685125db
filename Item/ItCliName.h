#pragma once
#include "Base/rtl/Types.h"

// Names and descriptions of items. All are temporary encoded strings, like those of Text.h.

enum ItemNameFlag : u32 {
    ITEM_NAME_COLOR = 0x1,                          // markup for the colour of its rarity
    ITEM_NAME_QUANTITY = 0x2, ITEM_NAME_QUANTITY_2 = 0x400,         // before the name, if there are several items
    ITEM_NAME_CUSTOMIZED = 0x4,                     // followed by the owner's name, if it is customised
    ITEM_NAME_MARK = 0x10,                          // followed by a mark for ITEM_MARKED
    ITEM_NAME_ALL = 0xFF,
};
struct ItemTexts {
    const char16_t* name;
    const char16_t* description = nullptr;
};
// If `quantity` is 0, the item's own quantity is used.
ItemTexts ItCliGetItemNameEx(u32 item, u32 flags, u32 quantity = 0, u32 ownerLevel = 0);
const char16_t* ItCliBuildItemName(u32 item, u32 flags, u32 quantity = 0);
const char16_t* ItCliGetItemName(u32 item, u32 flags);              // the description below its name, or null
ItemTexts ItCliGetPvpItemName(u32 pvpItem, u32 flags);
void ItCliDescribePvpUpgrade(u32 upgrade, u32 flags, u32 modifierCount, const u32* modifiers, const char16_t** name,
                             const char16_t** description);
const char16_t* ItCliGetMaterialName(u32 material);

constexpr u32 GOLD_PER_PLATINUM = 1000;
const char16_t* ItCliFormatGold(u32 amount, bool isShort);
