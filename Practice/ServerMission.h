#pragma once
#include "Practice/ServerAgents.h"

// The mission of the camp in the Grey Reach, which takes place on the terrain of the meadow. The party wins at the
// road's end. The bonus objective is to kill a wisp.

void ServerMissionOnMapEntered(ServerLink& link);
void ServerMissionOnFoeKilled(ServerLink& link);
bool ServerMissionHandleMessage(ServerLink& link, const u32* record);       // returns false if it is for another module

// Defined in ServerGame.cpp. Sends the player to a map, or to the meadow if the practice world doesn't have that map.
void ServerEnterMap(ServerLink& link, u32 map, bool isMission = false);
