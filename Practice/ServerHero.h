#pragma once
#include "Base/rtl/Math.h"

class ServerLink;

// The player's only hero, who joins the party in town. The hero follows the player, fights, or goes where the player's
// flag is, and can be given skills and weapons.

constexpr u32 SERVER_HERO = 45;                             // an agent
constexpr u32 SERVER_HERO_INVENTORY = 2, SERVER_HERO_WORN = 50;

// Keeps a companion next to the player, next to the foe during a fight, or at the flag if the player has set one.
// Repeats itself until the agent is removed.
void ServerFollow(ServerLink& link, u32 agent, Vec2 offset);

void ServerHeroOnMapEntered(ServerLink& link);
bool ServerHeroHandleMessage(ServerLink& link, const u32* record);      // returns false if it is for another module
