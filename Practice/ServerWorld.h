#pragma once
#include "Game/Client/CharSummary.h"
#include "Engine/Path/PathApi.h"
#include "Net/Conn/GcAccount.h"
#include "Practice/Server.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"

#include <map>
#include <span>
#include <string>
#include <vector>

class ServerLink;

// What the practice servers know. They keep accounts and what is known by the characters' names.

enum : u16 { PRODUCT_SLOTS = 1, PRODUCT_RENAMES = 89 };
constexpr u32 RESULT_NAME_TAKEN = 29;

struct ServerAccount {
    GcCharacterRecord& Add(const char16_t* name, CharSummary summary);

    std::vector<GcCharacterRecord> characters;
    std::map<u16, u16> products = {{PRODUCT_SLOTS, 2}};
    u32 renamesUsed = 0;
    bool hasStoreAccount = false;
    u32 orderCount = 0;
    u8  lastKey = 0;                                // of a character
    std::vector<u8> preferences = {8, 0};           // version 8, no sections
    std::map<std::u16string, u32> friends;          // and whom the player ignores, with the list that each is on
    u32 pendingPreferencesSize = 0;                 // bytes of an upload that are still to come
};

struct ServerWorld {
    // Names count without case, but a character may change that of its own.
    bool IsNameTaken(const char16_t* name, const GcCharacterRecord* self = nullptr) const;
    CharSummary GetPlayerSummary() const;               // of the character that was chosen last
    ServerBuild& Build() { return builds[player.name]; }

    std::u16string account;                             // that has logged in last
    std::map<std::u16string, ServerAccount> accounts;   // made when they first log in
    GcCharacterRecord player = {};                      // the character that was chosen last
    // By the characters' names, as the next two; an account's has what is stored while none of them has it.
    std::map<std::u16string, ServerInventory> inventories;
    std::map<std::u16string, ServerBuild> builds;
    std::map<std::u16string, ServerQuestStates> questStates;
    bool isCreationPending = false;                     // the next game connection is for a new one
    CharSummary draft;                                  // of that one
    std::string savedBytes;                             // the file of the accounts, as it was written last
    std::map<u32, PathPtr> paths;                       // where one can walk, by the maps' files
};

// Each server has a greeting, once the channel stands, and an answer to each message.
void ServerAuthOnConnected(ServerLink& link);
void ServerAuthHandleMessage(ServerLink& link, const u32* record);
void ServerGameOnConnected(ServerLink& link);
void ServerGameHandleMessage(ServerLink& link, const u32* record);
// The result of a request, which is good for any that isn't the store's.
u32 ServerStoreHandleMessage(ServerLink& link, const u32* record);
constexpr u32 SERVER_ALREADY_ANSWERED = ~0u;            // it needs none
void ServerCreationOnConnected(ServerLink& link);
void ServerCreationHandleMessage(ServerLink& link, const u32* record);

// Takes the complete messages of the file protocol off the front.
void ServerFileHandleMessages(ServerLink& link, std::string& received);
void ServerFileSendNext(ServerLink& link);              // with the next file, when the last one has left
// Announces these bytes as a file and sends them, packed, or only the first ones of them; or as a patch of the base.
void ServerFileSend(ServerLink& link, u8 sequence, u32 versionId, std::span<const u8> bytes, u32 checksum,
                    u32 sentBytes = ~0u, std::span<const u8> base = {});
u32  ServerFileChecksum(u32 versionId, std::span<const u8> bytes);
// A version of these bytes alone, as far as a checksum can tell; above all numbers of files.
u32  ServerFileVersion(std::span<const u8> bytes);
std::vector<u8> ServerFileList(std::span<const ServerFile> files);
