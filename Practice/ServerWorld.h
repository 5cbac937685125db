#pragma once
#include "Net/Conn/GcAccount.h"

#include <map>
#include <span>
#include <string>
#include <vector>

class ServerLink;

// What the practice servers know, for as long as they run.

struct ServerAccount {
    std::vector<GcCharacterRecord> characters;
    std::vector<u8> preferences = {8, 0};           // version 8, no sections
    u32 preferencesDue = 0;                         // bytes of an upload that are still to come
};

struct ServerWorld {
    std::map<std::u16string, ServerAccount> accounts;   // made when they first log in
    GcCharacterRecord player = {};                      // the character that was chosen last
};

// Each server has a greeting, once the channel stands, and an answer to each message.
void ServerAuthGreet(ServerLink& link);
void ServerAuthAnswer(ServerLink& link, const u32* record);
void ServerGameGreet(ServerLink& link);
void ServerGameAnswer(ServerLink& link, const u32* record);

// Takes the complete messages of the file protocol off the front.
void ServerFileAnswer(ServerLink& link, std::string& received);
// Announces these bytes as a file and sends them, packed, or only the first ones of them.
void ServerFileSend(ServerLink& link, u8 sequence, u32 versionId, std::span<const u8> bytes, u32 checksum,
                    u32 sentBytes = ~0u);
u32  ServerFileChecksum(u32 versionId, std::span<const u8> bytes);
