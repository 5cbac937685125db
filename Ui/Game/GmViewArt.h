#pragma once
#include "Base/rtl/Types.h"

// The images of the game view and its small parts, with their sizes.
enum : u32 {
    GM_FILE_LOADING = 913'000,                  // + the map's loadingImage, at most 27; 1024 x 512
    GM_FILE_LOADING_BAND = 205453,              // along the bottom
    GM_FILE_CONNECTION = 277147,                // 64 x 16: good, slow and bad connection
    GM_FILE_DOWNLOADING = 8976,                 // 16 x 16
    GM_FILE_CLEAR_TARGET = 293019,              // 64 x 16: normal, highlighted and pressed
    GM_FILE_MENU_BUTTON = 143780,               // 128 x 128: four of 128 x 27; + 1 highlighted, + 2 pressed
    GM_FILE_MENU_BACKGROUND = 143778,           // 128 x 128, in nine parts, for a button in the lower left
    GM_FILE_MENU_ICONS = 143781,                // 256 x 256: cells of 24 x 24, 4 per icon; + 1 highlighted, + 2 pressed
    GM_FILE_PROGRESS_BACKGROUND = 143005,       // 32 x 32, in nine parts
    GM_FILE_POINTER_FOE = 9077, GM_FILE_POINTER_OTHER = 9075,
};
constexpr u32 GM_LOADING_IMAGES = 27;
