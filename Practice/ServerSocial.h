#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// The player is a party of one, and an officer of a small guild. In town somebody waits to be hired.

constexpr u32 SERVER_PARTY = 1, SERVER_GUILD = 1, SERVER_HIRELING = 40;

void ServerSocialEnter(ServerLink& link, const char16_t* playerName);
bool ServerSocialAnswer(ServerLink& link, const u32* record);
