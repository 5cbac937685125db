#pragma once
#include "Base/rtl/Types.h"

#include <string>

class ServerLink;

// The party, the party search, and the guild. The player starts alone in the party, and is an officer of a small guild.
// A hireling waits in town.

constexpr u32 SERVER_HIRELING = 40;                         // an agent

bool ServerIsPartyFull(ServerLink& link);
void ServerUpdateListing(ServerLink& link);     // call this when somebody has joined or left the party
bool ServerIsPlayerOnline(const std::u16string& name);      // true for those in the party search
void ServerSocialOnMapEntered(ServerLink& link, const char16_t* playerName);
void ServerSocialOnWhisper(ServerLink& link, const std::u16string& name);       // players in the party search reply
// Returns false if the message is for another module.
bool ServerSocialHandleMessage(ServerLink& link, const u32* record);
