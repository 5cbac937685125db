#pragma once
#include "Net/Conn/GcEvent.h"

#include <span>
#include <vector>

// What the auth server has said about the account. It belongs to the event context in which the network was started.

void GcGetAccountName(char16_t* out, u32 n);
s32  GcGetLoginRegion();                                // -1 before the first login
s32  GcGetRegion();
void GcSetRegion(s32 region);                           // GcRegionCurrent changes nothing
u32  GcGetAccountKind();
u32  GcGetLoginValueE();                                // paid renames that were used
void GcCountLoginValueE();
u64  GcGetContentMask(u32 effective);                   // 0: as the server sent it
u64  GcGetFeatureMask(u32 effective);
u32  GcGetAccountCount(u16 productId);

// Bits of the first mask, and of the second. What is for PvP lets one only fight other players.
enum : u64 { GcCampaign1 = 0x1, GcCampaign2 = 0x2, GcCampaign3 = 0x4, GcAllCampaigns = 0x7, GcCampaign1ForPvp = 0x8 };
enum : u64 {
    GcCampaign1Extras = 0x3F80, GcExpansion = 0x20000, GcExpansionForPvp = 1ull << 32, GcMissions = 1ull << 33,
};

struct GcCharacterRecord {
    u32 state;                                          // 0, or 3600 once it is deleted
    u32 size;
    u8  key[16];
    char16_t name[GcNameSize];
    u8  data[GcCharacterDataSize];                      // its summary
    u32 refusal;                                        // why the server does not let it play
};
u32  GcGetCharacter(u32 index, GcCharacterRecord* out);         // 0 past the end
void GcGetCharacterByName(const char16_t* nameOrNull, GcCharacterRecord* out);     // null: the current one
void GcNoteCharacter(const GcCharacterRecord& made);    // by a game server; the auth server lists it at the next login
u32  GcIsLoggedIn();
void GcResetAccount();                                  // logs out and forgets it

u32  GcGetLatency(u32* newest, u32* mean);              // ms; returns the mean
void GcGetStoredPreferences(std::vector<u8>& out);
s32  GcGetChatFilterState();                            // -1 until the server has answered the check of the word list

struct GcMessage {
    u8  key[16];
    u32 value;
    char16_t name[GcNameSize], secondName[GcNameSize];
    u64 fileTime;
    char16_t text[256];
};
bool GcFindMessage(const u8 (&key)[16], GcMessage* out);
const std::vector<GcMessage>& GcGetMessages();

// Kept in the archive.
const u8 (&GcGetClientId())[16];
const HostAddress& GcGetRememberedAuthAddress();        // zeros for none
void GcRememberAuthAddress(const HostAddress& address);
