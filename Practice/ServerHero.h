#pragma once
#include "Base/rtl/Math.h"

class ServerLink;

// One hero of the player's, who is taken along in town. He follows, fights or goes where he is sent, and can be given
// skills and weapons.

constexpr u32 SERVER_HERO = 45;                             // an agent
constexpr u32 SERVER_HERO_INVENTORY = 2, SERVER_HERO_WORN = 50;

// Somebody of the party is where he was sent, or beside the foe while there is a fight, or else beside the player,
// until his agent goes.
void ServerFollow(ServerLink& link, u32 agent, Vec2 beside);

void ServerHeroOnMapEntered(ServerLink& link);
bool ServerHeroHandleMessage(ServerLink& link, const u32* record);
