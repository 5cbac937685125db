#pragma once
#include "Net/Conn/GcAccount.h"
#include "Net/Msg/MsgTable.h"

// The account's state, for the requests that change it. The user interface uses GcAccount.h.

// States of the preferences. Other values are upload errors.
constexpr s32 GcPreferencesNotReceived = -1;
constexpr s32 GcPreferencesStored = 0;              // the server has the same ones

struct GcAccountState {
    char16_t accountName[GcAccountNameSize] = {}, extraText[GcNameSize] = {};       // as typed at the last login
    char16_t characterName[GcNameSize] = {};        // of the current character, or empty
    u8  gameToken[16] = {}, valueA[16] = {};        // identify the client to game servers
    s32 loginRegion = -1, region = -1;
    u32 kind = 0;
    u32 renamesUsed = 0;
    u32 accountNameState = 0;
    u32 onlineStatus = 1;                           // as the player has set it

    struct Masks { u64 content = 0, feature = 0; };
    Masks received, effective;                      // `effective` includes the account type's extras

    struct Product { u16 id, count; };
    std::vector<Product> products;                  // sorted by id
    std::vector<GcCharacterRecord> characters;
    std::vector<GcMessage> messages;

    std::vector<u8> preferences;                    // the server's copy
    s32 preferencesState = GcPreferencesNotReceived;

    void SetAccess(const Masks& masks, std::span<const u8> productPairs);     // each is a Product
    void ClearLogin();
};
extern GcAccountState g_account;

GcCharacterRecord* GcFindCharacter(const char16_t* name, bool addIfMissing);
void GcAddLatency(u32 ms);
void GcClearLatency();
// Handles a notice that both the auth server and the game server can send. Posts GcEventServerNotice.
void GcOnServerNotice(u32 result, u32 value, const char16_t* text, const char16_t* secondText);
