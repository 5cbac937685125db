#pragma once
#include "Base/rtl/Types.h"

#include <functional>

// What the screen of characters advertises.
struct UiOffer {
    u32 item;                                     // of the store; STORE_ITEMS: nothing in particular
    u32 title, subtitle;                          // texts, 0: none
    u32 picture;                                  // 256 x 256, but for the tall one
    u32 inset;                                    // columns at either side that are not shown
    bool isPromotion = false, isTall = false;
};
struct UiOfferAccount {
    u64 content, features;
    std::function<u32(u16 product)> count;
};
UiOffer UiChooseOffer(const UiOfferAccount& account, u32 promotions);
