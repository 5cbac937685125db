#pragma once
#include "Net/Conn/GcEvent.h"

#include <span>
#include <vector>

// The account, as the auth server has described it. Call these functions only in the event context that started the
// network.

void GcGetAccountName(char16_t* name, u32 capacity);
s32  GcGetLoginRegion();                                // -1 before the first login
s32  GcGetRegion();
void GcSetRegion(s32 region);                           // GcRegionCurrent changes nothing
u32  GcGetAccountKind();
u32  GcGetLoginValueE();                                // how many paid renames the player has used
void GcCountLoginValueE();
u64  GcGetContentMask(u32 effective);                   // 0: as the server sent it, 1: with the account type's extras
u64  GcGetFeatureMask(u32 effective);
u32  GcGetAccountCount(u16 productId);

// Bits of the content mask. With the PvP version of a campaign, players can only fight other players.
enum : u64 { GcCampaign1 = 0x1, GcCampaign2 = 0x2, GcCampaign3 = 0x4, GcAllCampaigns = 0x7, GcCampaign1ForPvp = 0x8 };
// Bits of the feature mask.
enum : u64 {
    GcCampaign1Extras = 0x3F80, GcExpansion = 0x20000, GcExpansionForPvp = 1ull << 32, GcMissions = 1ull << 33,
};

struct GcCharacterRecord {
    u32 state;                                          // 0, or 3600 if the character was deleted
    u32 size;
    u8  key[16];
    char16_t name[GcNameSize];
    u8  data[GcCharacterDataSize];                      // a CharSummary
    u32 refusal;                                        // why the server doesn't let the character play, or 0
};
u32  GcGetCharacter(u32 index, GcCharacterRecord* character);    // returns 0 if there are no more
void GcGetCharacterByName(const char16_t* nameOrNull, GcCharacterRecord* character);    // null: the current character
// Adds a character that a game server has created. The auth server doesn't list it before the next login.
void GcNoteCharacter(const GcCharacterRecord& character);
u32  GcIsLoggedIn();
void GcResetAccount();                                  // logs out and clears the account

u32  GcGetLatency(u32* newest, u32* mean);              // in ms; returns the mean
void GcGetStoredPreferences(std::vector<u8>& preferences);
s32  GcGetChatFilterState();                            // -1 until the server has checked the client's word list

struct GcMessage {
    u8  key[16];
    u32 value;
    char16_t name[GcNameSize], secondName[GcNameSize];
    u64 fileTime;
    char16_t text[256];
};
bool GcFindMessage(const u8 (&key)[16], GcMessage* message);
const std::vector<GcMessage>& GcGetMessages();

// The client's id and the address of the last auth server are stored in the content archive.
const u8 (&GcGetClientId())[16];
const HostAddress& GcGetRememberedAuthAddress();        // zeros if there is none
void GcRememberAuthAddress(const HostAddress& address);
