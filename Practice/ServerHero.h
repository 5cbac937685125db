#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// One hero of the player's, who is taken along in town. He follows, fights or goes where he is sent, and can be given
// skills and weapons.

constexpr u32 SERVER_HERO = 45;                             // an agent
constexpr u32 SERVER_HERO_INVENTORY = 2, SERVER_HERO_WORN = 50;

void ServerHeroEnter(ServerLink& link);
bool ServerHeroAnswer(ServerLink& link, const u32* record);
