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

// The data that all practice servers share: accounts and characters.

enum : u16 { PRODUCT_SLOTS = 1, PRODUCT_RENAMES = 89 };
constexpr u32 RESULT_NAME_TAKEN = 29;

struct ServerAccount {
    GcCharacterRecord& Add(const char16_t* name, CharSummary summary);

    std::vector<GcCharacterRecord> characters;
    std::map<u16, u16> products = {{PRODUCT_SLOTS, 2}};
    u32 renamesUsed = 0;
    bool hasStoreAccount = false;
    u32 orderCount = 0;
    u8  lastKey = 0;                                // the key of the newest character
    std::vector<u8> preferences = {8, 0};           // version 8, no sections
    std::map<std::u16string, u32> friends;          // friends and ignored players, with the list that each is on
    u32 lastFriendId = 0;                           // the id of the friend that the client received last
    u32 pendingPreferencesSize = 0;                 // total size of the preferences that the client is uploading
};

struct ServerWorld {
    // Returns true if a character has this name, ignoring case. When a character is renamed, `self` is that character.
    // The character's own name only counts if the case is the same too, so that a player can change the case.
    bool IsNameTaken(const char16_t* name, const GcCharacterRecord* self = nullptr) const;
    CharSummary GetPlayerSummary() const;
    ServerBuild& Build() { return builds[player.name]; }

    std::u16string account;                             // the one that has logged in last
    std::map<std::u16string, ServerAccount> accounts;   // each is created by its first login
    GcCharacterRecord player = {};                      // the character that was selected last
    // By character name. The storage that an account's characters share is in the inventory of the character that
    // played last, or under the account's name if there is no such character.
    std::map<std::u16string, ServerInventory> inventories;
    std::map<std::u16string, ServerBuild> builds;
    std::map<std::u16string, ServerQuestStates> questStates;
    bool isCreationPending = false;                     // the next connection to the game server creates a character
    CharSummary draft;                                  // the character that is being created
    std::string savedBytes;                             // the current content of the accounts' file
    std::map<u32, PathPtr> paths;                       // walkable areas, by the maps' file ids
};

// Each server handles the messages of its clients. The auth and game servers also send something as soon as the keys
// are exchanged.
void ServerAuthOnConnected(ServerLink& link);
void ServerAuthHandleMessage(ServerLink& link, const u32* record);
void ServerGameOnConnected(ServerLink& link);
void ServerGameHandleMessage(ServerLink& link, const u32* record);
// Returns the result of a request to the store, or success for any other request.
u32 ServerStoreHandleMessage(ServerLink& link, const u32* record);
constexpr u32 SERVER_ALREADY_ANSWERED = ~0u;            // a result that isn't sent
void ServerCreationOnConnected(ServerLink& link);
void ServerCreationHandleMessage(ServerLink& link, const u32* record);

// Handles all complete messages of the file protocol, and removes them from `received`.
void ServerFileHandleMessages(ServerLink& link, std::string& received);
// Sends the next requested file, unless the previous one is still being sent.
void ServerFileSendNext(ServerLink& link);
// Announces a file and sends its compressed bytes, or only the first `sentBytes` of them. If there is a base, the file
// is sent as a patch for it.
void ServerFileSend(ServerLink& link, u8 sequence, u32 versionId, std::span<const u8> bytes, u32 checksum,
                    u32 sentBytes = ~0u, std::span<const u8> base = {});
u32  ServerFileChecksum(u32 versionId, std::span<const u8> bytes);
// Returns a version id that depends only on the bytes. It is greater than any file id.
u32  ServerFileVersion(std::span<const u8> bytes);
std::vector<u8> ServerFileList(std::span<const ServerFile> files);
