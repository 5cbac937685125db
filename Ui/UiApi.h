#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

// Small functions that all windows use.

enum UiScreenKind : u32 {
    UI_SCREEN_ACCOUNT, UI_SCREEN_LOGIN, UI_SCREEN_CHARACTERS, UI_SCREEN_CHARACTER_KIND, UI_SCREEN_CHARACTER_CREATION,
    UI_SCREEN_CHANGING,                           // between two screens before the game
    UI_SCREEN_STORE,                              // opened outside the game
    UI_SCREEN_LOADING, UI_SCREEN_GAME,
    UI_SCREEN_GAME_LEAVING,                       // the player is leaving the game
    UI_SCREEN_NONE,
};

// Events about screens, web pages and offers
constexpr FrameEvent<UiScreenKind&> UI_MSG_GET_SCREEN_KIND = 0x1000016E;    // answered by the current screen
constexpr FrameEvent<const char*> UI_MSG_OPEN_URL = 0x10000179;             // the address
constexpr FrameEvent<const char*> UI_MSG_URL_DECLINED = 0x1000017A;         // the address
constexpr FrameEvent<const char*> UI_MSG_URL_OPENED = 0x1000017B;           // the address
// True asks the player whether to leave the game for the store. False only resets the answer to UI_MSG_IS_OFFER_ASKED.
constexpr FrameEvent<bool> UI_MSG_ASK_OFFER = 0x1000017C;
constexpr FrameEvent<bool&> UI_MSG_IS_OFFER_ASKED = 0x1000017E;             // whether the player was asked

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
