#pragma once
#include "Base/rtl/Types.h"

#include <functional>

// An advertisement on the character selection screen.
struct UiOffer {
    u32 item;                                     // the store's item; STORE_ITEMS: none in particular
    u32 title, subtitle;                          // numbers of strings; 0: none
    u32 picture;                                  // 256 x 256, or 512 x 512 if it is tall
    u32 inset;                                    // columns to hide on both sides
    bool isPromotion = false, isTall = false;
};
// The content of the account: masks from GcAccount.h, and the number of products of each type.
struct UiOfferAccount {
    u64 contentMask, featureMask;
    std::function<u32(u16 product)> getProductCount;
};
// Returns the current promotion, if there is one, or else something that the account doesn't have yet. `promotions` is
// a mask from the auth server.
UiOffer UiChooseOffer(const UiOfferAccount& account, u32 promotions);
