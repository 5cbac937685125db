#pragma once
#include "Base/rtl/Types.h"

// Small services that every window uses.

// Game events of the shell
enum : u32 {
    UI_MSG_GET_SCREEN_KIND = 0x1000016E,          // a: UiScreenKind, written by the one that shows a screen
    UI_MSG_OPEN_URL = 0x10000179,                 // a: const char*, the address
    UI_MSG_URL_DECLINED = 0x1000017A,
    UI_MSG_URL_OPENED = 0x1000017B,
    UI_MSG_ASK_OFFER = 0x1000017C,                // a: 1 asks whether to leave the game for the store, 0 forgets it
    UI_MSG_IS_OFFER_ASKED = 0x1000017E,           // b: u32
};

enum UiScreenKind : u32 {
    UI_SCREEN_ACCOUNT, UI_SCREEN_LOGIN, UI_SCREEN_CHARACTERS, UI_SCREEN_CHARACTER_KIND, UI_SCREEN_CHARACTER_CREATION,
    UI_SCREEN_CHANGING,                           // from one to the next before the game
    UI_SCREEN_STORE,                              // opened before a character plays
    UI_SCREEN_LOADING, UI_SCREEN_GAME,
    UI_SCREEN_GAME_LEAVING,                       // the player has asked to leave it
    UI_SCREEN_NONE,
};
UiScreenKind UiApiGetScreenKind();
void UiApiLogOut();                               // what the player has just set goes to the account first

// Web pages. The player is asked first, unless that was switched off.
void UiApiOpenUrl(u32 urlId);                     // 1 to 51
void UiApiOpenUrlText(const char* address);
void UiApiOpenUrlTextW(const char16_t* address);
bool UiApiIsWikiUrl(const char* address);         // of the game's own wiki

// Where the player would like to arrive on that map: as last time, if that still exists.
void UiApiGetDistrict(u32 map, s32* region, s32* language);
u32  UiApiGetRegionTextId(s32 region);
void UiPlaySound(const char16_t* file, bool once);        // once: not while the same file sounds already
