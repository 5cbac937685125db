#pragma once
#include "Base/rtl/Types.h"

// Small functions that all windows use.

// Events about screens, web pages and offers
enum : u32 {
    UI_MSG_GET_SCREEN_KIND = 0x1000016E,          // a: UiScreenKind, set by the frame that shows the current screen
    UI_MSG_OPEN_URL = 0x10000179,                 // a: const char*, the address
    UI_MSG_URL_DECLINED = 0x1000017A,
    UI_MSG_URL_OPENED = 0x1000017B,
    UI_MSG_ASK_OFFER = 0x1000017C,                // a: 1 asks whether to leave the game for the store, 0 cancels that
    UI_MSG_IS_OFFER_ASKED = 0x1000017E,           // b: u32, receives whether the player was asked
};

enum UiScreenKind : u32 {
    UI_SCREEN_ACCOUNT, UI_SCREEN_LOGIN, UI_SCREEN_CHARACTERS, UI_SCREEN_CHARACTER_KIND, UI_SCREEN_CHARACTER_CREATION,
    UI_SCREEN_CHANGING,                           // between two screens before the game
    UI_SCREEN_STORE,                              // opened outside the game
    UI_SCREEN_LOADING, UI_SCREEN_GAME,
    UI_SCREEN_GAME_LEAVING,                       // the player is leaving the game
    UI_SCREEN_NONE,
};
UiScreenKind UiApiGetScreenKind();
void UiApiLogOut();                               // saves the player's latest settings to the account first

// Web pages. The player has to confirm first, unless that is turned off.
void UiApiOpenUrl(u32 urlId);                     // an id from 1 to 51
void UiApiOpenUrlText(const char* address);
void UiApiOpenUrlTextW(const char16_t* address);
bool UiApiIsWikiUrl(const char* address);         // whether it is in the game's own wiki

// Gets the region and the language of the district where the player should arrive on that map: the last one that the
// player used, if it still exists.
void UiApiGetDistrict(u32 map, s32* region, s32* language);
u32  UiApiGetRegionTextId(s32 region);
void UiPlaySound(const char16_t* file, bool once);        // `once`: not while the same file is playing
