#pragma once
#include "Engine/Text/Text.h"

#include <span>

// The store's products.
constexpr u32 STORE_ITEMS = 100;
struct StoreItem {
    u8  category = 0;
    u8  maximum = 1;                                // for one order
    u32 place = 0;                                  // the market where it is sold, see ConstStoreMapItemType; 0: all
    u32 name = TextIdNone;
    u32 shortName = TextIdNone;
    u32 layout = 0;
    u32 description = TextIdNone;
    u32 imageFiles[4] = {};
};
const StoreItem& ConstStoreGetItem(u32 item);
std::span<const u32> ConstStoreGetCategoryRun(u32 run);             // the products of the category with this index
u32 ConstStoreMapItemType(u32 region, u32 language);                // the market, as numbered by the store's web pages
