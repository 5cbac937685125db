#pragma once
#include "Base/rtl/Types.h"

#include <string>

class ServerLink;

// The player begins as a party of one, and is an officer of a small guild. In town somebody waits to be hired.

constexpr u32 SERVER_PARTY = 1, SERVER_GUILD = 1, SERVER_HIRELING = 40;

bool ServerIsPartyFull(ServerLink& link);
void ServerSocialOnMapEntered(ServerLink& link, const char16_t* playerName);
void ServerSocialOnWhisper(ServerLink& link, const std::u16string& name);        // who looks for a party answers
bool ServerSocialHandleMessage(ServerLink& link, const u32* record);
