#pragma once
#include "Net/Conn/GcAccount.h"
#include "Net/Msg/MsgTable.h"

// The account's state itself, for the requests that fill it. Screens use GcAccount.h.

struct GcAccountState {
    char16_t accountName[GcAccountNameSize] = {}, extraText[GcNameSize] = {};       // as typed at the last login
    char16_t characterName[GcNameSize] = {};        // the current one; empty: none
    u8  gameToken[16] = {}, valueA[16] = {};        // with which the game server knows the client
    s32 loginRegion = -1, region = -1;
    u32 kind = 0;
    u32 renamesUsed = 0;
    u32 accountNameState = 0;
    u32 onlineStatus = 1;                           // as the player has set it

    struct Masks { u64 content = 0, feature = 0; };
    Masks received, effective;                      // the second with what the account's kind adds

    struct Product { u16 id, count; };
    std::vector<Product> products;                  // by id
    std::vector<GcCharacterRecord> characters;
    std::vector<GcMessage> messages;

    std::vector<u8> preferences;                    // the server's copy
    s32 preferencesState = -1;                      // -1 unknown, 0 as the server has it, else why an upload failed

    void SetAccess(const Masks& masks, std::span<const u8> products);
    void ClearLogin();
};
extern GcAccountState g_account;

GcCharacterRecord* GcFindCharacter(const char16_t* name, bool add);
void GcAddLatency(u32 ms);
void GcClearLatency();
void GcOnServerNotice(u32 a, u32 b, const char16_t* text, const char16_t* secondText);      // both servers send them
