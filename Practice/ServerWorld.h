#pragma once
#include "Net/Conn/GcAccount.h"

#include <map>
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
