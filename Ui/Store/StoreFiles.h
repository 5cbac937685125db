#pragma once
#include "Base/rtl/Types.h"

enum StoreFile : u32 {
    STORE_SOUND_CLICK = 175330,

    // 128 x 128, in four cells: normal, hovered, selected, and a glow
    STORE_FILE_TAB_GAMES = 200541, STORE_FILE_TAB_LEAVE = 200542, STORE_FILE_TAB_CART = 200543,
    STORE_FILE_TAB_CHECKOUT = 200544, STORE_FILE_TAB_EXTRAS = 200547,

    STORE_FILE_STRIP = 200548,                    // 256 x 64, a light that fades out to the left; blended by adding
    STORE_FILE_CODE_HINT = 200550,                // 128 x 32: where the security code is on a card
    STORE_FILE_BORDER = 200552, STORE_FILE_CART_BORDER = 200554,      // 128 x 128, in nine parts
    STORE_FILE_LINE = 200559,                     // 16 x 16, stretched to the available length
    STORE_FILE_LINK = 200561,                     // 256 x 128
    STORE_FILE_DATED_CARDS = 296977,              // 48 x 29 of 64 x 64: cards that may have a start date
    STORE_FILE_RULE = 296979,                     // 32 x 24 of 32 x 32

    STORE_FILE_PROMOTION_BACKGROUND = 327189, STORE_FILE_PROMOTION_BULLET = 327191, STORE_FILE_PROMOTION = 327193,
    STORE_FILE_PROMOTION_BANNER = 341300,         // 1024 x 256

    STORE_FILE_PHONE_STEPS = 327195,              // six of 83 x 60 in 512 x 64
    STORE_FILE_PHONE_CALL = 329731, STORE_FILE_PHONE_MESSAGE = 329733, STORE_FILE_PHONE = 329739,     // 128 x 128
    STORE_FILE_PHONE_PROVIDER = 329735,           // 128 x 44 of 128 x 64
    STORE_FILE_PHONE_NETWORKS = 329737,           // 222 x 27 of 256 x 32

    STORE_FILE_LOGO = 914'010,                    // 512 x 128
    STORE_FILE_TOP_BAR = 914'011,
    STORE_FILE_BACKDROP = 914'012,
    STORE_FILE_HIGHLIGHT = 914'013,               // 32 x 32, in nine parts
    STORE_FILE_BANNER_FILLER = 914'014,
    STORE_FILE_FIRST_MODEL = 914'020,             // five models from here on
    STORE_FILE_FIRST_BANNER = 914'030,            // 1024 x 256, one for each StoreBanner::kind
};
constexpr u32 STORE_MODEL_COUNT = 5, STORE_BANNER_COUNT = 22;

// Returns true if the file is available. Otherwise requests its download, once.
bool StoreFileLoad(u32 file);
void StoreFilePrefetch(u32 category);             // the images of all listed entries
void StoreFileClear();
